#pragma once

#include "QuillfernProject.h"

// The orders in which project records are held and shown. Records that are equal in an order keep
// their places.
std::vector<QuillfernProject> inProjectOrder(std::vector<QuillfernProject> projects);
std::vector<QuillfernProjectSession> inSessionOrder(std::vector<QuillfernProjectSession> sessions);
std::vector<QuillfernProjectLiveRun> inLiveRunOrder(std::vector<QuillfernProjectLiveRun> liveRuns);
std::vector<QuillfernProjectPlanItem> inPlanOrder(std::vector<QuillfernProjectPlanItem> planItems);
// The messages of one session.
std::vector<QuillfernProjectMessage> inSequenceOrder(std::vector<QuillfernProjectMessage> messages);
// The messages of many sessions: by sequence inside a session, by time between sessions.
std::vector<QuillfernProjectMessage> inMessageListOrder(
    std::vector<QuillfernProjectMessage> messages);

// What is kept of lists that come from outside, in their order: records with a title or a text.
// The records themselves stay as they are.
std::vector<QuillfernProject> normalizedProjects(std::vector<QuillfernProject> projects);
std::vector<QuillfernProjectSession> normalizedSessions(
    std::vector<QuillfernProjectSession> sessions);
std::vector<QuillfernProjectMessage> normalizedMessages(
    std::vector<QuillfernProjectMessage> messages);
std::vector<QuillfernProjectPlanItem> normalizedPlanItems(
    std::vector<QuillfernProjectPlanItem> planItems);

// For a project's context and all other metadata: trimmed and cut, without blank entries.
std::map<QString, QString> normalizedMetadata(const std::map<QString, QString>& metadata);
