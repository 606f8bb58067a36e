#pragma once

#include "platform/Links.h"

// Newer versions come with the system's packages or from the web site. This program never fetches
// or runs any by itself, so nothing is checked in the background.
class SoftwareUpdater {
public:
    explicit SoftwareUpdater(QUrl website) : m_website(std::move(website)) { }

    // For the user who asks.
    void checkForUpdates() const { openInBrowser(m_website); }

private:
    const QUrl m_website;
};
