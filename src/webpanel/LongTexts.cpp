#include "LongTexts.h"

QString LongTexts::addressFor(QByteArray text, const void* reader)
{
    const QString path = QString("/text/%1").arg(++m_count);
    m_texts[path] = {std::move(text), reader};
    return path;
}

std::optional<QByteArray> LongTexts::take(const QString& path)
{
    const auto text = m_texts.extract(path);
    if (!text) return std::nullopt;
    return std::move(text.mapped().text);
}

void LongTexts::forget(const void* reader)
{
    std::erase_if(m_texts, [reader](const auto& text) { return text.second.reader == reader; });
}
