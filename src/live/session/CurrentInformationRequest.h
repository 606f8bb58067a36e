#pragma once

#include <QString>

// Whether a user seems to ask for something that needs a search.
bool looksLikeCurrentInformationRequest(const QString& text);
