#pragma once

#include "BuiltInModel.h"
#include "base/WebSocket.h"

// What Gemini grants, as far as the connections of this run have shown. One for all of them.
class GeminiLiveAccess {
public:
    // Asks for no more than that.
    void adapt(QuillfernLiveClientSetup& setup) const;

    // The model has answered in a connection with this setup.
    void noteAnswer(const QuillfernLiveClientSetup& setup);
    // Whether a connection was closed for something that the next setup no longer asks for.
    bool learnFrom(const WebSocket::End& end, const QuillfernLiveClientSetup& setup);

private:
    // A key without billing may not search, and is told that its quota is used up.
    enum class Search { Untried, Granted, Refused };

    Search m_search = Search::Untried;
    BuiltInModel m_model{QuillfernLiveProvider::Gemini};
};
