#include "plugins/AiBackgroundRemoveVideoPlugin/pickers/DialogBackgroundColorSelect.h"
#include "plugins/AiBackgroundRemoveVideoPlugin/pickers/DialogColorSelect.h"
#include "plugins/AiBackgroundRemoveVideoPlugin/pickers/DialogInfo.h"
#include "tests/ui/UiTest.h"
#include <QPainter>
#include <QScrollArea>
#include <QScrollBar>
#include <QSlider>
#include <QSpinBox>
#include <QTemporaryDir>

using namespace uitest;

namespace {

constexpr QColor skin(200, 120, 90), lightGreen(40, 200, 60), darkGreen(10, 60, 20), blue(20, 40, 220);

class ColourPickers : public testing::Test {
protected:
    // Four equal columns.
    QString stripes(QSize size = {1920, 1080}, QImage::Format format = QImage::Format_RGB888) const
    {
        QImage picture(size, QImage::Format_RGB32);
        QPainter painter(&picture);
        const QColor colors[] = {skin, lightGreen, darkGreen, blue};
        for (int i = 0; i < 4; ++i)
            painter.fillRect(i * size.width() / 4, 0, size.width() / 4, size.height(), colors[i]);
        painter.end();
        const QString path = folder.filePath(QString("picture%1.bmp").arg(format));
        EXPECT_TRUE(picture.convertToFormat(format).save(path));
        return path;
    }

    const QTemporaryDir folder;
};

// Which of the four columns are shown in another colour than that of the file.
QString tinted(QWidget& view)
{
    const QImage shown = grab(view);
    QString columns;
    int i = 0;
    for (const QColor& color : {skin, lightGreen, darkGreen, blue}) {
        const QColor seen = shown.pixelColor((2 * i + 1) * shown.width() / 8, shown.height() / 2);
        if (seen != color) {
            EXPECT_EQ(seen, QColor(std::min(255, color.red() + 128), color.green(), color.blue()));
            columns += "SLDB"[i];
        }
        ++i;
    }
    return columns;
}

QWidget& viewOf(const PictureDialog& dialog)
{
    return *find<QScrollArea>(dialog, "scrollArea").widget();
}

TEST_F(ColourPickers, TheRangeIsRedAndFollowsTheSliders)
{
    DialogBackgroundColorSelect dialog(stripes(), nullptr);
    show(dialog);
    EXPECT_EQ(tinted(viewOf(dialog)), "") << "no range was set";

    dialog.setMaxHue(0.5357f);
    dialog.setMinHsv(0.2001f, 0.3f, 0.1f);
    EXPECT_EQ(tinted(viewOf(dialog)), "LD");
    EXPECT_EQ(find<QSpinBox>(dialog, "maxHueSpinBox").value(), 536);
    screenshot(dialog, "background-colour-range");

    type(dialog, "minValueSpinBox", "500");
    QTest::keyClick(&find(dialog, "minValueSpinBox"), Qt::Key_Tab);
    EXPECT_EQ(find<QSlider>(dialog, "minValueSlider").value(), 500);
    EXPECT_EQ(tinted(viewOf(dialog)), "L");

    float maxHue, hue, saturation, value;
    dialog.getMaxHue(maxHue);
    dialog.getMinHsv(hue, saturation, value);
    EXPECT_EQ(std::tie(maxHue, hue, saturation, value), std::tuple(0.5357f, 0.2001f, 0.3f, 0.5f))
        << "only the brightness was changed";

    // Neither end of the hues passes the other, also not while a number is typed.
    find<QSlider>(dialog, "maxHueSlider").setValue(536);
    type(dialog, "maxHueSpinBox", "600");
    QTest::keyClick(&find(dialog, "maxHueSpinBox"), Qt::Key_Tab);
    EXPECT_EQ(find<QSlider>(dialog, "maxHueSlider").value(), 600);
    find<QSlider>(dialog, "maxHueSlider").setValue(536);
    find<QSlider>(dialog, "minHueSlider").setValue(700);
    EXPECT_EQ(find<QSlider>(dialog, "minHueSlider").value(), 536);
    find<QSlider>(dialog, "maxHueSlider").setValue(900);
    find<QSlider>(dialog, "minHueSlider").setValue(600);
    find<QSlider>(dialog, "maxHueSlider").setValue(100);
    EXPECT_EQ(find<QSpinBox>(dialog, "maxHueSpinBox").value(), 600);
    EXPECT_EQ(tinted(viewOf(dialog)), "");

    dialog.setMaxHue(1);
    dialog.setMinHsv(0, 0, 0);
    EXPECT_EQ(tinted(viewOf(dialog)), "SLDB");

    dialog.hide();
    for (const auto& [button, result] : {std::pair{"btnDone", 1}, {"btnCancel", 0}, {"btnQuit", 0}}) {
        ModalAnswer answer(button);
        EXPECT_EQ(dialog.exec(), result) << button;
    }
}

TEST_F(ColourPickers, ZoomAndTurns)
{
    DialogColorSelect dialog(stripes(), nullptr);
    show(dialog);
    const auto& area = find<QScrollArea>(dialog, "scrollArea");
    const QSize room = area.maximumViewportSize();
    const auto turnedFit = [&](QSize picture) { return picture.scaled(room, Qt::KeepAspectRatio); };
    const auto expectSize = [&](QSize wanted) {
        EXPECT_NEAR(viewOf(dialog).width(), wanted.width(), 4);
        EXPECT_NEAR(viewOf(dialog).height(), wanted.height(), 4);
    };
    const QSize fit = turnedFit({1920, 1080});
    expectSize(fit);
    EXPECT_FALSE(find(dialog, "btnZoomOut").isEnabled());

    for (int i = 0; i < 7; ++i) click(dialog, "btnZoomIn");
    expectSize(4 * fit);
    EXPECT_FALSE(find(dialog, "btnZoomIn").isEnabled());
    const QScrollBar& bar = *area.horizontalScrollBar();
    EXPECT_NEAR(bar.value(), bar.maximum() / 2, 8) << "the middle stays in the middle";
    for (int i = 0; i < 7; ++i) click(dialog, "btnZoomOut");
    expectSize(fit);
    EXPECT_FALSE(find(dialog, "btnZoomOut").isEnabled());

    click(dialog, "btnLeftRotate");
    expectSize(turnedFit({1080, 1920}));
    const QImage turned = grab(viewOf(dialog));
    EXPECT_EQ(turned.pixelColor(turned.width() / 2, 2), blue);
    for (int i = 0; i < 6; ++i) click(dialog, "btnRightRotate");
    expectSize(turnedFit({1080, 1920}));
    EXPECT_EQ(grab(viewOf(dialog)).pixelColor(turned.width() / 2, 2), skin);
}

TEST_F(ColourPickers, AClickPicksTheColourThatIsShown)
{
    const struct {
        int turns;
        Qt::MouseButton button;
        QColor color;
    } cases[] = {{0, Qt::LeftButton, lightGreen}, {2, Qt::RightButton, darkGreen}};
    for (const auto& test : cases) {
        DialogColorSelect dialog(stripes(), nullptr);
        ModalAnswer answer([&](QWidget&) {
            for (int i = 0; i < test.turns; ++i) click(dialog, "btnRightRotate");
            QWidget& view = viewOf(dialog);
            const QPoint spot(view.width() * 3 / 8, view.height() / 2);
            QTest::mouseMove(&view, {1, 1});
            QTest::mouseMove(&view, spot);
            const QImage shown = grab(view);
            EXPECT_EQ(shown.pixelColor(spot + QPoint(20, -20)), test.color) << "the swatch";
            EXPECT_EQ(shown.pixelColor(spot + QPoint(10, -32)), QColor(Qt::black)) << "its frame";
            screenshot(dialog, "snapshot-colour");
            QTest::mouseClick(&view, test.button, {}, spot);
        });
        EXPECT_EQ(dialog.exec(), QDialog::Accepted);
        EXPECT_EQ(dialog.m_imageWidget->m_selectColor, test.color);
    }
}

TEST_F(ColourPickers, TheSwatchStaysInsideThePicture)
{
    WidgetImgSelect view(stripes());
    view.resize(400, 200);
    show(view);
    for (const auto& [cursor, corner] : {std::pair{QPoint(395, 100), QPoint(363, 68)}, {{50, 5}, {60, 15}}}) {
        QTest::mouseMove(&view, cursor);
        EXPECT_EQ(grab(view).pixelColor(corner), QColor(Qt::black));
    }
}

TEST_F(ColourPickers, OtherPictures)
{
    for (const QString& path : {stripes({64, 64}, QImage::Format_Indexed8), folder.filePath("missing.bmp")}) {
        DialogBackgroundColorSelect range(path, nullptr);
        range.setMaxHue(1);
        range.setMinHsv(0, 0, 0);
        show(range);
        click(range, "btnRightRotate");
        EXPECT_EQ(find<QSpinBox>(range, "maxHueSpinBox").value(), 1000);
    }
    DialogColorSelect dialog(folder.filePath("missing.bmp"), nullptr);
    show(dialog);
    QTest::mouseClick(&viewOf(dialog), Qt::LeftButton);
    EXPECT_TRUE(dialog.isVisible()) << "there is no colour to pick";
}

TEST(DialogInfo, IsAsHighAsItsTexts)
{
    DialogInfo info;
    show(info);
    screenshot(info, "info-pop-up");
    EXPECT_EQ(info.size(), QSize(500, 140));
    auto& detail = find<QLabel>(info, "label");
    const auto showLines = [&](int lines) {
        info.hide();
        detail.setText(QString("line\n").repeated(lines));
        show(info);
    };
    showLines(8);
    EXPECT_GE(detail.height(), 8 * detail.fontMetrics().height());
    showLines(40);
    EXPECT_EQ(info.height(), 420);
}

} // namespace
