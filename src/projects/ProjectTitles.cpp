#include "ProjectTitles.h"

#include "base/Localized.h"
#include "live/values/LenientValues.h"
#include "memory/GeminiLiveSessionSummary.h"
#include "memory/WorkingContextNormalization.h"

const QString& defaultProjectTitle()
{
    static const QString title = localized("Untitled project");
    return title;
}

const QString& firstProjectTitle()
{
    static const QString title = localized("First project");
    return title;
}

const QString& firstSessionTitle()
{
    static const QString title = sessionTitle(1);
    return title;
}

QString sessionTitle(qint64 number)
{
    return localizedFormat("Session %d", {QString::number(number)});
}

std::optional<qint64> sessionNumber(const QString& title)
{
    const QString format = localized("Session %d");
    const qsizetype at = format.indexOf("%d");
    if (at < 0) return std::nullopt;
    const QString prefix = format.left(at);
    const QString suffix = format.mid(at + 2);

    const QString text = title.trimmed();
    if (!text.startsWith(prefix) || !text.endsWith(suffix)) return std::nullopt;
    const qsizetype length = text.size() - prefix.size() - suffix.size();
    if (length < 1) return std::nullopt;
    return lenientInteger(toJson(text.mid(prefix.size(), length)), OuterSpace::Refused);
}

bool isGenericAutoTitle(const QString& title)
{
    const auto normalForm = [](const QString& text) { return text.simplified().toLower(); };
    return sessionNumber(title) || normalForm(title) == normalForm(defaultProjectTitle())
        || normalForm(title) == normalForm(localized("Session summary"))
        || normalForm(title) == normalForm(normalizedPlanTitle({}))
        || normalForm(title) == normalForm(GeminiLiveSessionSummary::memoryTitle());
}
