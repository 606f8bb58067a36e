#include "ProjectChoice.h"

using Selection = QuillfernProjectSelection;

void ProjectChoice::selectProject(QUuid id)
{
    m_selecting.cancel();
    auto& storage = m_companion.storage();
    if (const auto selection = m_companion.memory().projects.selectProject(id))
        return storage.loadProjectMessagesIfNeeded(selection->sessionID);
    m_selecting.start([this, &storage, id](std::stop_token stop) -> Task<> {
        if (const auto selection = co_await select(id, stop))
            storage.loadProjectMessagesIfNeeded(selection->sessionID);
    });
}

void ProjectChoice::selectSession(QUuid id)
{
    m_selecting.cancel();
    auto& store = m_companion.memory().projects;
    const auto session = store.session(id);
    if (session && store.selectProject(session->projectID, id))
        m_companion.storage().loadProjectMessagesIfNeeded(id);
}

void ProjectChoice::startProjectSession(QUuid projectID)
{
    m_selecting.cancel();
    addSession(projectID);
}

void ProjectChoice::resumeProject(QUuid id)
{
    m_selecting.cancel();
    m_resuming.start([this, id](std::stop_token stop) { return resume(id, stop); });
}

Task<> ProjectChoice::resume(QUuid projectID, std::stop_token stop)
{
    auto& store = m_companion.memory().projects;
    const auto& atWork = m_companion.memory().atWork;
    const WorkPlace asked = atWork.place();
    co_await m_companion.storage().refreshForTalk(stop);
    auto selection = store.selectProject(projectID);
    if (!selection) selection = co_await select(projectID, stop);
    if (!selection) co_return;
    co_await m_companion.storage().loadLastTalk(selection->sessionID, stop);
    co_await m_companion.guidedProjects().loadMissingInstructions(projectID, stop);
    if (atWork.hasTalkBegunSince(asked)) co_return;
    // Another project may have been selected meanwhile, or this one deleted.
    if (!store.selectProject(projectID, selection->sessionID)) co_return;
    m_selecting.cancel();
    onResuming();
    m_companion.liveMode().startLiveMode(LiveMode::WhenRunning::Restart, selection);
}

void ProjectChoice::cancelAll()
{
    m_selecting.cancel();
    m_resuming.cancel();
}

// For a project of which no session is known.
Task<std::optional<Selection>> ProjectChoice::select(QUuid projectID, std::stop_token stop)
{
    try {
        const auto sessions = co_await m_companion.storage().loadProjectSessions(projectID, stop);
        if (!sessions.empty()) {
            auto& store = m_companion.memory().projects;
            if (const auto selection = store.selectProject(projectID, sessions.front().id))
                co_return selection;
        }
    } catch (const std::exception&) {
        // It gets a new session.
    }
    co_return addSession(projectID);
}

std::optional<Selection> ProjectChoice::addSession(QUuid projectID)
{
    auto& store = m_companion.memory().projects;
    const auto session = store.createSession(projectID, std::nullopt, m_clock.now());
    if (!session) return std::nullopt;
    m_companion.storage().syncProjectSession(*session);
    return Selection{projectID, session->id};
}
