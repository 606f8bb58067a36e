#include "live/values/LenientValues.h"

#include <gtest/gtest.h>

namespace {

TEST(LenientValues, ReadsBooleans)
{
    struct Case {
        Json value;
        std::optional<bool> strict;
        std::optional<bool> everyday;
    };
    for (const Case& c : {Case{true, true, true}, {false, false, false}, {2, true, true},
             {0, false, false}, {0.5, true, true}, {" TRUE\n", true, true}, {"false", false, false},
             {"Yes", {}, true}, {"no", {}, false}, {"1", {}, true}, {"0", {}, false},
             {"on", {}, {}}, {"", {}, {}}, {nullptr, {}, {}}, {Json::array({true}), {}, {}}}) {
        EXPECT_EQ(lenientBoolean(c.value), c.strict) << c.value;
        EXPECT_EQ(lenientBoolean(c.value, FlagWords::Everyday), c.everyday) << c.value;
    }
}

TEST(LenientValues, ReadsIntegers)
{
    constexpr qint64 largest = std::numeric_limits<qint64>::max();
    struct Case {
        Json value;
        std::optional<qint64> number;
    };
    for (const Case& c : {Case{21, 21}, {-3, -3}, {2.9, 2}, {-0.5, 0}, {true, {}}, {nullptr, {}},
             {largest, largest}, {quint64(largest) + 1, {}}, {0x1p63, {}}, {-0x1p63, -largest - 1},
             {std::numeric_limits<double>::quiet_NaN(), {}},
             {std::numeric_limits<double>::infinity(), {}}, {"21", 21}, {"+7", 7}, {"-7", -7},
             {"9223372036854775807", largest}, {"9223372036854775808", {}}, {"", {}}, {"+", {}},
             {"21 days", {}}, {"2.0", {}}, {"0x10", {}}, {"٣", {}}}) {
        EXPECT_EQ(lenientInteger(c.value), c.number) << c.value;
        EXPECT_EQ(lenientInteger(c.value, OuterSpace::Refused), c.number) << c.value;
    }
    EXPECT_EQ(lenientInteger(" 21\n"), 21);
    EXPECT_EQ(lenientInteger(" 21", OuterSpace::Refused), std::nullopt);
    EXPECT_EQ(lenientInteger("21\n", OuterSpace::Refused), std::nullopt);
}

TEST(LenientValues, ReadsDurations)
{
    for (const auto& [value, seconds] : std::vector<std::pair<Json, std::optional<double>>>{
             {12, 12.0}, {"30s", 30.0}, {" 1.5s ", 1.5}, {"45", 45.0}, {"1 s", {}}, {"inf", {}},
             {"nan", {}}, {"s", {}}, {"1e999", {}}, {"5m", {}}, {true, {}}, {nullptr, {}}})
        EXPECT_EQ(durationSeconds(Json{{"timeLeft", value}}, {"timeLeft"}), seconds) << value;
}

TEST(LenientValues, ChoosesAmongKeys)
{
    const Json object = {{"a", nullptr}, {"b", ""}, {"c", " text "}, {"d", {{"x", 1}}}};
    // The first key present decides, whatever it holds.
    EXPECT_EQ(nonEmptyText(object, {"missing", "c"}), "text");
    EXPECT_EQ(nonEmptyText(object, {"a", "c"}), std::nullopt);
    EXPECT_EQ(nonEmptyText(object, {"b", "c"}), std::nullopt);
    // The first key of the right kind decides.
    EXPECT_EQ(textValue(object, {"a", "b", "c"}), "");
    EXPECT_EQ(objectValue(object, {"a", "c", "d"}), &object["d"]);
    EXPECT_EQ(objectValue(object, {"a", "c"}), nullptr);
    // The first text with something in it decides.
    EXPECT_EQ(singleLineText(object, {"a", "b", "c"}, 9), "text");
}

TEST(LenientValues, OneStrangeEntryVoidsAListOfObjects)
{
    const Json object = {
        {"good", {{{"x", 1}}, Json::object()}}, {"mixed", {{{"x", 1}}, 2}}, {"single", {{"x", 1}}}};
    EXPECT_EQ(objectList(object, "good").size(), 2);
    for (const char* key : {"mixed", "single", "missing"})
        EXPECT_TRUE(objectList(object, key).empty()) << key;
}

TEST(LenientValues, FindsNothingInWhatIsNoObject)
{
    for (const Json& value : {Json(), Json(3), Json("text"), Json::array({"text"})}) {
        EXPECT_EQ(firstPresent(value, {"text"}), nullptr);
        EXPECT_EQ(lenientBoolean(value, "text"), std::nullopt);
        EXPECT_TRUE(objectList(value, "text").empty());
    }
}

} // namespace
