#include "LiveProviderHost.h"

QUrl LiveProviderHost::at(const QString& path) const
{
    QUrl url = baseURL;
    url.setPath(path);
    return url;
}

QUrl LiveProviderHost::socketAt(
    const QString& path, const QString& queryName, const QString& queryValue) const
{
    QUrl url = at(path);
    url.setScheme(baseURL.scheme() == "http" ? "ws" : "wss");
    url.setQuery(queryName + "=" + QString::fromLatin1(QUrl::toPercentEncoding(queryValue)));
    return url;
}
