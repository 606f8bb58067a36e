#include "AdaptiveBarDisplays.h"

#include "app/WebUILocale.h"
#include "live/inputs/screen/SharedScreen.h"
#include "platform/DesktopHabits.h"
#include "platform/linux/Xcb.h"

#include <QFont>
#include <QGuiApplication>
#include <QScreen>
#include <QTextLayout>

AdaptiveBarScreens connectedBarScreens()
{
    std::vector<SharedScreen> displays;
    if (xcb_connection_t* connection = displayConnection()) displays = connectedScreens(connection);

    AdaptiveBarScreens screens;
    for (const QScreen* screen : QGuiApplication::screens()) {
        const auto display = std::ranges::find(displays, screen->name(), &SharedScreen::name);
        screens.push_back({.number = display == displays.end() ? 0 : display->number,
            .visibleFrame = workAreaOf(*screen)});
    }
    if (!screens.empty()) screens.front().visibleFrame.adjust(0, roomForNotifications(), 0, 0);
    return screens;
}

namespace {
struct Face {
    QFont font;
    double lineHeight;
};

// The theme's --text, --text-title, --text-small and --text-code
Face faceOf(AdaptiveBarFont font, bool isChinese)
{
    const auto face = [](int pixels, double lineHeight, QFont::Weight weight = QFont::Normal) {
        QFont sans;
        sans.setFamilies({"Lato", "Carlito", "Noto Sans", "Noto Sans CJK TC", "sans-serif"});
        sans.setPixelSize(pixels);
        sans.setWeight(weight);
        return Face{sans, lineHeight};
    };
    switch (font) {
    case AdaptiveBarFont::Text:
        return face(14, isChinese ? 22 : 20);
    case AdaptiveBarFont::Title:
        return face(16, 22, QFont::DemiBold);
    case AdaptiveBarFont::Small:
        return isChinese ? face(13, 18) : face(12, 16);
    case AdaptiveBarFont::Code:
        break;
    }
    Face code = face(12, 18);
    code.font.setFamilies({"Noto Sans Mono", "DejaVu Sans Mono", "monospace"});
    return code;
}
}

AdaptiveBarTextHeight pageTextHeight()
{
    std::map<AdaptiveBarFont, Face> faces;
    const bool isChinese = preferredWebUILocale().startsWith("zh");
    for (const auto font : {AdaptiveBarFont::Text, AdaptiveBarFont::Title, AdaptiveBarFont::Small,
             AdaptiveBarFont::Code})
        faces[font] = faceOf(font, isChinese);

    return [faces](QString text, AdaptiveBarFont font, double width) {
        const Face& face = faces.at(font);
        QTextLayout layout(text.replace('\n', QChar::LineSeparator), face.font);
        QTextOption option;
        option.setWrapMode(QTextOption::WrapAtWordBoundaryOrAnywhere);
        layout.setTextOption(option);
        layout.beginLayout();
        int lineCount = 0;
        for (QTextLine line = layout.createLine(); line.isValid(); line = layout.createLine()) {
            line.setLineWidth(width);
            ++lineCount;
        }
        layout.endLayout();
        return std::max(lineCount, 1) * face.lineHeight;
    };
}
