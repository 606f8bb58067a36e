#pragma once

// Links that open the program on one of its challenges:
// quillfern://challenges/<slug>?launch_id=<id>

#include <QUrl>

#include <optional>
#include <stdexcept>

struct ChallengeLink {
    QString slug;
    std::optional<QString> launchID; // for the log and a project's metadata

    bool operator==(const ChallengeLink&) const = default;
};

// For the log: what() is the reason's name.
class ChallengeURLImportError : public std::runtime_error {
public:
    enum Reason { UnsupportedURL, InvalidSlug, UnknownSlug };

    explicit ChallengeURLImportError(Reason reason, QString slug = {});

    Reason reason;
    QString slug; // of an unknown template
};

bool isChallengeURL(const QUrl& url);
// Throws a ChallengeURLImportError.
ChallengeLink parseChallengeURL(const QUrl& url);
