#pragma once

#include "QuillfernLiveClient.h"
#include "base/Settings.h"

#include <QProcessEnvironment>

// The first message of a Gemini connection, and the settings that go into it.

// The voice that the user chose among those on offer.
QString preferredVoiceName(const Settings& settings);
// Any other name changes nothing.
void setPreferredVoiceName(const QString& name, Settings& settings);

// An empty handle begins a new session.
Json geminiLiveSetup(const QuillfernLiveClientSetup& setup, const QString& resumptionHandle,
    const Settings& settings,
    const QProcessEnvironment& environment = QProcessEnvironment::systemEnvironment());
