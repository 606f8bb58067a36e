#include "ScreenAnswer.h"

#include "Topics.h"

#include "base/Text.h"

#include <ranges>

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
    {"(site|page|server) (can't|cannot|could not|couldn't) be (reached|found)|unable to connect|"
     "no internet|network is unreachable|you('re| are) offline|\\bERR_(CONN|NAME|INTERNET)",
        "There is no connection to that address. Check its spelling and your network."},
    {"(card|payment|transaction) (was |has been |is )?declined|payment (has )?failed",
        "The payment didn't go through. Check the card's details, or pay in another way."},
    {"(incorrect|wrong|invalid) (\\w+ or )?password|password (\\w+ ){0,3}(incorrect|wrong)|"
     "authentication failed|invalid credentials",
        "The name or the password is wrong. Type them again, and mind Caps Lock."},
    {"session (has |is )?(expired|timed out)|been (signed|logged) out",
        "You are no longer signed in. Sign in again."},
    {"(not|n't|cannot|unable to|failed to) (be )?saved?\\b|read-only file system",
        "Your work isn't saved. Keep it open, and save it in another place."},
    {"is not assignable to|does not exist on type|\\btype ?error\\b",
        "A value is of another type than the code expects there."},
    {"\\btimed out\\b|\\b(connection|request|gateway|read) time-?out|ETIMEDOUT|timeout ?error",
        "There was no answer in time. Check the network, then try again."},
    {"no space left|disk (is )?full", "The disk is full. Delete something that you don't need."},
    {"out of memory|cannot allocate memory",
        "There is too little memory left. Close programs, or work on less at a time."},
    {"syntax ?error|unexpected token|parse error",
        "The program can't read the text there. Look for a missing bracket, comma or quote."},
    {"segmentation fault|core dumped",
        "The program used memory that isn't its own. That is a fault in the program."},
    {"merge conflict", "Two changes touch the same lines. Choose which of them stay."},
    {"undefined reference|is not defined|undefined variable|was not declared|cannot find name",
        "A name is used that nothing defines. Check its spelling and what you include."},
    {"certificate.*(expired|invalid|not valid|not trusted|fail|problem|error)|"
     "(invalid|self.signed|expired) certificate|connection is not (private|secure)",
        "The server can't prove who it is. Check its address and your clock."},
    {"\\b404\\b.*not found|(error|status|http):? 404\\b|^404$|page not found",
        "The page doesn't exist at that address."},
    {"internal server error|bad gateway|service unavailable",
        "The fault is the server's, not yours. Try again later."},
};

QString shortened(const ScreenLine& line) { return firstCharacters(line.text, longestQuote); }

// Without what tells that all is well: "0 errors". A zero is often read as a letter.
QString complaintIn(QString line)
{
    static const auto allIsWell =
        anyCase("(?<![\\w.])(0|[o@©]|no|zero|without( any)?) (errors?|failures?|failed)\\b|"
                "\\b(errors|failures|failed) ?[:=] ?[0o@]\\b");
    static const QRegularExpression apostrophe("[’‘`´]");
    return line.replace(apostrophe, "'").remove(allIsWell);
}

// The last line that names a failure: it is the newest in most windows.
std::optional<QString> knownFailureIn(const std::vector<ScreenLine>& lines)
{
    static const auto expressions = [] {
        std::vector<QRegularExpression> all;
        for (const Failure& failure : failures) all.push_back(anyCase(failure.words));
        return all;
    }();
    for (const ScreenLine& line : lines | std::views::reverse) {
        const QString complaint = complaintIn(line.text);
        for (std::size_t index = 0; index < expressions.size(); ++index)
            if (complaint.contains(expressions[index]))
                return "It says " + quotedAtEnd(shortened(line)) + " " + failures[index].meaning;
    }
    return std::nullopt;
}

std::optional<QString> otherFailureIn(const std::vector<ScreenLine>& lines)
{
    static const auto failure = anyCase(
        "\\b(errors?|exception|fatal|failed|failure|invalid|incorrect|unable to|can't|cannot|"
        "could not|couldn't|crashed|denied|refused|rejected|declined|expired|forbidden|wrong|"
        "unauthorized|unavailable|not (found|allowed|responding|supported)|traceback|panicked)\\b|"
        "\\w(error|exception)\\b|\\bTS ?\\(?\\d{4}\\b|\\bERR[_!]");
    for (const ScreenLine& line : lines | std::views::reverse)
        if (complaintIn(line.text).contains(failure))
            return "It says " + quotedAtEnd(shortened(line)) + " I don't know more about this one.";
    return std::nullopt;
}

QString largestIn(std::vector<ScreenLine> lines)
{
    std::ranges::stable_sort(lines, std::greater(), &ScreenLine::height);
    QStringList quotes;
    for (const ScreenLine& line : lines)
        if (std::size_t(quotes.size()) < quotedLines) quotes += "\"" + shortened(line) + "\"";
    return quotes.join(", ");
}

}

ScreenAnswer answerFrom(const std::vector<ScreenLine>& lines, const QString& question)
{
    static const auto aboutFailure =
        anyCase("\\b(errors?|wrong|fail\\w*|problem|issue|bug|mistakes?|broken?|crash\\w*|fix|"
                "exception|warning|why|happened|debug|solve|not|\\w+n['’]t)\\b");
    if (lines.empty())
        return {.text = "I find nothing on your screen that I can read. I read text, not pictures.",
            .detail = "There is no text on your screen that this local service can read. It can't "
                      "tell what pictures show."};
    const QString largest = "The largest text says " + largestIn(lines) + ".";
    const auto known = knownFailureIn(lines);
    ScreenAnswer answer;
    if (!question.contains(aboutFailure))
        answer.text = "I read text, not pictures. " + largest
            + (known ? " Something has failed there. " + *known : QString());
    else if (const auto failure = known ? known : otherFailureIn(lines))
        answer.text = *failure;
    else
        answer.text = "I recognize no error message on your screen, but I know only the common "
                      "ones. "
            + largest;
    answer.isSure = true;
    answer.detail = "This is the text that I can read on your screen:\n";
    for (const ScreenLine& line : lines) answer.detail += "\n" + line.text;
    answer.detail = firstCharacters(answer.detail, 4000);
    return answer;
}
