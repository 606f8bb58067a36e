#pragma once

#include "QuillfernLiveClient.h"
#include "live/values/LenientValues.h"
#include "live/values/LiveTool.h"

// What the model called a tool with: an object, or the text of one, under one of the keys. Null
// without any.
Json toolArguments(const Json& call, JsonKeys keys);

// Tells the listener what the model asks for, and gives what the model is answered. A tool that
// isn't ours is absent.
Json answerToolCall(std::optional<LiveTool> tool, const Json& arguments,
    QuillfernLiveClientListener& listener, const QDateTime& now);

// A model may repeat a call that shows something; only the first of such calls counts for a while,
// except for plans.
class RecentToolCalls {
public:
    bool isRepeated(LiveTool tool, const Json& arguments, const QDateTime& now);

private:
    std::map<std::string, QDateTime> m_handled; // by tool and arguments
};
