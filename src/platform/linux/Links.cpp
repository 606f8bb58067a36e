#include "platform/Links.h"

#include <QDesktopServices>

bool openInBrowser(const QUrl& url)
{
    return (url.scheme() == "http" || url.scheme() == "https") && QDesktopServices::openUrl(url);
}
