#include "Environment.h"

std::optional<QString> environmentText(const QProcessEnvironment& environment, const char* name)
{
    const QString text = environment.value(QString::fromLatin1(name)).trimmed();
    return text.isEmpty() ? std::nullopt : std::optional(text);
}
