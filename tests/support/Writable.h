#pragma once

#include "base/Published.h"

// Lets a test set what otherwise only its owner sets: `writable(store.projects).set(...)`.
template <typename T>
Published<T>& writable(Published<T>& value)
{
    return value;
}
