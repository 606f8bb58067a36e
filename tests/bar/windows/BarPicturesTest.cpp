#include "support/BarPictures.h"
#include "support/AdaptiveBarWindowStage.h"
#include "support/SamplePanel.h"
#include "support/ShownPanel.h"

#include <QFile>
#include <QRegularExpression>

#include <gtest/gtest.h>

namespace {

QStringList madeUpStates()
{
    QFile file(MADE_UP_STATES);
    EXPECT_TRUE(file.open(QIODevice::ReadOnly));
    const QString all = QString::fromUtf8(file.readAll()).section("export const states", 1);
    const QRegularExpression name("^    (\\w+)(,|: )", QRegularExpression::MultilineOption);
    QStringList names;
    for (const auto& match : name.globalMatch(all)) names << match.captured(1);
    return names;
}

}

// The window can't ask the page how much room it needs: the program measures that by itself.
TEST(BarPictures, EachMadeUpStateHasTheRoomThatItsPageTakes)
{
    AdaptiveBarWindowStage stage;
    const auto show = [&](const BarEdits& edits) {
        stage.bar.change([&](AdaptiveBarState& state) {
            state = barWith(edits);
            reveal(state);
        });
    };
    const auto pictures = barPictures();
    const QStringList names = madeUpStates();
    EXPECT_GT(names.size(), 20);
    for (const QString& name : names) {
        SCOPED_TRACE(name.toStdString());
        const auto picture = pictures.find(name);
        ASSERT_NE(picture, pictures.end()) << "BarPictures.h doesn't have it yet";
        // Without a panel between them, so that none is taken for the next one.
        show({[](AdaptiveBarState& state) { state.content.mode = AdaptiveBarMode::Pointer; }});
        WebPanelWindow& card = shownPanel("adaptive-bar");
        ASSERT_TRUE(waitForPage(card.host(), "!document.querySelector('main')"));
        show(picture->second);
        ASSERT_TRUE(waitForPage(card.host(), "document.querySelector('main')"));

        const int taken = evaluate(card.host(),
            "document.querySelector('main').style.height = 'auto';"
            "document.querySelector('main').offsetHeight")
                              .toInt();
        const int empty = card.panelGeometry().height() - taken;
        if (name == "earlierQuestions") { // the page scrolls in it
            EXPECT_LT(empty, 0);
            continue;
        }
        EXPECT_GE(empty, 0);
        EXPECT_LE(empty, name == "summaryProgress" ? 44 : 20); // that one stands in the middle
    }
}
