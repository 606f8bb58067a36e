#pragma once

#include "CompanionMemory.h"
#include "StorageCallbacks.h"
#include "UnsentRecords.h"
#include "backend/StorageRoutes.h"
#include "base/JsonText.h"

// For records that are sent later than they were made.

template <typename Request, typename Response>
Request bodyOf(const UnsentRecord& record, const StorageRoute<Request, Response>&)
{
    return fromJson<Request>(parseJson(record.body));
}

// What is to be sent of a project's record, so that it replaces nothing newer: none when its
// project was deleted meanwhile, or when all of it is newer on the server.
std::optional<QByteArray> bodyForNow(
    const UnsentRecord& record, const ProjectBundleResponse& stored);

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

// Puts what waits into the memory, where that knows nothing of it.
void showWaiting(const std::vector<UnsentRecord>& records, CompanionMemory& memory,
    const StorageCallbacks& callbacks);
