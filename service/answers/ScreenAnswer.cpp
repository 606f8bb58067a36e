#include "ScreenAnswer.h"

#include "Topics.h"

#include "base/Text.h"

namespace {

constexpr int longestQuote = 160; // characters
constexpr std::size_t quotedLines = 3; // of the largest

struct Failure {
    const char* words;
    const char* meaning;
};
// The spaces are those that reading from a picture puts in or leaves out.
const Failure failures[] = {
    {"command not found|is not recognized as",
        "The program is not installed, or its name is misspelled."},
    {"cannot find module|module ?not ?found|no module named",
        "A package that the program needs is not installed. Install the one that is named."},
    {"permission denied|access (is )?denied|EACCES",
        "You may not do that with this file or folder. Check who owns it."},
    {"no such file|file not found|ENOENT",
        "The file is not where the program looks for it. Check the name and the folder."},
    {"address already in use|EADDRINUSE",
        "Another program uses this port. End that one, or choose another port."},
    {"connection refused|ECONNREFUSED",
        "Nothing answers at that address. Check that the server runs, and its port."},
    {"could not resolve|name resolution|ENOTFOUND|server not found",
        "The name of the server is unknown. Check its spelling and your network."},
    {"timed? ?out", "There was no answer in time. Check the network, then try again."},
    {"no space left|disk (is )?full", "The disk is full. Delete something that you don't need."},
    {"out of memory|cannot allocate memory",
        "There is too little memory left. Close programs, or work on less at a time."},
    {"syntax ?error|unexpected token|parse error",
        "The program can't read the text there. Look for a missing bracket, comma or quote."},
    {"segmentation fault|core dumped",
        "The program used memory that isn't its own. That is a fault in the program."},
    {"merge conflict", "Two changes touch the same lines. Choose which of them stay."},
    {"undefined reference|is not defined|undefined variable|was not declared",
        "A name is used that nothing defines. Check its spelling and what you include."},
    {"certificate", "The server can't prove who it is. Check its address and your clock."},
    {"\\b404\\b", "The page doesn't exist at that address."},
};

QString quoted(const QString& text) { return "\"" + firstCharacters(text, longestQuote) + "\""; }

// The last line that names a failure: it is the newest in most windows.
std::optional<ScreenAnswer> failureIn(const std::vector<ScreenLine>& lines)
{
    for (auto line = lines.rbegin(); line != lines.rend(); ++line)
        for (const auto& [words, meaning] : failures)
            if (line->text.contains(anyCase(words)))
                return ScreenAnswer{"It says " + quoted(line->text) + ". " + meaning};
    static const auto anyFailure = anyCase(
        "\\b(error|errors|exception|fatal|failed|failure|invalid|unable to|can't|cannot|could not|"
        "couldn't|crashed|denied|refused|wrong)\\b|\\w(error|exception)\\b");
    for (auto line = lines.rbegin(); line != lines.rend(); ++line)
        if (line->text.contains(anyFailure))
            return ScreenAnswer{
                "It says " + quoted(line->text) + ". I don't know more about this one."};
    return std::nullopt;
}

QString largestIn(std::vector<ScreenLine> lines)
{
    std::ranges::stable_sort(lines, std::greater(), &ScreenLine::height);
    QStringList quotes;
    for (const ScreenLine& line : lines)
        if (std::size_t(quotes.size()) < quotedLines) quotes += quoted(line.text);
    return quotes.join(", ");
}

}

ScreenAnswer answerFrom(const std::vector<ScreenLine>& lines, const QString& question)
{
    static const auto aboutFailure = anyCase("\\b(error|errors|wrong|fail\\w*|problem|broken|"
                                             "crash\\w*|exception|warning|not work\\w*)\\b");
    if (lines.empty())
        return {.text = "I find nothing on your screen that I can read. I read text, not pictures.",
            .detail = "There is no text on your screen that this local service can read. It can't "
                      "tell what pictures show."};
    const bool isAboutFailure = question.contains(aboutFailure);
    ScreenAnswer answer;
    if (const auto failure = isAboutFailure ? failureIn(lines) : std::nullopt)
        answer = *failure;
    else
        answer.text = (isAboutFailure ? "I find no error in the text on your screen. "
                                      : "I read text, not pictures. ")
            + QString("The largest text says ") + largestIn(lines) + ".";
    answer.isSure = true;
    answer.detail = "This is the text that I can read on your screen:\n";
    for (const ScreenLine& line : lines) answer.detail += "\n" + line.text;
    answer.detail = firstCharacters(answer.detail, 4000);
    return answer;
}
