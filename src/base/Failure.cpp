#include "Failure.h"

#include "HttpClient.h"
#include "JsonRecord.h"
#include "Localized.h"

QString failureText(const std::exception& error)
{
    if (dynamic_cast<const JsonError*>(&error))
        return localized("The data couldn't be read because it isn't in the correct format.");
    if (const auto* const failure = dynamic_cast<const HttpFailure*>(&error)) {
        if (failure->kind == HttpFailure::TimedOut) return localized("The request timed out.");
        const bool hasOwnWords = qstrcmp(error.what(), HttpFailure::lostConnection().what()) == 0;
        if (!hasOwnWords) return unreachableServiceText();
    }
    return QString::fromUtf8(error.what());
}

QString unreachableServiceText()
{
    return localized("Quillfern can't reach its service. Check your connection and try again.");
}
