#pragma once

#include "QuillfernProjectStore.h"

// Tells the live model which project the user works on: its plan and its latest messages. Never
// translated. Without a selection the store's own counts; nothing when there is no such project.
std::optional<QString> promptContextText(const QuillfernProjectStore& store,
    std::optional<QuillfernProjectSelection> selection = std::nullopt);
