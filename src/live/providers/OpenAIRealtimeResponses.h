#pragma once

#include "base/DelayedAction.h"

// Decides when the model is asked for a response. The provider takes one at a time, and would make
// it while the user speaks.
class OpenAIRealtimeResponses {
public:
    struct Actions {
        std::function<void(const QString& eventID)> create;
        std::function<void()> cancel;
    };
    OpenAIRealtimeResponses(Clock& clock, Actions actions);

    // At once, or as soon as neither the model nor the user has the word.
    void request();
    void reset();

    bool isUserSpeaking() const { return m_state.isUserSpeaking; }
    void setUserSpeaking(bool isSpeaking);
    // The provider has noticed the end of the speech itself, and so answers it unasked.
    void expectOwnResponse();
    // The user has spoken into the running response: the rest of it is for nobody.
    bool isCutOff() const { return m_state.isCutOff; }

    // What the provider tells
    void handleCreated();
    void handleDone();
    // Another response was in the way of this request. It may have ended long since.
    void handleRefusal(const QString& eventID);

private:
    void createIfWanted();

    struct State {
        bool isActive = false;
        bool isCutOff = false;
        bool isWanted = false;
        bool isUserSpeaking = false;
        int createdCount = 0;
        int createdCountAtRequest = 0; // at the last one
    };

    const Actions m_actions;
    State m_state;
    DelayedAction m_ownResponseMissed;
};
