#include "Failure.h"

#include "JsonRecord.h"
#include "Localized.h"

QString failureText(const std::exception& error)
{
    if (dynamic_cast<const JsonError*>(&error))
        return localized("The data couldn't be read because it isn't in the correct format.");
    return QString::fromUtf8(error.what());
}
