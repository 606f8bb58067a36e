#pragma once

#include <QString>

// What the Gemini models can do, by their names.

// Whether the model can search the web by itself.
bool offersGoogleSearch(const QString& modelName);
// Whether the model waits for its tools. It then takes no hint when to speak of their answers.
bool waitsForTools(const QString& modelName);
