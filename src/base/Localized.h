#pragma once

#include <QStringList>
#include <QTranslator>

#include <map>

// Texts that a person reads. The key is either the English text itself or a dotted name with the
// English text beside it; without a translation the English text serves.
QString localized(const QString& text);
QString localized(const QString& key, const QString& english);
QString localizedFormat(const QString& text, const QStringList& values);
QString localizedFormat(const QString& key, const QString& english, const QStringList& values);

// Marks a text that is handed to the functions above by others, so that it gets its translation.
constexpr const char* localizable(const char* text) { return text; }

// The translations of one language, to be installed in the application object.
class StringTable : public QTranslator {
public:
    explicit StringTable(std::map<QString, QString> texts) : m_texts(std::move(texts)) { }
    // Reads a JSON object of keys and texts; a file that can't be read gives an empty table.
    static std::unique_ptr<StringTable> fromFile(const QString& path);

    bool isEmpty() const override { return m_texts.empty(); }
    QString translate(const char* context, const char* key, const char*, int) const override;

private:
    std::map<QString, QString> m_texts;
};
