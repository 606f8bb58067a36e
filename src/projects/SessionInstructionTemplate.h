#pragma once

#include "memory/GeminiLiveWorkflowMemoryEntry.h"

#include <QUrl>

#include <variant>

// Guided projects: instructions for a live session that the product web site publishes, one file
// for each. A link names the file.

// Carries the text for the user.
class SessionInstructionTemplateImportError : public std::runtime_error {
public:
    enum class Kind {
        InvalidTemplate,
        UnsupportedURL,
        InvalidSlug,
        InvalidLaunchID,
        Unavailable,
        InvalidResponse,
    };

    explicit SessionInstructionTemplateImportError(Kind kind);
    // The text is translated here.
    static SessionInstructionTemplateImportError invalidTemplate(const char* text);

    Kind kind() const { return m_kind; }
    QString text() const { return QString::fromUtf8(what()); }

private:
    SessionInstructionTemplateImportError(Kind kind, const QString& text);
    Kind m_kind;
};

struct SessionInstructionTemplate {
    static constexpr qsizetype maximumInstructionsLength = 12000;

    qint64 schemaVersion = 1;
    QString slug;
    QString name;
    QString category;
    QString summary;
    QString updatedAt; // any text
    std::optional<QString> minimumQuillfernVersion; // not enforced
    std::optional<GeminiLiveSessionWorkflowID> workflowID;
    QString sessionInstructions;

    // Reads and checks a file. Like the next two it throws a SessionInstructionTemplateImportError.
    static SessionInstructionTemplate decode(
        const QByteArray& file, const QString& expectedSlug, qsizetype maximumInstructionsLength);
    // Returns it with trimmed texts.
    SessionInstructionTemplate validated(
        const QString& expectedSlug, qsizetype maximumInstructionsLength) const;
    static QUrl remoteURL(
        const QString& slug, const std::optional<QString>& locale, const QUrl& websiteBaseURL);

    static void fields(auto& self, auto&& field)
    {
        field("schemaVersion", self.schemaVersion);
        field("slug", self.slug);
        field("name", self.name);
        field("category", self.category);
        field("summary", self.summary);
        field("updatedAt", self.updatedAt);
        field("minimumQuillfernVersion", self.minimumQuillfernVersion);
        field("workflowID", self.workflowID);
        field("sessionInstructions", self.sessionInstructions);
    }
    bool operator==(const SessionInstructionTemplate&) const = default;
};

// How far the import of a template has come: idle, loading, ready to be applied, or failed.
struct TemplateImportLoading {
    QString slug;
    bool operator==(const TemplateImportLoading&) const = default;
};
struct TemplateImportFailure {
    QString message;
    bool operator==(const TemplateImportFailure&) const = default;
};
using SessionInstructionTemplateImportState = std::variant<std::monostate, TemplateImportLoading,
    SessionInstructionTemplate, TemplateImportFailure>;

struct GuidedProjectLink {
    QString slug;
    std::optional<QString> launchID; // tells where the link was found
    std::optional<QString> locale;
    bool operator==(const GuidedProjectLink&) const = default;
};

// Throws a SessionInstructionTemplateImportError.
GuidedProjectLink parseGuidedProjectLink(const QUrl& link);
