#pragma once

#include <gtest/gtest.h>

// Tells all failures once more at the end, for who reads only the end of a long output.
class FailuresAtTheEnd : public testing::EmptyTestEventListener {
    void OnTestStart(const testing::TestInfo& test) override
    {
        m_test = std::string(test.test_suite_name()) + "." + test.name();
    }
    void OnTestPartResult(const testing::TestPartResult& result) override
    {
        if (!result.failed()) return;
        m_failures += m_test + "\n" + (result.file_name() ? result.file_name() : "") + ":"
            + std::to_string(result.line_number()) + ": "
            + std::string(result.message()).substr(0, 3000) + "\n";
    }
    void OnTestProgramEnd(const testing::UnitTest&) override
    {
        if (!m_failures.empty()) std::printf("All failures once more:\n%s\n", m_failures.c_str());
    }

    std::string m_test;
    std::string m_failures;
};

inline int runTests()
{
    testing::UnitTest::GetInstance()->listeners().Append(new FailuresAtTheEnd);
    return RUN_ALL_TESTS();
}
