#pragma once

#include "WebPanelEngine.h"
#include "WebPanelPage.h"

// What several pages ask for, and how it is read.

// A value of another type counts as missing. Only numbers serve as flags, too: true unless zero.
std::optional<QString> textIn(const Json& payload, const char* key);
std::optional<double> numberIn(const Json& payload, const char* key);
std::optional<qint64> wholeNumberIn(const Json& payload, const char* key); // a fraction is cut off
std::optional<bool> flagIn(const Json& payload, const char* key);
std::optional<QUuid> idIn(const Json& payload); // of a record, by the key "id"

template <typename Enumeration>
std::optional<Enumeration> namedValueIn(const Json& payload, const char* key)
{
    return valueNamed<Enumeration>(textIn(payload, key).value_or(QString()));
}

// "copyText", and "openLink": opens a web page in the browser. Other links, which may come from a
// model, are left alone.
void answerTextActions(WebPanelPage& page, const WebPanelEngine& engine);

// The height that the contents of a page want.
class ContentHeight {
public:
    explicit ContentHeight(double initial) : m_initial(initial) { }

    // Answers "resize". `limited` gives the height that the panel can have instead of the wanted
    // one. `resize` is called when that has changed, though not for less than a pixel.
    void follow(WebPanelPage& page, std::function<double(double wanted)> limited,
        std::function<void()> resize);

    int pixels() const { return int(std::ceil(m_height)); }
    void reset() { m_height = m_initial; }

private:
    const double m_initial;
    double m_height = m_initial;
};
