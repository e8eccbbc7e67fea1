// Clicks the feature strip and the preview over the real managers, and judges the video on the screen.
#include "Doldraven/FunctionWidget/FunctionController.h"
#include "Doldraven/Interface/IPluginInterface.h"
#include "Doldraven/Manager/CSceneManager.h"
#include "Doldraven/Manager/DeviceManager.h"
#include "Doldraven/Manager/Graph/TextStyle.h"
#include "Doldraven/UiController/Preview/PreviewScreen.h"
#include "Doldraven/UiController/Preview/WidgetSceneItem.h"
#include "Doldraven/UiController/Sources/WidgetSourceItem.h"
#include "Doldraven/Util/Settings/DeviceSettingController.h"
#include "tests/harness/sound.h"
#include "tests/ui/UiTest.h"
#include "ui/widgets/WidgetColorVolUnitItem.h"
#include <QApplication>
#include <QBoxLayout>
#include <QComboBox>
#include <QFileDialog>
#include <QListWidget>
#include <QMenu>
#include <QProcess>
#include <QSlider>
#include <QSpinBox>
#include <QTemporaryDir>
#include <QUuid>

using namespace uitest;

namespace {

constexpr QSize canvas(640, 360); // also the preview's size, so both have the same coordinates
const QColor green(0, 200, 0), blue(0, 0, 200), black(0, 0, 0), marker(255, 0, 0);
enum KindRow { ScreenRow = 1, WindowRow, PictureRow, TextRow };

CSceneManager& scenes()
{
    return *CSceneManager::singleton();
}

class Panels : public testing::Test {
protected:
    static void SetUpTestSuite()
    {
        scenes();
        DeviceManager::singleton()->init();
        ASSERT_TRUE(waitFor([] { return DeviceManager::singleton()->isInitFinished(); }));
    }
    static void TearDownTestSuite() { scenes().shutdown(); }

    void SetUp() override
    {
        auto* layout = new QHBoxLayout(&m_window);
        layout->addWidget(m_strip);
        layout->addWidget(m_preview);
        m_preview->setFixedSize(canvas);
        m_window.setMinimumHeight(520);
        m_strip->initFunctionKey();
        show(m_window);
        ASSERT_TRUE(scenes().startMainGraph(m_preview, canvas.width(), canvas.height(), 30, 2));
        m_sceneId = addScene();
        m_strip->onUiStateChanged(true);
    }
    void TearDown() override { scenes().stopMainGraph(); }

    QString addScene()
    {
        const QString id = QUuid::createUuid().toString();
        auto* item = new WidgetSceneItem(id, &m_window);
        scenes().addGraph(id);
        scenes().getGraph(id)->createGraph(item->getWidget(), canvas.width(), canvas.height(), 30, false, 2,
                                           0);
        scenes().getGraph(id)->runGraph(false);
        EXPECT_TRUE(scenes().setCurrentGraph(id));
        return id;
    }

    QString pictureFile(const QString& name, const QColor& color, QSize size = canvas)
    {
        QImage image(size, QImage::Format_RGB32);
        image.fill(color);
        EXPECT_TRUE(image.save(m_folder.filePath(name)));
        return m_folder.filePath(name);
    }

    static void inDialog(const std::function<void(QWidget&)>& answer)
    {
        ModalAnswer modal(answer);
        ASSERT_TRUE(modal.wait());
        QApplication::processEvents();
    }

    void addSource(KindRow kind, const std::function<void(QWidget&)>& fill)
    {
        click(m_window, "btnAddSource");
        inDialog([&](QWidget& dialog) {
            auto& kinds = find<QListWidget>(dialog, "listSourceKinds");
            QTest::mouseClick(kinds.viewport(), Qt::LeftButton, {},
                              kinds.visualItemRect(kinds.item(kind)).center());
            fill(dialog);
            click(dialog, "btnOk");
        });
    }

    void addPicture(const QString& name, const QColor& color)
    {
        addSource(PictureRow,
                  [&](QWidget& dialog) { type(dialog, "editPicturePath", pictureFile(name, color)); });
    }

    QListWidget& list() { return find<QListWidget>(m_window, "listSources"); }
    WidgetSourceItem& row(int index)
    {
        if (!waitFor([&] { return list().count() > index; })) throw std::runtime_error("The row is missing");
        return *static_cast<WidgetSourceItem*>(list().itemWidget(list().item(index)));
    }
    QStringList rowNames()
    {
        QApplication::processEvents();
        QStringList names;
        for (int index = 0; index < list().count(); ++index)
            names << find(row(index), "labelName").property("text").toString();
        return names;
    }

    void chooseFromMenu(int index, const char* action)
    {
        click(row(index), "btnSourceMenu");
        QWidget* const menu = QApplication::activePopupWidget();
        ASSERT_TRUE(menu);
        choose(*menu, action);
    }

    testing::AssertionResult shows(QPoint point, const QColor& color)
    {
        QColor seen;
        const auto matches = [&] {
            seen = grab(*m_preview).pixelColor(point);
            return qAbs(seen.red() - color.red()) + qAbs(seen.green() - color.green()) +
                       qAbs(seen.blue() - color.blue()) <
                   24;
        };
        if (waitFor(matches)) return testing::AssertionSuccess();
        return testing::AssertionFailure() << "the preview shows " << seen.name().toStdString();
    }

    SceneEditor scene() const { return SceneEditor(m_sceneId); }
    QRect storedRect(int index)
    {
        return scene().settings(row(index).deviceId()).getPosition(canvas).toRect();
    }

    QTemporaryDir m_folder;
    QWidget m_window;
    FunctionController* m_strip = new FunctionController;
    PreviewScreen* m_preview = new PreviewScreen;
    QString m_sceneId;
};

} // namespace

TEST_F(Panels, EveryKindOfSourceHasANameAndAnIcon)
{
    click(m_window, "btnAddSource");
    inDialog([](QWidget& dialog) {
        const auto& kinds = find<QListWidget>(dialog, "listSourceKinds");
        for (int index = 0; index < kinds.count(); ++index) {
            const auto labels = kinds.itemWidget(kinds.item(index))->findChildren<QLabel*>();
            const std::string name = labels.last()->text().toStdString();
            EXPECT_FALSE(name.starts_with("LAB_")) << name << " is missing in texts.tsv";
            EXPECT_FALSE(labels.first()->pixmap().isNull()) << "no icon for " << name;
        }
        click(dialog, "btnCancel");
    });
}

TEST_F(Panels, ASourceIsSelectedMovedAndResizedOnThePreview)
{
    addPicture("back.png", green);
    addPicture("front.png", blue); // half the canvas, at the top left
    EXPECT_TRUE(shows({100, 100}, blue));
    EXPECT_TRUE(shows({160, 178}, marker));

    drag(*m_preview, {100, 100}, {101, 101});
    EXPECT_EQ(storedRect(0), QRect(0, 0, 320, 180)) << "a click that slips must not move the source";

    drag(*m_preview, {100, 100}, {300, 200});
    EXPECT_EQ(storedRect(0), QRect(200, 100, 320, 180));
    EXPECT_TRUE(shows({100, 50}, green));
    EXPECT_TRUE(shows({500, 260}, blue));
    EXPECT_TRUE(shows({360, 101}, marker));

    drag(*m_preview, {202, 102}, {362, 192});
    EXPECT_EQ(storedRect(0), QRect(360, 190, 160, 90));
    EXPECT_TRUE(shows({300, 150}, green));

    QTest::mouseClick(m_preview, Qt::LeftButton, {}, {50, 50});
    EXPECT_EQ(row(1).property("cssClass").toString(), "rowChosen");
    EXPECT_TRUE(shows({320, 1}, marker));
    EXPECT_TRUE(shows({440, 191}, blue));

    m_preview->setRedRectAllowShow(false);
    drag(*m_preview, {440, 230}, {100, 100});
    EXPECT_EQ(storedRect(0), QRect(360, 190, 160, 90));
    EXPECT_TRUE(shows({320, 1}, green));
}

TEST_F(Panels, TheListReordersHidesRenamesAndRemoves)
{
    addPicture("green.png", green);
    addPicture("blue.png", blue);
    EXPECT_EQ(rowNames(), QStringList({"blue.png", "green.png"}));

    const auto middleOf = [&](int row) { return list().visualItemRect(list().item(row)).center(); };
    drag(*list().viewport(), middleOf(0), middleOf(1));
    EXPECT_EQ(rowNames(), QStringList({"green.png", "blue.png"}));
    EXPECT_TRUE(shows({100, 100}, green));
    EXPECT_EQ(scene().settings(row(0).deviceId()).getOrder(), 2);

    QTest::mouseClick(list().viewport(), Qt::LeftButton, {}, middleOf(1));
    drag(*m_preview, {100, 100}, {120, 120});
    EXPECT_EQ(storedRect(1), QRect(20, 20, 320, 180)) << "it is covered, but was chosen";
    QTest::mouseClick(m_preview, Qt::LeftButton, {}, {100, 100});
    EXPECT_EQ(scene().selectedSource()->strDeviceId, row(0).deviceId());

    click(row(0), "cbHideSource");
    EXPECT_TRUE(shows({100, 100}, blue));
    QTest::mouseClick(m_preview, Qt::LeftButton, {}, {500, 300});
    EXPECT_FALSE(scene().selectedSource()) << "a hidden source takes no clicks";

    chooseFromMenu(1, "actionRename");
    type(row(1), "editSourceName", "<b>Logo");
    QTest::keyClick(&find(row(1), "editSourceName"), Qt::Key_Return);
    EXPECT_EQ(rowNames(), QStringList({"green.png", "<b>Logo"}));

    addScene();
    EXPECT_TRUE(rowNames().isEmpty());
    scenes().setCurrentGraph(m_sceneId);
    EXPECT_EQ(rowNames(), QStringList({"green.png", "<b>Logo"}));

    chooseFromMenu(1, "actionDelete");
    inDialog([](QWidget& question) { click(question, "btnCancel"); });
    EXPECT_EQ(rowNames().size(), 2);
    chooseFromMenu(1, "actionDelete");
    inDialog([](QWidget& question) { click(question, "btnRed"); });
    EXPECT_EQ(rowNames(), QStringList{"green.png"});
    EXPECT_TRUE(shows({100, 100}, black));
}

TEST_F(Panels, AnEditedPictureKeepsItsPlaceOrderNameAndVisibility)
{
    addPicture("old.png", green);
    addPicture("front.png", green);
    scene().place(row(1).deviceId(), {320, 180, 320, 180});
    scene().rename(row(1).deviceId(), "Logo");
    click(row(1), "cbHideSource");

    chooseFromMenu(1, "actionEdit");
    inDialog([&](QWidget& dialog) {
        type(dialog, "editPicturePath", m_folder.filePath("missing.png"));
        EXPECT_FALSE(find(dialog, "btnOk").isEnabled());
        type(dialog, "editPicturePath", pictureFile("unsupported.ppm", blue));
        EXPECT_FALSE(find(dialog, "btnOk").isEnabled());
        type(dialog, "editPicturePath", pictureFile("panorama.png", blue, {16384, 20}));
        EXPECT_TRUE(waitFor([&] { return visibleText(dialog).contains("too large"); }));
        EXPECT_FALSE(find(dialog, "btnOk").isEnabled());
        const QString square = pictureFile("square.jpg", blue, {900, 900});
        type(dialog, "editPicturePath", "~/" + QDir::home().relativeFilePath(square));
        EXPECT_TRUE(waitFor([&] { return find(dialog, "btnOk").isEnabled(); }));
        type(dialog, "editPicturePath", QUrl::fromLocalFile(square).toString());
        click(dialog, "btnOk");
    });

    EXPECT_EQ(rowNames(), QStringList({"front.png", "Logo"}));
    EXPECT_EQ(storedRect(1), QRect(390, 180, 180, 180));
    EXPECT_TRUE(SceneEditor::isHidden(scene().sources().first()));
    click(row(1), "cbHideSource");
    EXPECT_TRUE(shows({480, 270}, blue));

    const QString savedAgain = pictureFile("square.jpg", green, {900, 900});
    chooseFromMenu(1, "actionEdit");
    inDialog([&](QWidget& dialog) {
        click(dialog, "btnBrowsePicture");
        auto& chooser = *dialog.findChild<QFileDialog*>();
        emit chooser.fileSelected(savedAgain);
        chooser.close();
        click(dialog, "btnOk");
    });
    EXPECT_TRUE(shows({480, 270}, green));

    pictureFile("square.jpg", blue, {900, 900});
    chooseFromMenu(1, "actionEdit");
    inDialog([](QWidget& dialog) { click(dialog, "btnOk"); });
    EXPECT_TRUE(shows({480, 270}, blue));
}

TEST_F(Panels, AnEditedTextChangesOnAirOnlyAtOk)
{
    const QString block(QChar(0x2588));
    addSource(TextRow, [](QWidget& dialog) {
        type(dialog, "editText", ".");
        type(dialog, "spinFontSize", "100");
    });
    EXPECT_TRUE(shows({40, 160}, black));

    const auto storedText = [&] { return scene().settings(row(0).deviceId()).getTextSource(); };
    for (const char* button : {"btnCancel", "btnOk"}) {
        chooseFromMenu(0, "actionEdit");
        inDialog([&](QWidget& dialog) {
            type(dialog, "editText", block);
            EXPECT_EQ(storedText(), ".");
            click(dialog, button);
        });
        const bool isChanged = storedText() == block;
        EXPECT_EQ(isChanged, button == std::string("btnOk"));
        EXPECT_TRUE(shows({40, 160}, isChanged ? Qt::white : black));
    }
}

TEST_F(Panels, ANewFontStartsWithItsPlainStyle)
{
    addSource(TextRow, [](QWidget& dialog) {
        find<QComboBox>(dialog, "cbbFontFamily").setCurrentText("DejaVu Sans");
        EXPECT_EQ(find<QComboBox>(dialog, "cbbFontStyle").currentText(), "Book");
    });
}

TEST_F(Panels, ANewTextShrinksToFitUntilASizeIsChosen)
{
    addSource(TextRow, [](QWidget& dialog) {
        const auto& size = find<QSpinBox>(dialog, "spinFontSize");
        type(dialog, "editText", "Back in a moment");
        const int fitted = size.value();
        type(dialog, "editText", "Hi");
        EXPECT_GT(size.value(), fitted);
        type(dialog, "editText", "Back in a moment");
    });
    const QRect letters =
        TextStyle::load(scene().settings(row(0).deviceId())).lettersIn({QPoint(), canvas}, canvas);
    EXPECT_GT(letters.width(), canvas.width() * 0.8);
    EXPECT_LT(letters.height(), canvas.height() / 4) << "the text must stay on one line";

    addSource(TextRow, [](QWidget& dialog) {
        type(dialog, "spinFontSize", "200");
        type(dialog, "editText", "Back in a moment");
    });
    QApplication::processEvents();
    EXPECT_EQ(scene().settings(row(0).deviceId()).getTextSourceSize(), 200);
}

// Of some formats, a scaled preview needs the whole picture.
TEST_F(Panels, AScannedPageIsAccepted)
{
    const QString page = m_folder.filePath("page.png");
    QImage scan(4960, 7016, QImage::Format_Grayscale8);
    scan.fill(Qt::white);
    ASSERT_TRUE(scan.save(page));
    addSource(PictureRow, [&](QWidget& dialog) {
        type(dialog, "editPicturePath", page);
        auto& preview =
            find(*find(dialog, "editPicturePath").parentWidget()->parentWidget(), "sourcePreview");
        EXPECT_TRUE(waitFor([&] { return grab(preview).pixelColor(preview.rect().center()) == Qt::white; }));
    });
    EXPECT_TRUE(shows({100, 180}, Qt::white));
}

TEST_F(Panels, AWindowSourceIsPointedAtAnotherWindowByKeyboard)
{
    QProcess first, second;
    first.start("xlogo",
                {"-title", "First", "-geometry", "160x90-0-0", "-bg", green.name(), "-fg", green.name()});
    second.start("xlogo",
                 {"-title", "Second a/b", "-geometry", "90x90+0-0", "-bg", blue.name(), "-fg", blue.name()});
    const auto choose = [](QWidget& dialog, const char* title) {
        const auto& windows = find<QListWidget>(dialog, "listWindows");
        ASSERT_TRUE(waitFor([&] { return windows.count() == 2; }));
        ASSERT_EQ(dialog.focusWidget(), &windows);
        QTest::keyClicks(dialog.focusWidget(), title);
    };
    const auto previewIs = [](QWidget& dialog, const QColor& color) {
        QWidget& preview = find(*find(dialog, "listWindows").parentWidget(), "sourcePreview");
        return waitFor([&] { return grab(preview).pixelColor(preview.rect().center()) == color; });
    };
    addSource(WindowRow, [&](QWidget& dialog) {
        choose(dialog, "First");
        EXPECT_TRUE(previewIs(dialog, green));
    });
    EXPECT_TRUE(shows({320, 180}, green));

    chooseFromMenu(0, "actionEdit");
    inDialog([&](QWidget& dialog) {
        choose(dialog, "Second");
        EXPECT_TRUE(previewIs(dialog, blue));
        click(dialog, "btnOk");
    });
    EXPECT_EQ(rowNames(), QStringList{"Second a/b"});
    EXPECT_EQ(storedRect(0), QRect(140, 0, 360, 360));
    EXPECT_TRUE(shows({320, 180}, blue));
    EXPECT_TRUE(shows({60, 180}, black));

    second.kill();
    EXPECT_TRUE(waitFor([&] { return visibleText(row(0)).contains("Window closed"); }));
}

TEST_F(Panels, OnlyTheLettersOfAnUnselectedTextTakeClicks)
{
    addPicture("back.png", green);
    addSource(TextRow, [](QWidget& dialog) { type(dialog, "spinFontSize", "60"); });
    scene().place(row(0).deviceId(), {QPoint(), canvas});
    const auto typeAt = [&](QPoint point) {
        QTest::mouseClick(m_preview, Qt::LeftButton, {}, point);
        return scene().selectedSource().value().type;
    };
    EXPECT_EQ(typeAt({500, 60}), GRAPH_SOURCE_TEXT);
    QTest::keyClick(m_preview, Qt::Key_Escape);
    EXPECT_EQ(typeAt({500, 60}), GRAPH_SOURCE_IMAGE);
    EXPECT_EQ(typeAt({60, 180}), GRAPH_SOURCE_TEXT);

    OrderedSourceInfo mirrored = *scene().selectedSource();
    mirrored.overlayInfo.mFlip = QVXSDK::Graph::FLIP_METHOD_HORIZONTAL;
    ASSERT_TRUE(scene().graph()->setVideoOverlayInfo(mirrored.nSourceId, mirrored.overlayInfo,
                                                     mirrored.strDeviceId, true));
    QTest::keyClick(m_preview, Qt::Key_Escape);
    EXPECT_EQ(typeAt({60, 180}), GRAPH_SOURCE_IMAGE);
    EXPECT_EQ(typeAt({580, 180}), GRAPH_SOURCE_TEXT);
}

TEST_F(Panels, TheSameScreenCanBeAddedTwiceAndADialogOutlivesItsScene)
{
    addSource(ScreenRow, [](QWidget&) {});
    addSource(ScreenRow, [](QWidget&) {});
    EXPECT_EQ(rowNames(), QStringList({"Screen 1", "Screen 1"}));

    const QString deviceId = row(0).deviceId();
    chooseFromMenu(0, "actionEdit");
    inDialog([](QWidget& dialog) { click(dialog, "btnOk"); });
    EXPECT_EQ(row(0).deviceId(), deviceId) << "an unchanged source must not be rebuilt";

    ASSERT_TRUE(scene().graph()->updateEptzZoom(scene().find(deviceId)->nSourceId, 200, {}));
    chooseFromMenu(0, "actionEdit");
    inDialog([](QWidget& dialog) {
        click(dialog, "cbHideCursor");
        click(dialog, "btnOk");
    });
    EXPECT_FALSE(scene().settings(deviceId).getHideCursor());
    EXPECT_EQ(scene().settings(deviceId).getZoomSize(), 200) << "the whole screen would be on air";

    click(m_window, "btnAddSource");
    scenes().removeGraph(m_sceneId, true);
    ModalAnswer add([](QWidget& dialog) {
        ModalAnswer message("btnRed");
        click(dialog, "btnOk");
        EXPECT_TRUE(message.text().contains("could not be added"));
        click(dialog, "btnCancel");
    });
    EXPECT_TRUE(add.wait());
    EXPECT_TRUE(rowNames().isEmpty());
}

TEST_F(Panels, TheMicrophoneRowShowsTheLevelAndSetsVolumeAndMute)
{
    const vc::harness::Sound sound(vc::harness::Sound::around);
    const auto tone = sound.play("microphone-feed", 440, -9); // RMS -12 dB, 80 % of the meter
    int result = 0;
    ASSERT_TRUE(scenes().startDefaultAudioGraph(&result));
    ASSERT_TRUE(waitFor([&] { return m_window.findChildren<QSlider*>("sliderVolume").size() == 1; }));
    QApplication::processEvents();
    QWidget& microphone = find(m_window, "WidgetAudioItem");
    const auto meterShows = [&](double percent) {
        const auto& meter = find<WidgetColorVolUnitItem>(microphone, "levelMeter");
        return waitFor([&] { return qAbs(meter.level() - percent) < 2; });
    };
    EXPECT_TRUE(meterShows(80));

    find<QSlider>(microphone, "sliderVolume").setValue(75); // -9 dB
    EXPECT_TRUE(meterShows(65));

    click(microphone, "cbMute");
    m_strip->clearAudioList();
    m_strip->onUpdateAudioDeviceList(true);
    EXPECT_EQ(find<QSlider>(m_window, "sliderVolume").value(), 75);
    EXPECT_TRUE(find(m_window, "cbMute").property("checked").toBool());
}

TEST_F(Panels, TheStripSelectsPagesAndLeavesThemForActions)
{
    QSignalSpy settings(m_strip, &FunctionController::settingsRequested);
    click(m_window, "btnDescription");
    EXPECT_TRUE(visibleText(*m_strip).contains("Settings"));
    click(m_window, "btnSettings");
    EXPECT_EQ(settings.count(), 1);
    EXPECT_EQ(m_strip->getCurrentSelectType(), WidgetFunctionBtn::Description);

    click(m_window, "btnSources");
    click(m_window, "btnSources");
    EXPECT_TRUE(find(m_window, "btnSources").property("checked").toBool());
    EXPECT_TRUE(find(m_window, "btnAddSource").isVisible());
}

TEST_F(Panels, APluginButtonOpensItsDialogOnceItsContentIsDownloaded)
{
    static struct : IPluginInterface {
        QString getPluginGuid() const override { return "teleprompter"; }
        QString getName() const override { return "Teleprompter"; }
        QString getPluginVersion() const override { return "1"; }
        int getPluginType() const override { return FunctionButton; }
        QWidget* getMainUiWidget() override { return dialog = new QWidget; }
        void slotDeviceChanged(const PluginGraph&, const QString&, const QString&, int) override {}
        void initSettingControllerPath(const QString&, const QString&) override {}
        QString getCurrentDeviceId() const override { return {}; }
        bool isFunctionEnabled() const override { return true; }
        void slotUpdateUi() override {}
        void slotForceUpdateDeviceValue() override {}
        void slotToolBarFuncBtnClicked() override { ++clicks; }
        bool isNeedDownload() const override { return true; }
        bool isDownloaded() const override { return clicks > 1; }
        int clicks = 0;
        QWidget* dialog = nullptr;
    } plugin;
    m_strip->addPluginButton(plugin);
    m_strip->addPluginButton(plugin);
    click(m_window, "btnDescription");
    ASSERT_TRUE(waitFor([&] { return visibleText(*m_strip).count("Teleprompter") == 1; }));

    click(m_window, "teleprompter");
    EXPECT_EQ(plugin.dialog, nullptr);
    click(m_window, "teleprompter");
    EXPECT_TRUE(plugin.dialog && plugin.dialog->isVisible() && plugin.dialog->isModal());
    EXPECT_EQ(m_strip->getCurrentSelectType(), WidgetFunctionBtn::Description);
}
