#include "Failure.h"

#include "HttpClient.h"
#include "JsonRecord.h"
#include "Localized.h"
#include "Text.h"

QString failureText(const std::exception& error)
{
    if (dynamic_cast<const JsonError*>(&error))
        return localized("The data couldn't be read because it isn't in the correct format.");
    const auto* const failure = dynamic_cast<const HttpFailure*>(&error);
    if (!failure || dynamic_cast<const LostConnection*>(&error))
        return QString::fromUtf8(error.what());
    return failure->kind == HttpFailure::TimedOut ? localized("The request timed out.")
                                                  : unreachableServiceText();
}

QString loggedFailureText(const std::exception& error)
{
    const QString text = failureText(error);
    const QString words = QString::fromUtf8(error.what());
    const bool hasOthers = dynamic_cast<const HttpFailure*>(&error) && words != text;
    return firstCharacters(hasOthers ? text + " (" + words + ")" : text, 500);
}

QString unreachableServiceText()
{
    return localized("Quillfern can't reach its service. Check your connection and try again.");
}
