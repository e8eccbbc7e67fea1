#include "Doldraven/UiController/VideoEffects/RadioBtnColorConfig.h"
#include "tests/ui/UiTest.h"
#include "ui/Look.h"
#include <QButtonGroup>
#include <QMenu>

using namespace uitest;

namespace {

// Opens the tile's menu with the mouse, chooses an entry and returns the texts of all visible entries.
QStringList choose(RadioBtnColorConfig& tile, const char* actionName)
{
    QStringList texts;
    ModalAnswer menu([&](QWidget& popup) {
        for (const QAction* entry : popup.actions())
            if (entry->isVisible()) texts << entry->text();
        uitest::choose(popup, actionName);
    });
    QEnterEvent enter({}, {}, {});
    QApplication::sendEvent(&tile, &enter);
    click(tile, "btnProfileMenu");
    EXPECT_TRUE(menu.wait());
    return texts;
}

TEST(ColorProfileTile, OffersWhatItsProfileAllows)
{
    QButtonGroup group;
    for (const bool isDefault : {true, false}) {
        QWidget page;
        RadioBtnColorConfig tile(&group, &page, isDefault);
        tile.setConfigId("0003");
        tile.setConfigName("Warm");
        tile.setThumbnilImage(Look::iconPath("ic_customize_n"));
        const QSignalSpy reset(&tile, &RadioBtnColorConfig::onReset);
        const QSignalSpy renamed(&tile, &RadioBtnColorConfig::onRename);
        show(page);
        EXPECT_EQ(choose(tile, "actionReset"), isDefault
                                                   ? QStringList{"Restore Defaults"}
                                                   : (QStringList{"Rename", "Restore Defaults", "Delete"}));
        ASSERT_EQ(reset.size(), 1);
        EXPECT_EQ(reset[0][0], "0003");
        EXPECT_TRUE(renamed.isEmpty());
    }
}

} // namespace
