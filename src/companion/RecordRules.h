#pragma once

#include "UnsentRecords.h"

// What follows from a record's route.

struct RecordRoute {
    const char* path;
    StorageKind kind;
    const char* failureText; // for the log
};

// None for a route on which nothing is stored.
const RecordRoute* recordRoute(const QString& path);

// Whether nothing is left of `older` when `newer` is stored.
bool replaces(const UnsentRecord& newer, const UnsentRecord& older);

// Whether `record` needs what an `earlier` one makes.
bool buildsOn(const UnsentRecord& record, const UnsentRecord& earlier);
