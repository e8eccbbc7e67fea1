// The windows of the application in every language: no text may be cut off.
#include "Doldraven/UiController/Account/DialogLoginWindow.h"
#include "Doldraven/UiController/Audio/WidgetAudioItem.h"
#include "Doldraven/UiController/Profile/DialogNewTovikWindow.h"
#include "Doldraven/UiController/Settings/DialogAboutSetting.h"
#include "Doldraven/mainwindow/tests/CameraWindow.h"
#include "ui/Texts.h"
#include <QAbstractButton>
#include <QComboBox>
#include <QLabel>
#include <QListWidget>
#include <QScrollArea>
#include <QStackedWidget>

using namespace journey;
using namespace uitest;

namespace {

bool isCutOff(const QWidget& widget)
{
    const QString text = widget.property("text").toString();
    if (const auto* label = qobject_cast<const QLabel*>(&widget); label && !label->inherits("ElidedLabel"))
        return !text.isEmpty() && (label->wordWrap() ? label->heightForWidth(label->width()) > label->height()
                                                     : label->sizeHint().width() > label->width());
    if (widget.inherits("QAbstractButton") && !widget.inherits("PictureTile"))
        return !text.isEmpty() && widget.sizeHint().width() > widget.width();
    return false;
}

QStringList faultsOf(const QWidget& window)
{
    QStringList faults;
    for (const auto* area : window.findChildren<QScrollArea*>())
        if (area->isVisibleTo(&window) && area->horizontalScrollBarPolicy() == Qt::ScrollBarAlwaysOff &&
            area->widget()->width() > area->viewport()->width())
            faults << "a page that is too wide";
    for (const QWidget* widget : window.findChildren<QWidget*>())
        if (widget->isVisibleTo(&window) && isCutOff(*widget))
            faults << QStringLiteral("\"%1\" in %2x%3")
                          .arg(widget->property("text").toString())
                          .arg(widget->width())
                          .arg(widget->height());
    return faults;
}

class Languages : public CameraWindow {
protected:
    void inspect(QWidget& window, const QString& name) const
    {
        QTest::qWait(50); // for the layout
        // Rows may still arrive, such as the firmware of a device.
        const bool whole = waitFor([&] { return faultsOf(window).isEmpty(); }, 5s);
        const QString path = screenshot(window, "language-" + Texts::language() + '-' + name);
        EXPECT_TRUE(whole) << qPrintable(path) << " shows " << qPrintable(faultsOf(window).join(", "));
    }

    void inspectEffects(QWidget& dialog) const
    {
        inspect(dialog, dialog.objectName());
        int page = 0;
        for (auto* row : dialog.findChildren<WidgetEffectFunctionItem*>()) {
            if (!row->isVisible()) continue;
            click(*row);
            inspect(dialog, dialog.objectName() + '-' + QString::number(++page));
        }
        dialog.close();
    }
};

TEST_F(Languages, ShowEveryTextWhole)
{
    // A camera with all control pages, and the devices that have a page in the settings.
    const QString framer = plug("8", "product=D47A,name=Framer");
    plug("9", "product=1806,name=Recorder");
    plug("10", "product=4D24,name=Card");
    opened(framer);
    scenes().setCurrentVideoDeviceId(framer);
    DialogAboutSetting& settings = *app.window().ensureAboutSettingWindow();
    const auto& languages = find<QComboBox>(settings, "cbbLanguage");
    for (int language = 0; language < languages.count(); ++language) {
        const QStringList widest{"de_DE", "ru_RU", "ja_JP", "th_TH"};
        if (!longForm && !widest.contains(languages.itemData(language).toString())) continue;
        settings.open();
        settings.showPage(DialogAboutSetting::General);
        find<QComboBox>(settings, "cbbLanguage").setCurrentIndex(language);
        for (const auto tab :
             {DialogAboutSetting::General, DialogAboutSetting::Record, DialogAboutSetting::Streaming,
              DialogAboutSetting::VirtualCamera, DialogAboutSetting::Shortcuts,
              DialogAboutSetting::RemoteControl, DialogAboutSetting::Support, DialogAboutSetting::HotButton,
              DialogAboutSetting::TK456}) {
            settings.showPage(tab);
            inspect(settings, "settings-" + QString::number(tab));
        }
        settings.showPage(DialogAboutSetting::Streaming);
        ModalAnswer stream([this](QWidget& editor) {
            inspect(editor, "stream");
            editor.close();
        });
        click(settings, "btnAdd");
        EXPECT_TRUE(stream.wait());
        settings.accept();
        inspect(app.window(), "main");

        click(app.window(), "btnAddSource");
        QWidget& source = waitForDialog("DialogAddVideoSourceWindow");
        for (int kind = 0; kind < find<QListWidget>(source, "listSourceKinds").count(); ++kind) {
            clickRow(source, "listSourceKinds", kind);
            inspect(source, "source-" + QString::number(kind));
        }
        source.close();
        click(app.window(), "btnAddSound");
        QWidget& sound = waitForDialog("DialogAddAudioSourceWindow");
        inspect(sound, "sound");
        sound.close();

        DialogNewTovikWindow profile;
        profile.open();
        for (int kind = 0; kind < 4; ++kind) {
            clickRow(profile, "situationListWidget", kind);
            inspect(profile, "profile-" + QString::number(kind));
        }
        profile.close();

        auto& login = *DialogLoginWindow::singleton(&app.window());
        login.open();
        for (int page = 0; page < 4; ++page) {
            find<QStackedWidget>(login, "stacked_Login").setCurrentIndex(page);
            inspect(login, "login-" + QString::number(page));
        }
        login.close();

        inspectEffects(open(videoEffects));
        inspectEffects(open(backgroundRemoval));
        for (auto* row : app.window().findChildren<WidgetAudioItem*>()) {
            if (!row->isVisible()) continue;
            click(*row, "btnSoundMenu");
            QMenu* const menu = row->findChildren<QMenu*>().last();
            menu->close();
            if (QAction* effects = menu->findChild<QAction*>("actionEffects")) {
                effects->trigger();
                inspectEffects(waitForDialog("DialogAudioEffectEdit"));
            }
            break;
        }
    }
}

} // namespace
