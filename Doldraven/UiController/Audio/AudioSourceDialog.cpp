#include "Doldraven/UiController/Audio/AudioSourceDialog.h"
#include "Doldraven/Manager/Audio/AudioSources.h"
#include "Doldraven/Manager/CSceneManager.h"
#include "Doldraven/Manager/Graph/SourceEvents.h"
#include "Doldraven/UiController/Audio/SoundTexts.h"
#include "ui/Build.h"
#include "ui/MessageDialog.h"
#include "ui/Texts.h"
#include "ui/widgets/BYCombobox.h"
#include <QCheckBox>
#include <QPushButton>
#include <QSlider>

using Build::controlHeight;

AudioSourceDialog::AudioSourceDialog(const AudioEditor& source, GRAPH_SOURCE_TYPE type, QWidget* parent)
    : FramelessDialog(parent), m_source(source), m_type(type)
{
    setTitleId("LAB_EDIT_SOURCE");
    setFixedSize(426, 450);
    createForm();
    connect(addButton("btnFinish_2", "LAB_CLOSE"), &QPushButton::clicked, this, &QDialog::accept);

    connect(m_devices, &QComboBox::activated, this,
            [this](int index) { chooseDevice(m_devices->itemData(index).toString()); });
    connect(m_mute, &QCheckBox::clicked, this, [this](bool mute) {
        if (!m_source.setMute(mute)) showSettings();
    });
    connect(m_volume, &QSlider::valueChanged, this, [this](int percent) { m_source.setLevel(percent); });
    connect(m_monitor, &QCheckBox::clicked, this, [this](bool monitor) {
        if (!m_source.setMonitor(monitor)) showSettings();
    });

    // Queued: during a replacement the old source goes before the dialog learns of the new one.
    const CSceneManager* const scenes = CSceneManager::singleton();
    connect(SourceEvents::singleton(), &SourceEvents::audioSettingsChanged, this,
            &AudioSourceDialog::showSettings);
    connect(scenes, &CSceneManager::updateAudioDeviceList, this, &AudioSourceDialog::showDevices,
            Qt::QueuedConnection);
    connect(DeviceManager::singleton(), &DeviceManager::signalDeviceChanged, this,
            &AudioSourceDialog::showDevices);
    if (const CGraphManager* const graph = m_source.graph())
        connect(graph, &QObject::destroyed, this, &QDialog::reject);
    showDevices();
}

void AudioSourceDialog::createForm()
{
    QVBoxLayout* layout = Build::column(body(), {24, 20, 24, 0}, 12);
    m_devices = new BYCombobox;
    m_devices->setObjectName("cbbAudioDeviceList");
    Build::addField(layout, "LAB_SOURCE", m_devices);

    auto* volume = new QWidget;
    volume->setSizePolicy(QSizePolicy::Preferred, QSizePolicy::Fixed);
    QHBoxLayout* row = Build::row(volume, {}, 8);
    m_mute = Build::add<QCheckBox>(row, "btnMuteIcon",
                                   m_type == GRAPH_SOURCE_DESKTOP_AUDIO ? "volumeIcon" : "micVolumeIcon");
    m_mute->setFixedSize(controlHeight, controlHeight);
    m_mute->setFocusPolicy(Qt::TabFocus);
    m_volume = Build::add<QSlider>(row, "micVolumeSlider");
    m_volume->setOrientation(Qt::Horizontal);
    m_volume->setRange(0, 100);
    m_decibels = Build::add<QLabel>(row, "micValue", "rowName");
    m_decibels->setFixedWidth(50);
    m_decibels->setAlignment(Qt::AlignRight | Qt::AlignVCenter);
    Build::addField(layout, "LAB_VOLUME", volume);

    m_form = new QVBoxLayout;
    m_form->setSpacing(4);
    layout->addLayout(m_form);
    m_monitor = Build::addSwitch(m_form, "cbMonitor_2", "LAB_MONITOR_OUTPUT");
    m_echoHint = Build::add<QLabel>(m_form, "labelEcho", "rowInfo");
    m_echoHint->setWordWrap(true);
    m_echoHint->setMinimumHeight(36); // two lines
    Texts::bind(m_echoHint, "LAB_MONITOR_ECHO");
    m_error = Build::add<QLabel>(layout, "labelError", "errorLabel");
    m_error->setWordWrap(true);
    m_error->setTextFormat(Qt::PlainText);
    layout->addStretch();
}

void AudioSourceDialog::showError(const QString& text)
{
    m_error->setText(text);
}

void AudioSourceDialog::showDevices()
{
    const auto record = m_source.record();
    if (!record) return reject();
    if (!m_devices->isEnabled()) return; // a replacement is under way
    m_devices->clear();
    for (const auto& choice : AudioEditor::unusedDevices(m_source.graphId, m_type, m_source.deviceId))
        m_devices->addItem(SoundTexts::nameOf(choice), choice.deviceId);
    if (m_devices->findData(m_source.deviceId) < 0)
        m_devices->insertItem(0,
                              record->bBuildFail ? uiText("LAB_SOUND_DISCONNECTED").arg(record->strDeviceName)
                                                 : record->strDeviceName,
                              m_source.deviceId);
    m_devices->setCurrentIndex(m_devices->findData(m_source.deviceId));
    showSettings();
    emit deviceShown(m_source.deviceId);
}

void AudioSourceDialog::showSettings()
{
    const DeviceSettingController& settings = m_source.settings();
    const bool mute = settings.getAudioMute();
    m_mute->setChecked(mute);
    Texts::bindToolTip(m_mute, mute ? "LAB_UNMUTE_SOURCE" : "LAB_MUTE_SOURCE");
    const QSignalBlocker blocker(m_volume);
    m_volume->setValue(settings.getAudioLevel());
    m_volume->setEnabled(!mute);
    m_decibels->setText(SoundTexts::decibels(settings.getAudioLevel()));
    m_decibels->setEnabled(!mute);

    m_monitor->setEnabled(m_source.canBeMonitored());
    m_monitor->setChecked(settings.getAudioMonitor() && m_source.canBeMonitored());
    m_echoHint->setVisible(m_monitor->isChecked() && AudioSources::monitoringEchoes(m_source.graphId));
}

void AudioSourceDialog::chooseDevice(const QString& deviceId)
{
    if (deviceId == m_source.deviceId) return;
    const QList<AudioEditor> duplicates = m_source.duplicatesWith(deviceId);
    if (duplicates.isEmpty()) return replaceDevice(deviceId, {});

    const auto* question =
        MessageDialog::ask(this, uiText("LAB_HINT"), uiText("LAB_REMOVE_DOUBLE_AUDIO_DEVICE"));
    connect(question, &QDialog::accepted, this, [=, this] { replaceDevice(deviceId, duplicates); });
    connect(question, &QDialog::rejected, this, &AudioSourceDialog::showDevices);
}

void AudioSourceDialog::replaceDevice(const QString& deviceId, const QList<AudioEditor>& duplicates)
{
    const auto finish = [this, deviceId,
                         name = m_devices->itemText(m_devices->findData(deviceId))](bool success) {
        if (success) m_source.deviceId = deviceId;
        showError(success ? QString() : uiText("LAB_SOUND_NOT_OPENED").arg(name));
        m_devices->setEnabled(true);
        m_devices->setFocus();
        showDevices();
    };
    CGraphManager* const graph = m_source.graph();
    if (!graph) return finish(false);
    setFocus(); // or it would pass to the mute button
    m_devices->setEnabled(false);

    // The duplicates go even when the dialog has been closed in the meantime.
    const auto onReplaced = [=, dialog = QPointer(this)](bool success) {
        if (success) std::ranges::for_each(duplicates, &AudioEditor::remove);
        if (dialog) finish(success);
    };
    if (!graph->replaceAudioDevice(m_source.deviceId, deviceId, onReplaced)) finish(false);
}
