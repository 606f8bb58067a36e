#pragma once

#include "UnsentRecord.h"
#include "backend/StorageRoutes.h"

// What follows from a record's route.

struct RecordRoute : StoragePath {
    StorageKind kind;
    const char* failureText; // for the log
};

// None for a route on which nothing is stored.
const RecordRoute* recordRoute(const QString& path);

// Whether nothing is left of `older` when `newer` is stored.
bool replaces(const UnsentRecord& newer, const UnsentRecord& older);

// Whether `record` needs what an `earlier` one makes, or would be undone by it.
bool buildsOn(const UnsentRecord& record, const UnsentRecord& earlier);
