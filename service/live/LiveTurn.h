#pragma once

#include "base/JsonRecord.h"

#include <QStringList>

// A call of one of the program's tools.
struct LiveToolCall {
    QString name;
    Json arguments = Json::object();
    QString id = {}; // given when it is made

    static void fields(auto& self, auto&& field)
    {
        field("name", self.name);
        field("arguments", self.arguments, IfAbsent::KeepInitial);
    }
};

// What the model does in answer to one utterance or message.
struct LiveTurn {
    QString heard; // the words that a spoken utterance is taken for
    std::vector<LiveToolCall> calls;
    QString speech; // once the tools have answered; may be empty
    QStringList searches; // what it looks up on the web meanwhile

    static void fields(auto& self, auto&& field)
    {
        field("heard", self.heard, IfAbsent::KeepInitial);
        field("calls", self.calls, IfAbsent::KeepInitial);
        field("speech", self.speech, IfAbsent::KeepInitial);
        field("searches", self.searches, IfAbsent::KeepInitial);
    }
};
