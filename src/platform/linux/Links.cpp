#include "platform/Links.h"

#include <QDesktopServices>

#include <unistd.h>

bool openInBrowser(const QUrl& url)
{
    if (url.scheme() != "http" && url.scheme() != "https") return false;
    // The browser may outlive this program. With our files and sockets it would keep the processes
    // of our pages alive, too.
    close_range(3, ~0U, CLOSE_RANGE_CLOEXEC);
    return QDesktopServices::openUrl(url);
}
