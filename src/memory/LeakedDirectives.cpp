#include "LeakedDirectives.h"

#include "base/JsonText.h"
#include "base/Text.h"
#include "live/values/LiveTool.h"
#include "live/values/LiveToolDeclarations.h"

#include <QStringList>

namespace {

// A model takes these for each other.
const std::map<std::string_view, const char*> otherKeys = {{"actionID", "id"}, {"actionId", "id"},
    {"label", "labelText"}, {"title", "labelText"}, {"detail", "detailText"},
    {"clearActions", "hideActions"}};

// The schemas of all arguments, and of all objects within them.
const std::vector<Json>& objectSchemas()
{
    static const std::vector<Json> schemas = [] {
        std::vector<Json> found;
        for (const Json& tool : functionDeclarations()) found.push_back(tool["parameters"]);
        for (std::size_t at = 0; at < found.size(); ++at) {
            const Json properties = found[at]["properties"]; // the list moves when it grows
            for (const Json& property : properties)
                if (property.contains("items") && property["items"].contains("properties"))
                    found.push_back(property["items"]);
        }
        return found;
    }();
    return schemas;
}

const Json* propertyOf(const Json& schema, const std::string& key)
{
    const Json& properties = schema["properties"];
    if (const auto found = properties.find(key); found != properties.end()) return &*found;
    const auto other = otherKeys.find(key);
    return other == otherKeys.end() || !properties.contains(other->second)
        ? nullptr
        : &properties[other->second];
}

bool isOneOf(const Json& names, const Json& value)
{
    const auto plain = [](const Json& name) {
        return fromJson<QString>(name).toLower().remove('-').remove('_').remove(' ');
    };
    return std::ranges::any_of(
        names, [&](const Json& name) { return plain(name) == plain(value); });
}

bool isArgument(const Json& schema, const Json& value);

bool fits(const Json& schema, const Json& value)
{
    const std::string type = schema["type"];
    if (value.is_null()) return true;
    if (type == "string")
        return value.is_string() && (!schema.contains("enum") || isOneOf(schema["enum"], value));
    if (type == "array")
        return value.is_array() && !value.empty()
            && std::ranges::all_of(
                value, [&](const Json& entry) { return fits(schema["items"], entry); });
    if (type == "object") return isArgument(schema, value);
    return type == "boolean" ? value.is_boolean() : value.is_number();
}

// Models leave out some of what is required. Two of it are enough, or all; an id of their own
// choice and a flag that is off tell nothing.
bool isArgument(const Json& schema, const Json& value)
{
    if (!value.is_object()) return false;
    const Json required = schema.value("required", Json::array());
    std::size_t told = 0;
    bool isPlainText = false;
    for (const auto& [key, entry] : value.items()) {
        const Json* property = propertyOf(schema, key);
        if (!property && entry.is_null()) continue;
        if (!property || !fits(*property, entry)) return false;
        const bool isFreeText = entry.is_string() && !property->contains("enum");
        if (entry == Json(false) || (key == "id" && isFreeText)) continue;
        isPlainText = isFreeText;
        const auto name = otherKeys.contains(key) ? otherKeys.at(key) : key.c_str();
        told += required.empty() || std::ranges::find(required, Json(name)) != required.end();
    }
    return told >= 2 || (told == 1 && (required.empty() ? !isPlainText : required.size() == 1));
}

bool isDirective(const Json& value)
{
    return std::ranges::any_of(
        objectSchemas(), [&](const Json& schema) { return isArgument(schema, value); });
}

}

bool looksLikeLeakedToolCallText(const QString& text)
{
    static const QStringList toolNames = [] {
        QStringList names;
        for (const auto& tool : namesOf<LiveTool>) names << tool.text;
        return names;
    }();
    static const QStringList quotedMarkers = {"\"toolcall\"", "\"tool_call\"", "\"functioncalls\"",
        "\"function_call\"", "\"function_call_output\"", "\"functionresponses\""};

    const QString lower = text.toLower();
    const bool namesTool = containsAny(lower, toolNames) || containsAny(lower, quotedMarkers);
    if (startsWithAny(lower,
            {"tool call", "toolcall", "tool_call", "function call", "functioncall",
                "function_call"}))
        return namesTool || containsAny(lower, {"{", "args", "arguments"});
    if (startsWithAny(lower, {"{", "[{", "[ {", "```"})) return namesTool;
    return std::ranges::any_of(toolNames, [&lower](const QString& name) {
        return lower.startsWith(name + '(') || lower.startsWith(name + ':');
    });
}

Json parseLeakedDirectiveJSON(const QString& text)
{
    QString body = text.trimmed();
    if (body.startsWith("```")) {
        const auto space = std::ranges::find_if(body, [](QChar c) { return c.isSpace(); });
        if (space == body.end() || !body.endsWith("```")) return {};
        // The first word is the fence with the name of its language.
        body = body.sliced(space - body.begin()).chopped(3).trimmed();
    }
    if (!body.startsWith('{') && !body.startsWith('[')) return {};
    try {
        return parseJson(body.toUtf8());
    } catch (const JsonError&) {
        return {};
    }
}

bool isLeakedDirectivePayload(const Json& value)
{
    return isDirective(value)
        || (value.is_array() && !value.empty() && std::ranges::all_of(value, isDirective));
}
