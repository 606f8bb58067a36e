#pragma once

#include "CompanionMemory.h"
#include "StorageCallbacks.h"
#include "UnsentRecord.h"
#include "backend/StorageRoutes.h"
#include "base/JsonText.h"

// For records that are sent later than they were made.

template <typename Request, typename Response>
Request bodyOf(const UnsentRecord& record, const StorageRoute<Request, Response>&)
{
    return fromJson<Request>(parseJson(record.body));
}

// What is to be sent of a project's record, so that it replaces nothing newer: none when its
// project was deleted meanwhile, when all of it is newer on the server, or when it would delete a
// project that was worked on since.
std::optional<QByteArray> bodyForNow(
    const UnsentRecord& record, const ProjectBundleResponse& stored);

// The projects as a record leaves them that is stored as it is.
void applyRecord(ProjectBundleResponse& projects, const UnsentRecord& record);

// The stored projects as they will be when all that waits has been sent.
ProjectBundleResponse withWaiting(
    ProjectBundleResponse stored, const std::vector<UnsentRecord>& records);

// Whether another computer has added, changed or deleted one of them. `storedIDs` are the projects
// that the server was known to have.
bool hasNews(const ProjectBundleResponse& projects, const QuillfernProjectStore& known,
    const std::set<QUuid>& storedIDs);

// Whether the project of a running talk was deleted elsewhere. The talk keeps it, for its words
// belong there.
bool lacksProjectOfTalk(const ProjectBundleResponse& stored,
    const std::vector<UnsentRecord>& waiting, const ProjectAtWork& atWork);

// The stored context with the events of another one. What was worked on stays the stored one's when
// that is newer, or when the other doesn't know it yet.
enum class Work { Known, Unknown };
QuillfernWorkingContextSnapshot withChanges(QuillfernWorkingContextSnapshot stored,
    const QuillfernWorkingContextSnapshot& changes, Work work);

QuillfernUserProfileSnapshot withFacts(
    const QuillfernUserProfileSnapshot& stored, const QuillfernUserProfileSnapshot& added);

// Earlier versions kept a plan in the working context, even without a project, and counted its
// changes from 1 on.
constexpr qint64 versionOfProjectPlan = 0;
inline bool isPlanWithoutProject(const std::optional<QuillfernWorkingPlan>& plan)
{
    return plan && plan->version != versionOfProjectPlan;
}

// Puts what waits into the memory, where that knows nothing of it: the projects, as long as the
// stored ones are not known, and all the rest.
void showWaitingProjects(const std::vector<UnsentRecord>& records, QuillfernProjectStore& store);
void showWaiting(const std::vector<UnsentRecord>& records, CompanionMemory& memory,
    const StorageCallbacks& callbacks);
