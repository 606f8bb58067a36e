#include "Localized.h"

#include "JsonText.h"
#include "Text.h"

#include <QCoreApplication>
#include <QFile>

namespace {
constexpr char context[] = "quillfern";
}

QString localized(const QString& text)
{
    return QCoreApplication::translate(context, text.toUtf8().constData());
}

QString localized(const QString& key, const QString& english)
{
    const QString text = localized(key);
    return text == key ? english : text;
}

QString localizedFormat(const QString& text, const QStringList& values)
{
    return fillFormat(localized(text), values);
}

QString localizedFormat(const QString& key, const QString& english, const QStringList& values)
{
    return fillFormat(localized(key, english), values);
}

std::unique_ptr<StringTable> StringTable::fromFile(const QString& path)
{
    QFile file(path);
    std::map<QString, QString> texts;
    if (file.open(QIODevice::ReadOnly)) {
        try {
            texts = fromJson<std::map<QString, QString>>(parseJson(file.readAll()));
        } catch (const std::exception& error) {
            qWarning(
                "⚠️ quillfern: Could not read the texts in %s: %s", qPrintable(path), error.what());
        }
    }
    return std::make_unique<StringTable>(std::move(texts));
}

QString StringTable::translate(const char* ofContext, const char* key, const char*, int) const
{
    if (qstrcmp(ofContext, context) != 0) return {};
    const auto found = m_texts.find(QString::fromUtf8(key));
    return found == m_texts.end() ? QString() : found->second;
}
