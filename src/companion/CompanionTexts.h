#pragma once

#include "app/Configuration.h"
#include "base/JsonRecord.h"

// Small rules of the companion that need no state.

// Both texts as paragraphs; none when nothing is left of them.
std::optional<QString> joinedContextText(
    const std::optional<QString>& first, const std::optional<QString>& second);

// The keys of a shortcut whose names are joined by " + ".
QStringList shortcutKeyCapLabels(const QString& shortcut);

QUrl websitePage(QUrl websiteBaseURL, const QString& name);
// The user's projects on the web site.
void openProjectsWebPage();

// The figures of a live run among the properties of the event that ended its session.
std::map<QString, double> liveRunUsageMetrics(const Json& eventProperties);

// What earlier versions kept on disk and the server keeps now. Failures leave a file where it is.
void deleteLegacyLocalStorageFiles();
