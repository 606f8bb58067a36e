#include "PageRequests.h"

#include "base/Ids.h"
#include "live/values/LenientValues.h"

#include <QClipboard>
#include <QGuiApplication>

std::optional<QString> textIn(const Json& payload, const char* key)
{
    return textValue(payload, {key});
}

std::optional<double> numberIn(const Json& payload, const char* key)
{
    const Json* value = firstPresent(payload, {key});
    return value && value->is_number() ? std::optional(value->get<double>()) : std::nullopt;
}

std::optional<qint64> wholeNumberIn(const Json& payload, const char* key)
{
    const Json* value = firstPresent(payload, {key});
    return value && value->is_number() ? lenientInteger(*value) : std::nullopt;
}

std::optional<bool> flagIn(const Json& payload, const char* key)
{
    const Json* value = firstPresent(payload, {key});
    return value && !value->is_string() ? lenientBoolean(*value) : std::nullopt;
}

std::optional<QUuid> idIn(const Json& payload)
{
    return parseUuid(textIn(payload, "id").value_or(QString()));
}

void answerTextActions(WebPanelPage& page, const WebPanelEngine& engine)
{
    page.on("copyText", [](const Json& payload) {
        const auto text = textIn(payload, "text");
        if (text && !text->isEmpty()) QGuiApplication::clipboard()->setText(*text);
    });
    page.on("openLink", [&engine](const Json& payload) {
        if (const auto url = textIn(payload, "url")) engine.openLink(QUrl(*url));
    });
}

void ContentHeight::follow(
    WebPanelPage& page, std::function<double(double)> limited, std::function<void()> resize)
{
    page.on("resize",
        [this, limited = std::move(limited), resize = std::move(resize)](const Json& payload) {
            const auto wanted = numberIn(payload, "height");
            if (!wanted) return;
            const double height = limited(*wanted);
            if (std::abs(height - m_height) <= 0.5) return;
            m_height = height;
            resize();
        });
}
