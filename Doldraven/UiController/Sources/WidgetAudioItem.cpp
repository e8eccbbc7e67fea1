#include "Doldraven/UiController/Sources/WidgetAudioItem.h"
#include "Doldraven/Manager/CSceneManager.h"
#include "Doldraven/Manager/DeviceManager.h"
#include "Doldraven/UiController/Sources/PanelWidgets.h"
#include "Doldraven/Util/Settings/DeviceSettingController.h"
#include "ui/Look.h"
#include "ui/Texts.h"
#include "ui/widgets/DbWidget.h"
#include "ui/widgets/ElidedLabel.h"
#include "ui/widgets/WidgetColorVolUnitItem.h"
#include <QCheckBox>
#include <QPushButton>
#include <QSlider>

using namespace std::chrono_literals;

namespace {

constexpr QSize rowSize(272, 64);
// The meter is linear in dB from here to 0, which puts yellow at -21 dB and red at -9 dB.
constexpr double meterFloorDb = -60;

QString nameOf(const GraphAudioSourceInfo& source)
{
    if (source.strDeviceId == NoDefaultMicId) return uiText("LAB_NO_MICROPHONE_FOUND");
    if (source.bIsAutoSpeaker) return uiText("LAB_DEFAULT_SPEAKER_ROW");
    return source.strDeviceName;
}

} // namespace

WidgetAudioItem::WidgetAudioItem(const QString& graphId, const QString& deviceId, QWidget* parent)
    : QWidget(parent), m_graphId(graphId), m_deviceId(deviceId), m_mute(new QCheckBox(this)),
      m_name(new ElidedLabel("labelName", "rowName", this)), m_volume(new QSlider(Qt::Horizontal, this)),
      m_meter(new WidgetColorVolUnitItem(this)), m_decibels(new DbWidget(this))
{
    setObjectName("WidgetAudioItem");
    setAttribute(Qt::WA_StyledBackground);
    Look::setClass(this, "row");
    setFixedSize(rowSize);

    m_mute->setObjectName("cbMute");
    m_mute->setFocusPolicy(Qt::TabFocus);
    m_mute->setGeometry(6, 2, 32, 32);
    m_name->setGeometry(44, 7, 194, 20);
    m_volume->setObjectName("sliderVolume");
    m_volume->setFocusPolicy(Qt::TabFocus);
    m_volume->setRange(0, 100);
    m_volume->setGeometry(44, 30, 188, 16);
    m_meter->setObjectName("levelMeter");
    m_meter->setGeometry(44, 50, 188, 4);
    QPushButton* menu = PanelWidgets::iconButton("btnSoundMenu", "rowMenu", "LAB_SOURCE_MENU");
    menu->setParent(this);
    menu->move(238, 2);
    menu->setEnabled(false);

    connect(m_mute, &QCheckBox::clicked, this, &WidgetAudioItem::setMute);
    connect(m_volume, &QSlider::valueChanged, this, &WidgetAudioItem::setVolume);
    connect(m_volume, &QSlider::sliderPressed, this, &WidgetAudioItem::showDecibels);
    connect(m_volume, &QSlider::sliderReleased, m_decibels, &QWidget::hide);
    connect(CSceneManager::singleton(), &CSceneManager::audioLevels, this, &WidgetAudioItem::showLevels);

    // A meter that froze at its last level would claim that a dead device still delivers.
    m_meterTimeout.setSingleShot(true);
    m_meterTimeout.setInterval(500ms);
    connect(&m_meterTimeout, &QTimer::timeout, this, [this] { m_meter->setLevel(0); });
}

void WidgetAudioItem::showSource(const GraphAudioSourceInfo& source)
{
    const bool missing = source.bBuildFail && source.strDeviceId != NoDefaultMicId;
    m_name->setFullText(missing ? uiText("LAB_SOUND_UNAVAILABLE").arg(nameOf(source)) : nameOf(source));
    Look::setClass(m_mute, source.nSourceType == GRAPH_SOURCE_DESKTOP_AUDIO ? "volumeIcon" : "micVolumeIcon");
    setEnabled(!source.bBuildFail);

    const auto* settings = DeviceManager::singleton()->getDeviceSetting("Audio", m_deviceId, {}, m_graphId);
    const QSignalBlocker blocker(m_volume);
    m_volume->setValue(settings->getAudioLevel());
    showMute(settings->getAudioMute());
}

CGraphManager* WidgetAudioItem::graph() const
{
    const CSceneManager* scenes = CSceneManager::singleton();
    return m_graphId == GraphId::DefaultAudio ? scenes->getDefaultMicGraph() : scenes->getGraph(m_graphId);
}

void WidgetAudioItem::setVolume(int percent)
{
    if (graph()) graph()->setAudioLevel(m_deviceId, percent);
    if (m_volume->isSliderDown()) showDecibels();
}

// The icon shows mute only when the source really is muted.
void WidgetAudioItem::setMute(bool mute)
{
    const bool applied = graph() && graph()->setAudioMute(m_deviceId, mute);
    showMute(applied ? mute : !mute);
}

void WidgetAudioItem::showMute(bool mute)
{
    m_mute->setChecked(mute);
    Texts::bindToolTip(m_mute, mute ? "LAB_UNMUTE_SOURCE" : "LAB_MUTE_SOURCE");
    if (mute) m_meter->setLevel(0);
}

void WidgetAudioItem::showDecibels()
{
    const float decibels = CSceneManager::volumePercentToDb(m_volume->value());
    m_decibels->setText(uiText("LAB_VOLUME_IN_DB").arg(qRound(decibels)));
    m_decibels->move(m_volume->mapToGlobal(
        QPoint(m_volume->width() + 8, (m_volume->height() - m_decibels->height()) / 2)));
    m_decibels->show();
}

void WidgetAudioItem::showLevels(const QString& graphId, const QString& deviceId, const QList<double>& levels)
{
    if (graphId != m_graphId || deviceId != m_deviceId || m_mute->isChecked()) return;
    double loudest = meterFloorDb;
    for (const double level : levels) loudest = std::max(loudest, level);
    m_meter->setLevel(std::min(100.0, 100 * (1 - loudest / meterFloorDb)));
    m_meterTimeout.start();
}
