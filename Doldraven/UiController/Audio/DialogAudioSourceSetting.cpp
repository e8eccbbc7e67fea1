#include "Doldraven/UiController/Audio/DialogAudioSourceSetting.h"
#include "Doldraven/Manager/Audio/Uq195.h"
#include "Doldraven/Manager/DeviceManager.h"
#include "ui/Build.h"
#include "ui/Texts.h"
#include <QCheckBox>

using namespace std::chrono_literals;

DialogAudioSourceSetting::DialogAudioSourceSetting(const AudioEditor& source, QWidget* parent)
    : AudioSourceDialog(source, GRAPH_SOURCE_AUDIO_DEVICE, parent)
{
    setObjectName("DialogAudioSourceSetting");
    m_shield = Build::addSwitch(form(), "cbAgc_2", "LAB_CLIPPING SHIELD");
    m_shield->parentWidget()->setObjectName("widgetAgc");
    m_patternRow = Build::add<QWidget>(form(), "widgetPattern");
    m_patternRow->setFixedHeight(Build::controlHeight);
    QHBoxLayout* row = Build::row(m_patternRow);
    Texts::bind(Build::add<QLabel>(row, {}, "rowName"), "LAB_PICKUP_PATTERN");
    row->addStretch();
    m_pattern = Build::add<QLabel>(row, "labelPattern", "fieldName");

    m_hidTimer.setInterval(1s);
    m_hidTimer.callOnTimeout(this, [this] {
        if (m_worker.isIdle()) readControls();
    });
    connect(m_shield, &QCheckBox::clicked, this, &DialogAudioSourceSetting::setClippingShield);
    connect(this, &AudioSourceDialog::deviceShown, this, &DialogAudioSourceSetting::showControlsOf);
    showControlsOf(source.deviceId);
}

void DialogAudioSourceSetting::showControlsOf(const QString& deviceId)
{
    auto device = DeviceManager::singleton()->findAudioDevice(deviceId);
    if (device && !Uq195::is(*device)) device.reset();
    m_shield->parentWidget()->setVisible(device.has_value());
    m_patternRow->setVisible(device.has_value());
    if (device && m_uq195 && device->strId == m_uq195->strId) return;

    m_uq195 = device;
    ++m_generation;
    m_shield->setChecked(false);
    m_shield->setEnabled(false);
    m_pattern->clear();
    if (!m_uq195) return m_hidTimer.stop();
    m_hidTimer.start();
    readControls();
}

// The pattern is switched on the microphone, so it is polled. The shield is read until its state is known,
// and cannot be changed before.
void DialogAudioSourceSetting::readControls()
{
    const auto read = [device = *m_uq195, withShield = !m_shield->isEnabled()] {
        const std::optional<int> pattern = Uq195::read(device, Uq195::PickupPattern);
        return std::pair(pattern, withShield ? Uq195::read(device, Uq195::ClippingShield) : std::nullopt);
    };
    m_worker.post(read, [this, generation = m_generation](const auto& values) {
        if (generation != m_generation) return;
        const auto& [pattern, shield] = values;
        if (pattern == Uq195::Cardioid) m_pattern->setText(uiText("LAB_PATTERN_CARDIOID"));
        if (pattern == Uq195::Omnidirectional) m_pattern->setText(uiText("LAB_PATTERN_OMNIDIRECTIONAL"));
        if (!shield) return;
        m_shield->setChecked(*shield != 0);
        m_shield->setEnabled(true);
    });
}

void DialogAudioSourceSetting::setClippingShield(bool on)
{
    m_worker.post([device = *m_uq195, on] { return Uq195::setClippingShield(device, on); },
                  [this, on, generation = m_generation](bool written) {
                      if (generation != m_generation) return;
                      m_shield->setChecked(written ? on : !on);
                      showError(written ? QString() : uiText("LAB_MICROPHONE_NOT_ANSWERING"));
                  });
}

DialogAudioSpeakerSourceSetting::DialogAudioSpeakerSourceSetting(const AudioEditor& source, QWidget* parent)
    : AudioSourceDialog(source, GRAPH_SOURCE_DESKTOP_AUDIO, parent)
{
    setObjectName("DialogAudioSpeakerSourceSetting");
}
