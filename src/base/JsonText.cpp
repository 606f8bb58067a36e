#include "JsonText.h"

namespace {

constexpr int greatestDepth = 500;

bool isTooDeep(const QByteArray& text)
{
    int depth = 0;
    bool isInString = false;
    for (qsizetype at = 0; at < text.size(); ++at) {
        const char next = text[at];
        if (isInString) {
            if (next == '\\')
                ++at;
            else if (next == '"')
                isInString = false;
        } else if (next == '"') {
            isInString = true;
        } else if (next == '{' || next == '[') {
            if (++depth > greatestDepth) return true;
        } else if (next == '}' || next == ']') {
            --depth;
        }
    }
    return false;
}

}

Json parseJson(const QByteArray& text)
{
    if (isTooDeep(text)) throw JsonError("nested too deeply");
    Json json = Json::parse(text.begin(), text.end(), nullptr, false);
    if (json.is_discarded()) throw JsonError("not JSON");
    return json;
}

QByteArray jsonText(const Json& json)
{
    return QByteArray::fromStdString(json.dump(-1, ' ', false, Json::error_handler_t::replace));
}
