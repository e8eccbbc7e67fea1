#include "Doldraven/UiController/Audio/WidgetAudioItem.h"
#include "Doldraven/Manager/Graph/SourceEvents.h"
#include "Doldraven/UiController/Audio/DialogAudioSourceSetting.h"
#include "Doldraven/UiController/Audio/SoundTexts.h"
#include "Doldraven/UiController/AudioEffects/AudioPluginCoordinator.h"
#include "Doldraven/UiController/AudioEffects/DialogAudioEffectEdit.h"
#include "Doldraven/UiController/Sources/PanelWidgets.h"
#include "Doldraven/Util/Settings/DeviceSettingController.h"
#include "ui/Build.h"
#include "ui/Look.h"
#include "ui/MessageDialog.h"
#include "ui/Texts.h"
#include "ui/widgets/DbWidget.h"
#include "ui/widgets/ElidedLabel.h"
#include "ui/widgets/WidgetColorVolUnitItem.h"
#include <QCheckBox>
#include <QGridLayout>
#include <QMenu>
#include <QMouseEvent>
#include <QPushButton>
#include <QSlider>

using namespace std::chrono_literals;
using Build::controlHeight;
using PanelWidgets::openAndDelete;

namespace {

constexpr int rowHeight = 64;
// The meter is linear in dB from here to 0, which puts yellow at -21 dB and red at -9 dB.
constexpr double meterFloorDb = -60;

// The wheel scrolls the list. It must not change a volume that happens to pass under the pointer.
class VolumeSlider : public QSlider {
public:
    VolumeSlider() : QSlider(Qt::Horizontal) {}
    void wheelEvent(QWheelEvent* event) override { event->ignore(); }
};

} // namespace

WidgetAudioItem::WidgetAudioItem(const AudioEditor& source, QWidget* parent)
    : QWidget(parent), m_source(source), m_mute(new QCheckBox),
      m_name(new ElidedLabel("labelName", "rowName")), m_volume(new VolumeSlider),
      m_meter(new WidgetColorVolUnitItem), m_decibels(new DbWidget(this))
{
    Build::style(this, "WidgetAudioItem", "row");
    setFixedHeight(rowHeight);

    m_mute->setObjectName("cbMute");
    m_mute->setFocusPolicy(Qt::TabFocus);
    m_mute->setFixedSize(controlHeight, controlHeight);
    m_volume->setObjectName("sliderVolume");
    m_volume->setFocusPolicy(Qt::TabFocus);
    m_volume->setRange(0, 100);
    m_volume->setFixedHeight(16);
    m_meter->setObjectName("levelMeter");
    m_meter->setFixedHeight(4);
    QPushButton* menu = Build::iconButton("btnSoundMenu", "rowMenu", "LAB_SOURCE_MENU");

    auto* lines = new QVBoxLayout;
    lines->setContentsMargins(0, 5, 0, 8);
    lines->setSpacing(4);
    for (QWidget* line : std::initializer_list<QWidget*>{m_name, m_volume, m_meter}) lines->addWidget(line);
    QHBoxLayout* layout = Build::row(this, {6, 2, 2, 2}, 6);
    layout->addWidget(m_mute, 0, Qt::AlignTop);
    layout->addLayout(lines, 1);
    layout->addWidget(menu, 0, Qt::AlignTop);

    connect(menu, &QPushButton::clicked, this,
            [this, menu] { showMenu(menu->mapToGlobal(QPoint(0, menu->height()))); });
    // A meter that froze at its last level would claim that a dead device still delivers.
    m_meterTimeout.setSingleShot(true);
    m_meterTimeout.setInterval(500ms);
    m_meterTimeout.callOnTimeout(this, [this] { m_meter->setLevel(0); });
    connectVolume();
}

void WidgetAudioItem::connectVolume()
{
    // The icon shows mute only when the source really is muted.
    connect(m_mute, &QCheckBox::clicked, this, [this](bool mute) {
        if (!m_source.setMute(mute)) m_mute->setChecked(!mute);
    });
    connect(m_volume, &QSlider::valueChanged, this, &WidgetAudioItem::setVolume);
    connect(m_volume, &QSlider::sliderPressed, this, &WidgetAudioItem::showDecibels);
    connect(m_volume, &QSlider::sliderReleased, m_decibels, &QWidget::hide);
    const SourceEvents* const events = SourceEvents::singleton();
    connect(events, &SourceEvents::audioLevels, this, &WidgetAudioItem::showLevels);
    connect(events, &SourceEvents::audioSettingsChanged, this,
            [this](const QString& graphId, const QString& deviceId) {
                if (AudioEditor{graphId, deviceId} == m_source) refresh();
            });
}

// An unplugged source can still be muted, so that it does not return on air unasked.
void WidgetAudioItem::refresh()
{
    const auto record = m_source.record();
    if (!record) return;
    const bool placeholder = m_source.deviceId == NoDefaultMicId;
    const bool mute = m_source.settings().getAudioMute(), isDouble = m_source.isDouble();
    m_name->setFullText(SoundTexts::rowTextOf(m_source));
    m_name->setEnabled(!record->bBuildFail && !isDouble);
    Look::setClass(m_mute, m_source.isSpeaker() ? "volumeIcon" : "micVolumeIcon");
    Texts::bindToolTip(m_mute, mute ? "LAB_UNMUTE_SOURCE" : "LAB_MUTE_SOURCE");
    m_mute->setEnabled(!placeholder && m_source.canBeMuted());
    m_mute->setChecked(mute);
    if (mute) m_meter->setLevel(0);

    const QSignalBlocker blocker(m_volume);
    m_volume->setEnabled(!record->bBuildFail && !isDouble);
    m_volume->setValue(m_source.settings().getAudioLevel());
}

void WidgetAudioItem::mousePressEvent(QMouseEvent*)
{
    m_source.select();
}

void WidgetAudioItem::mouseDoubleClickEvent(QMouseEvent* event)
{
    if (event->button() == Qt::LeftButton) edit();
}

void WidgetAudioItem::contextMenuEvent(QContextMenuEvent* event)
{
    showMenu(event->globalPos());
}

void WidgetAudioItem::setVolume(int percent)
{
    m_source.setLevel(percent);
    if (m_volume->isSliderDown()) showDecibels();
}

void WidgetAudioItem::showDecibels()
{
    m_decibels->setText(SoundTexts::decibels(m_volume->value()));
    m_decibels->move(m_volume->mapToGlobal(
        QPoint(m_volume->width() + 8, (m_volume->height() - m_decibels->height()) / 2)));
    m_decibels->show();
}

void WidgetAudioItem::showLevels(const QString& graphId, const QString& deviceId, const QList<double>& levels)
{
    if (AudioEditor{graphId, deviceId} != m_source || m_mute->isChecked()) return;
    double loudest = meterFloorDb;
    for (const double level : levels) loudest = std::max(loudest, level);
    m_meter->setLevel(std::min(100.0, 100 * (1 - loudest / meterFloorDb)));
    m_meterTimeout.start();
}

// The default microphone is in every scene; it can be changed or muted, but not deleted.
void WidgetAudioItem::showMenu(const QPoint& globalPos)
{
    m_source.select();
    QMenu* menu = PanelWidgets::createRowMenu(this);
    const auto add = [&](const char* name, const char* textId, bool enabled, auto action) {
        QAction* entry = menu->addAction(uiText(textId), this, action);
        entry->setObjectName(name);
        entry->setEnabled(enabled);
    };
    const bool isDevice = m_source.deviceId != NoDefaultMicId;
    add("actionEdit", "LAB_EDIT_SOURCE", isDevice, &WidgetAudioItem::edit);
    if (!m_source.isSpeaker())
        add("actionEffects", "LAB_AUDIO_EFFECT_SETTINGS",
            AudioPluginCoordinator::isAudioEffectSupported(m_source),
            [this] { openAndDelete(new DialogAudioEffectEdit(m_source, window())); });
    add("actionRename", "LAB_RENAME", isDevice, &WidgetAudioItem::askForName);
    if (!m_source.isDefault()) {
        const QList<AudioEditor> sources = AudioEditor::sourcesOf(m_source.graphId);
        add("actionUp", "LAB_MOVE_SOUND_UP", !sources.startsWith(m_source), [this] { m_source.move(-1); });
        add("actionDown", "LAB_MOVE_SOUND_DOWN", !sources.endsWith(m_source), [this] { m_source.move(1); });
    }
    if (!m_source.isDefault() || m_source.isSpeaker())
        add("actionDelete", "LAB_DELETE_SOURCE", true, &WidgetAudioItem::askToRemove);
    menu->popup(globalPos);
}

// The dialogs belong to the window: choosing another device replaces this row.
void WidgetAudioItem::edit()
{
    if (!m_source.record() || m_source.deviceId == NoDefaultMicId) return;
    if (m_source.isSpeaker())
        openAndDelete(new DialogAudioSpeakerSourceSetting(m_source, window()));
    else
        openAndDelete(new DialogAudioSourceSetting(m_source, window()));
}

void WidgetAudioItem::askForName()
{
    MessageDialog* box = MessageDialog::create(window(), uiText("LAB_RENAME"));
    box->setMode(MessageDialog::TextInput);
    box->setButtonInfo(true, uiText("LAB_OK"), true, uiText("LAB_BTN_CANCEL"));
    box->setInitInputString(SoundTexts::nameOf(m_source));
    connect(box, &QDialog::accepted, box,
            [box, source = m_source] { source.rename(box->getTextBoxString()); });
    box->open();
}

void WidgetAudioItem::askToRemove()
{
    const auto* question =
        MessageDialog::ask(window(), uiText("LAB_DELETE_SOURCE"), uiText("LAB_DELETE_SOURCE_CONTENT"),
                           SoundTexts::nameOf(m_source), uiText("LAB_DELETE"));
    connect(question, &QDialog::accepted, question, [source = m_source] { source.remove(); });
}
