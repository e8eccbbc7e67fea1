// The windows of the application in every language: no text may be cut off.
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
    if (const auto* area = qobject_cast<const QScrollArea*>(&widget); area && area->widget())
        return area->horizontalScrollBarPolicy() == Qt::ScrollBarAlwaysOff &&
               area->widget()->width() > area->viewport()->width();
    return false;
}

class Languages : public CameraWindow {
protected:
    void inspect(QWidget& window, const QString& name) const
    {
        QTest::qWait(50); // for the layout
        const QString path = screenshot(window, "language-" + Texts::language() + '-' + name);
        for (const QWidget* widget : window.findChildren<QWidget*>())
            if (widget->isVisibleTo(&window) && isCutOff(*widget))
                ADD_FAILURE() << '"' << widget->property("text").toString().toStdString() << "\" in "
                              << path.toStdString() << ' ' << widget->width() << 'x' << widget->height()
                              << " wants " << widget->sizeHint().width();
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
    add(cameraId);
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
              DialogAboutSetting::RemoteControl, DialogAboutSetting::Support}) {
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
