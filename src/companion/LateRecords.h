#pragma once

#include "CompanionMemory.h"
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

// Puts what waits into the memory, where that knows nothing of it.
void showWaiting(const std::vector<UnsentRecord>& records, CompanionMemory& memory);
