#pragma once

#include "QuillfernProject.h"
#include "base/Published.h"

// What a project is made from. The store cleans and cuts the texts.
struct QuillfernProjectDetails {
    QString title;
    std::optional<QString> summary;
    QuillfernProjectSourceType sourceType = QuillfernProjectSourceType::Blank;
    std::optional<QString> sourceSlug;
    std::map<QString, QString> context;
};

struct QuillfernProjectAutoRenameResult {
    QuillfernProject project;
    QuillfernProjectSession session;
    bool operator==(const QuillfernProjectAutoRenameResult&) const = default;
};

// All that is known of the user's projects, and which project and session are chosen.
//
// The lists are in no fixed order; the queries sort. An operation that gets an unknown id changes
// nothing and returns nothing. Selections are announced project first, session second. Ids and
// times are taken by value: a reference could lie in a list that the operation replaces.
class QuillfernProjectStore {
public:
    PublishedBy<QuillfernProjectStore, std::vector<QuillfernProject>> projects;
    PublishedBy<QuillfernProjectStore, std::vector<QuillfernProjectSession>> sessions;
    PublishedBy<QuillfernProjectStore, std::vector<QuillfernProjectMessage>> messages;
    PublishedBy<QuillfernProjectStore, std::vector<QuillfernProjectPlanItem>> planItems;
    PublishedBy<QuillfernProjectStore, std::vector<QuillfernProjectLiveRun>> liveRuns;
    PublishedBy<QuillfernProjectStore, std::optional<QUuid>> selectedProjectID;
    PublishedBy<QuillfernProjectStore, std::optional<QUuid>> selectedSessionID;

    std::optional<QuillfernProject> project(QUuid id) const;
    std::optional<QuillfernProject> activeProject(QUuid id) const;
    // The one that was made from this template or challenge.
    std::optional<QuillfernProject> activeProjectFrom(
        QuillfernProjectSourceType sourceType, const QString& sourceSlug) const;
    std::optional<QuillfernProjectSession> session(QUuid id) const;
    std::optional<QuillfernProject> selectedProject() const;
    std::optional<QuillfernProjectSession> selectedSession() const;
    std::vector<QuillfernProject> activeProjects() const;
    // The active ones.
    std::vector<QuillfernProjectSession> sessionsForProject(QUuid projectID) const;
    std::vector<QuillfernProjectPlanItem> planItemsForProject(QUuid projectID) const;
    std::vector<QuillfernProjectMessage> messagesForSession(QUuid sessionID) const;
    bool hasResumableActivity(QUuid projectID) const;
    qint64 nextMessageSequence(QUuid sessionID) const;
    QString nextSessionTitle(QUuid projectID) const;

    // Keeps the selection when its project is active, else takes the latest active project. Creates
    // a project when that one has no active session.
    QuillfernProjectSelection ensureActiveSelection(const std::optional<QString>& projectTitle,
        const std::optional<QString>& sessionTitle, QDateTime now);
    // Without a session id, the one that the project remembers, or its latest.
    std::optional<QuillfernProjectSelection> selectProject(
        QUuid id, std::optional<QUuid> sessionID = {});
    std::optional<QuillfernProjectSelection> selectExistingProject(
        QuillfernProjectSourceType sourceType, const std::optional<QString>& sourceSlug);
    void selectFallbackIfNeeded();
    void clearSelection();

    // With its first session, both selected. The plan's items become the project's own.
    QuillfernProjectSelection addProject(const QuillfernProjectDetails& details, QDateTime now,
        std::vector<QuillfernProjectPlanItem> plan = {},
        const std::optional<QString>& sessionTitle = {});
    // The same, and the selection stays.
    QuillfernProjectSelection insertProject(const QuillfernProjectDetails& details, QDateTime now,
        std::vector<QuillfernProjectPlanItem> plan,
        const std::optional<QString>& sessionTitle = {});
    // Also selects it.
    std::optional<QuillfernProjectSession> createSession(
        QUuid projectID, const std::optional<QString>& title, QDateTime now);
    // The change must not use the store.
    void updateProject(QUuid id, const std::function<void(QuillfernProject&)>& change);
    std::optional<QuillfernProject> updateProjectDetails(
        QUuid id, const QuillfernProjectDetails& details, QDateTime now);
    std::optional<QuillfernProject> renameProject(QUuid id, const QString& title, QDateTime now);
    void recordSessionActivity(QUuid projectID, QUuid sessionID, QDateTime time);
    // Gives new messages of a session their ids and numbers, and their texts a lawful length.
    void completeMessages(std::vector<QuillfernProjectMessage>& added,
        const QuillfernProjectSelection& place, const QDateTime& time) const;
    // Neither counts as activity of the session by itself.
    void addMessages(std::vector<QuillfernProjectMessage> added);
    void addLiveRun(const QuillfernProjectLiveRun& run);
    std::optional<QuillfernProjectLiveRun> finishLiveRun(QUuid id, QDateTime endedAt,
        const QString& endReason, const std::map<QString, double>& usageMetrics);
    // Names a project and its only session after what was done in it, while both have the titles
    // that they were created with.
    std::optional<QuillfernProjectAutoRenameResult> autoRenameIfNeeded(
        QuillfernProjectSelection selection, const QString& sourceText, QDateTime now);

    // Takes over what the server holds. A project keeps its local plan when the server has none.
    void applyServerProjects(std::vector<QuillfernProject> serverProjects,
        std::vector<QuillfernProjectSession> serverSessions,
        std::vector<QuillfernProjectPlanItem> serverPlanItems,
        std::vector<QuillfernProjectLiveRun> serverLiveRuns);
    void replaceSessions(std::vector<QuillfernProjectSession> loadedSessions, QUuid projectID);
    void replaceMessages(std::vector<QuillfernProjectMessage> loadedMessages, QUuid sessionID);
    // Of all projects. See ProjectPlan.h for the plan of one.
    void setPlanItems(std::vector<QuillfernProjectPlanItem> items)
    {
        planItems.set(std::move(items));
    }
    bool removeProject(QUuid id);
    // Returns the ids of the removed projects.
    std::vector<QUuid> clearAllProjects();

private:
    void select(std::optional<QUuid> projectID, std::optional<QUuid> sessionID);
    // The latest active project with its latest session; none when that project has no session.
    std::optional<QuillfernProjectSelection> latestSelection() const;
    bool hasSession(const QuillfernProjectSelection& selection) const;
    void clearSelectedSessionUnlessActive();
    void removeMessagesWithoutSession();
};
