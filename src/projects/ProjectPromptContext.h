#pragma once

#include "QuillfernProjectStore.h"

// Tells the live model which project the user works on: its plan and its latest messages. Never
// translated. Nothing when there is no such project.
std::optional<QString> promptContextText(const QuillfernProjectStore& store,
    const std::optional<QuillfernProjectSelection>& selection,
    const std::vector<QuillfernProjectMessage>& unsaved = {});
