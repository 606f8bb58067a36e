#pragma once

#include "LiveSessionManager.h"

// What a new live session would be given, as a report for developers. Making it changes nothing.
struct LiveContextDebugSnapshot {
    struct Field {
        QString label;
        QString value;
    };
    std::vector<Field> summaryFields;
    QString systemInstructionText;
    QString setupContextText;
    QString toolsText;
    QString transcriptText;
    QString setupPayloadText;

    QString text() const;

    static std::optional<QString> systemInstructionTextFrom(const Json& payload);
    static QString toolsTextFrom(const Json& payload);
};

LiveContextDebugSnapshot liveContextDebugSnapshot(
    const LiveSessionManager& session, const LiveSessionManager::MakeClient& makeClient);
