#include "base/JsonText.h"

#include <gtest/gtest.h>

namespace {

enum class Status { Open, Done };

struct Item {
    QString title;
    std::optional<QString> detail;
    int sortOrder = 0;
    Status status = Status::Open;
    static void fields(auto& self, auto&& field)
    {
        field("title", self.title);
        field("detail", self.detail);
        field("sort_order", self.sortOrder);
        field("status", self.status, IfAbsent::KeepInitial);
    }
};
struct Plan {
    std::vector<Item> items;
    std::optional<QString> owner;
    static void fields(auto& self, auto&& field)
    {
        field("items", self.items);
        field("owner", self.owner, IfAbsent::WriteNull);
    }
};

}

template <>
inline constexpr auto namesOf<Status> =
    std::to_array<Name<Status>>({{Status::Open, "open"}, {Status::Done, "done"}});

// Plans once called their items steps.
template <>
struct JsonValue<Plan> {
    static Plan read(Json json)
    {
        if (json.contains("steps")) json["items"] = json["steps"];
        return readRecord<Plan>(json);
    }
    static Json write(const Plan& plan) { return writeRecord(plan); }
};

namespace {

TEST(Record, ReadsOlderFormsAndWritesItsFieldsInOrder)
{
    const auto plan = fromJson<Plan>(Json::parse(R"({"steps":[{"sort_order":3.0,"title":"é"}]})"));
    EXPECT_EQ(toJson(plan).dump(),
        R"({"items":[{"title":"é","sort_order":3,"status":"open"}],"owner":null})");
}

TEST(Record, SaysWhereAValueIsWrong)
{
    for (const auto& [text, message] : std::vector<std::pair<const char*, const char*>>{
             {R"({"items":[{"title":"a","sort_order":1.5}]})",
                 "items[0].sort_order: expected a whole number in range, found number"},
             {R"({"items":[{"title":"a","sort_order":1,"status":"lost"}]})",
                 "items[0].status: unknown name"},
             {R"({"items":[{"sort_order":1}]})", "items[0].title: missing"},
             {R"({"items":{}})", "items: expected a list, found object"},
             {R"([])", "expected an object, found array"}}) {
        try {
            fromJson<Plan>(Json::parse(text));
            ADD_FAILURE() << text;
        } catch (const JsonError& error) {
            EXPECT_STREQ(error.what(), message);
        }
    }
    EXPECT_THROW(toJson(std::nan("")), JsonError);
}

TEST(ParseJson, RefusesWhatIsNoJsonOrTooDeep)
{
    EXPECT_EQ(parseJson(R"({"a":"[[[\\\"[["})")["a"], "[[[\\\"[[");
    EXPECT_NO_THROW(parseJson(QByteArray(400, '[') + QByteArray(400, ']')));
    for (const QByteArray& text : {QByteArray(), QByteArray("{"), QByteArray("{} {}"),
             QByteArray(100000, '[') + QByteArray(100000, ']')})
        EXPECT_THROW(parseJson(text), JsonError);
}

}
