#pragma once

#include "service/Api.h"
#include "service/Store.h"

// Keeps what a person makes: projects, challenges, histories and what is remembered of them. The
// records are stored as the program wrote them.
class Storage {
public:
    Storage(Api& api, Store& store);
};
