#pragma once

#include "CompanionPermissions.h"
#include "CompanionProjects.h"
#include "backend/GeminiContextTurnClient.h"
#include "backend/GeminiScreenAnalysisClient.h"

// Answers questions about the screen: those that the user types, and the careful readings that the
// live model asks for. There is one of each at a time. Answers are filed under a thread of work.
class ScreenQuestions {
public:
    ScreenQuestions(const CompanionServices& services, const SessionRecorder& recorder,
        CompanionProjects& projects);

    bool canAskScreenQuestion() const;
    // Takes the place of a question that is not answered yet.
    void askScreenQuestion(const QString& question);
    // The model waits for the answer, or learns that there will be none.
    void handleDeepScreenAnalysisRequest(const GeminiLiveDeepScreenAnalysisRequest& request);

    // Later questions go there.
    void startScreenQuestionThread();
    void continueScreenQuestionThread(QUuid threadID); // shows its newest answer

    void deleteScreenQuestionHistoryEntry(QUuid id);
    void deleteScreenQuestionThread(QUuid threadID);
    void clearScreenQuestionHistory();

    // For the start of a session: an earlier answer is over. A question that runs goes on.
    void forgetAnswer() { m_services.state.screenAnalysisState.set({}); }
    void cancelScreenAnalysisTasks();

private:
    struct Thread {
        QUuid id;
        QString titleText;
    };
    struct Run {
        QString promptText; // for the backend
        QString questionText; // for the user
        Thread thread;
        WorkPlace place;
        QuillfernWorkingContextSnapshot context; // of that place
        bool usesResponsiveProfile = false;
        std::optional<QUuid> liveRequestID; // where the model asks
    };

    Thread assignThread(const QString& question);
    bool isLeft(QUuid threadID) const;
    std::pair<QUuid, QUuid> withProjectAtWork(QUuid threadID) const;
    std::vector<QuillfernProjectMessage> messagesIn(QUuid threadID) const;
    std::optional<QString> workingPlanThreadTitle() const;
    Thread threadOfAnswer(const Run& run, std::optional<QuillfernProjectSelection>& place);
    void beginSession(QuillfernProjectSelection& place, const QString& title);

    Task<> run(Run run, std::stop_token stop);
    Task<GeminiContextTurnResult> ask(Run run, std::stop_token stop);
    void finish(const Run& run, const GeminiContextTurnResult& result);
    void fail(const Run& run, const std::exception& error);
    void fileEntry(const ScreenQuestionHistoryEntry& entry,
        const std::optional<QuillfernProjectSelection>& place);

    void showProgress(const Run& run, AdaptiveBarDeepThinkingProgressPhase phase);
    void presentAnswer(const ScreenQuestionHistoryEntry& entry);
    void clearDeletedAnswer();
    void presentMessage(const QString& message);
    void answerModel(const QUuid& requestID, const QString& status);

    const CompanionServices& m_services;
    const SessionRecorder& m_recorder;
    CompanionProjects& m_projects;
    const GeminiContextTurnClient m_contextTurns;
    const GeminiScreenAnalysisClient m_screenAnalysis;
    std::pair<QUuid, QUuid> m_looseThread; // without a project of its own, and where it goes on
    QUuid m_presentedEntryID;
    std::optional<QUuid> m_carefulReadRequestID;
    TaskSlot m_question;
    TaskSlot m_carefulRead;
    TaskSlot m_refusal;
};
