#include "app/WebUILocale.h"
#include "base/JsonText.h"

#include <QDirIterator>
#include <QRegularExpression>

#include <gtest/gtest.h>

// The program's sources name each text where it is used.
namespace {

// Reads a string literal behind its first quote.
QString readLiteral(const QString& source, qsizetype& at)
{
    QString text;
    for (; source[at] != '"'; ++at) {
        if (source[at] == '\\') text += source[at++];
        text += source[at];
    }
    ++at;
    return fromJson<QString>(parseJson("\"" + text.toUtf8() + "\""));
}

// The texts in the first argument of a call. There are two where a condition chooses one.
QStringList firstArgument(const QString& source, qsizetype at)
{
    QStringList texts;
    bool continues = false; // literals side by side are one text
    for (int depth = 0; depth >= 0 && (depth > 0 || source[at] != ','); ++at) {
        if (source[at].isSpace()) continue;
        if (source[at] == '"') {
            const QString text = readLiteral(source, ++at);
            if (continues)
                texts.last() += text;
            else
                texts += text;
            --at;
            continues = true;
            continue;
        }
        continues = false;
        if (source[at] == '(') ++depth;
        if (source[at] == ')') --depth;
    }
    return texts;
}

std::set<QString> localizedTexts()
{
    static const QRegularExpression call("\\b(localized|localizedFormat|localizable)\\(");
    std::set<QString> texts;
    for (const char* folder : {SOURCES "/src", SOURCES "/service"}) {
        QDirIterator files(folder, {"*.cpp", "*.h"}, QDir::Files, QDirIterator::Subdirectories);
        while (files.hasNext()) {
            QFile file(files.next());
            EXPECT_TRUE(file.open(QIODevice::ReadOnly));
            const QString source = QString::fromUtf8(file.readAll());
            for (auto calls = call.globalMatch(source); calls.hasNext();)
                for (const QString& text : firstArgument(source, calls.next().capturedEnd()))
                    texts.insert(text);
        }
    }
    return texts;
}

QStringList placeholders(const QString& text)
{
    static const QRegularExpression placeholder("%[@d%]");
    QStringList found;
    for (auto matches = placeholder.globalMatch(text); matches.hasNext();)
        found += matches.next().captured();
    return found;
}

}

TEST(ProgramTexts, AreAllThereInChinese)
{
    const auto table = programTexts("zh-Hant-TW");
    const auto texts = localizedTexts();
    EXPECT_GT(texts.size(), 200);
    for (const QString& text : texts) {
        const QString translation = table->translate("quillfern", text.toUtf8(), nullptr, -1);
        if (translation.isEmpty())
            ADD_FAILURE() << "untranslated: " << jsonText(toJson(text)).constData();
        else if (!text.contains('.') || text.contains(' '))
            EXPECT_EQ(placeholders(translation), placeholders(text)) << qPrintable(translation);
    }
    EXPECT_TRUE(programTexts("en")->isEmpty());
}
