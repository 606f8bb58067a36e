#include "ScreenText.h"

#include "service/RunProgram.h"

#include <QBuffer>
#include <QRegularExpression>

namespace {

constexpr double enlargement = 1.5; // for letters as small as most on a screen
constexpr int gain = 3; // for faint letters
constexpr int blur = 16; // what compression does to a plain ground
constexpr int reach = 2; // how many cells around one are its surroundings
constexpr int cellSize = 16;
constexpr int greys = 32; // as many are told apart there
constexpr int longestStroke = 64; // of a letter, in pixels
constexpr double leastConfidence = 60; // per cent, of a line's words on average

// How often each grey appears in a cell.
using Greys = std::array<int, greys>;

std::vector<Greys> greysOfCells(const QImage& screen, int channel, int columns, int rows)
{
    std::vector<Greys> cells(std::size_t(columns * rows), Greys{});
    for (int y = 0; y < screen.height(); ++y) {
        const uchar* line = screen.constScanLine(y) + channel;
        Greys* row = &cells[std::size_t(y / cellSize * columns)];
        for (int x = 0; x < screen.width(); ++x) ++row[x / cellSize][line[4 * x] * greys / 256];
    }
    return cells;
}

int commonestGrey(const std::vector<Greys>& cells, int columns, int rows, int column, int row)
{
    Greys sum{};
    for (int y = std::max(row - reach, 0); y <= std::min(row + reach, rows - 1); ++y)
        for (int x = std::max(column - reach, 0); x <= std::min(column + reach, columns - 1); ++x)
            for (std::size_t grey = 0; grey < greys; ++grey)
                sum[grey] += cells[std::size_t(y * columns + x)][grey];
    const auto grey = std::ranges::max_element(sum) - sum.begin();
    return int(grey) * 256 / greys + 128 / greys;
}

// Where two grounds meet, as a title bar and a terminal do, a dark band is left. Letters that touch
// it would not be read.
void eraseBands(QImage& letters)
{
    const QImage before = letters.copy();
    uchar* const pixels = letters.bits();
    const auto eraseAlong = [&](qsizetype first, qsizetype step, int count) {
        int length = 0;
        for (int at = 0; at <= count; ++at) {
            if (at < count && before.constBits()[first + at * step] < 192) {
                ++length;
                continue;
            }
            if (length > longestStroke)
                for (int back = 1; back <= length; ++back) pixels[first + (at - back) * step] = 255;
            length = 0;
        }
    };
    const qsizetype line = letters.bytesPerLine();
    for (int y = 0; y < letters.height(); ++y) eraseAlong(y * line, 1, letters.width());
    for (int x = 0; x < letters.width(); ++x) eraseAlong(x, line, letters.height());
}

// Dark letters on white, whatever the windows' colours: each pixel as dark as it is far from the
// commonest grey around it. Each colour by itself, for red letters on black are hardly lighter.
QImage flattened(const QImage& picture)
{
    const QImage screen = picture.convertToFormat(QImage::Format_RGB32);
    QImage letters(screen.size(), QImage::Format_Grayscale8);
    letters.fill(255);
    const int columns = (screen.width() + cellSize - 1) / cellSize;
    const int rows = (screen.height() + cellSize - 1) / cellSize;
    for (int channel = 0; channel < 3; ++channel) {
        const auto cells = greysOfCells(screen, channel, columns, rows);
        std::vector<int> grounds;
        for (int row = 0; row < rows; ++row)
            for (int column = 0; column < columns; ++column)
                grounds.push_back(commonestGrey(cells, columns, rows, column, row));
        for (int y = 0; y < screen.height(); ++y) {
            const int* ground = &grounds[std::size_t(y / cellSize * columns)];
            const uchar* from = screen.constScanLine(y) + channel;
            uchar* to = letters.scanLine(y);
            for (int x = 0; x < screen.width(); ++x) {
                const int distance = std::abs(from[4 * x] - ground[x / cellSize]) - blur;
                to[x] = std::min(to[x], uchar(255 - std::clamp(distance * gain, 0, 255)));
            }
        }
    }
    eraseBands(letters);
    return letters.scaled(
        screen.size() * enlargement, Qt::IgnoreAspectRatio, Qt::SmoothTransformation);
}

// From a table with a row for each word. What is no text, such as a photo, gives short and doubtful
// words.
std::vector<ScreenLine> linesIn(const QByteArray& table)
{
    enum Column { Block = 2, Paragraph, Line, Word, Left, Top, Width, Height, Confidence, Text };
    static const QRegularExpression word("[[:alpha:]]{3}");
    std::vector<ScreenLine> lines;
    ScreenLine line;
    qsizetype longest = 0; // word of the line; an icon is read as a short one, and may be tall
    double doubt = 0;
    const auto endLine = [&] {
        if (doubt <= 0 && line.text.contains(word)) lines.push_back(line);
        line = {};
        longest = 0;
        doubt = 0;
    };
    QList<QByteArray> place;
    for (const QByteArray& row : table.split('\n')) {
        const QList<QByteArray> fields = row.split('\t');
        if (fields.size() <= Text || fields[Text].trimmed().isEmpty()) continue;
        const QList<QByteArray> next = fields.mid(Block, Word - Block);
        if (std::exchange(place, next) != next) endLine();
        const QString text = QString::fromUtf8(fields[Text]).trimmed();
        line.text += (line.text.isEmpty() ? "" : " ") + text;
        if (text.size() > longest) {
            longest = text.size();
            line.height = int(fields[Height].toInt() / enlargement);
        }
        doubt += leastConfidence - fields[Confidence].toDouble();
    }
    endLine();
    return lines;
}

}

Task<std::optional<std::vector<ScreenLine>>> readScreen(QImage screen, std::stop_token stop)
{
    auto environment = QProcessEnvironment::systemEnvironment();
    environment.insert("OMP_THREAD_LIMIT", "1"); // its threads cost more than they bring
    QBuffer picture;
    flattened(screen).save(&picture, "pgm");
    // Text that stands anywhere, in no order
    const QStringList arguments{"stdin", "stdout", "--psm", "11", "-l", "eng", "tsv"};
    const auto table =
        co_await runProgram("tesseract", arguments, picture.data(), stop, environment);
    if (!table) co_return std::nullopt;
    co_return linesIn(*table);
}
