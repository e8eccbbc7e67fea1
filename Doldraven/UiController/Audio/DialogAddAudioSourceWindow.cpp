#include "Doldraven/UiController/Audio/DialogAddAudioSourceWindow.h"
#include "Doldraven/Manager/DeviceManager.h"
#include "Doldraven/UiController/Audio/SoundTexts.h"
#include "Doldraven/UiController/Sources/PanelWidgets.h"
#include "Doldraven/Util/Settings/DeviceSettingController.h"
#include "ui/Build.h"
#include "ui/Look.h"
#include "ui/MessageDialog.h"
#include "ui/Texts.h"
#include <QListWidget>
#include <QPushButton>

namespace {

enum Role { DeviceIdRole = Qt::UserRole, SourceTypeRole };

} // namespace

DialogAddAudioSourceWindow::DialogAddAudioSourceWindow(const QString& graphId, QWidget* parent)
    : FramelessDialog(parent), m_graphId(graphId), m_devices(new QListWidget),
      m_okButton(addButton("btnOk", "LAB_OK", Primary))
{
    setObjectName("DialogAddAudioSourceWindow");
    setTitleId("LAB_BTN_ADD_SOUND");
    setFixedSize(480, 420);
    connect(m_okButton, &QPushButton::clicked, this, &QDialog::accept);
    connect(addButton("btnCancel", "LAB_BTN_CANCEL"), &QPushButton::clicked, this, &QDialog::reject);

    QVBoxLayout* layout = Build::column(body(), {24, 20, 24, 16}, 8);
    m_devices->setObjectName("listAudioDevices");
    m_devices->setIconSize(PanelWidgets::iconSize);
    PanelWidgets::keepCurrentSelected(m_devices);
    m_devices->setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    Build::addField(layout, "LAB_SOURCE", m_devices, 1);
    m_hint = Build::add<QLabel>(layout, "labelHint", "rowInfo");
    m_hint->setWordWrap(true);

    connect(m_devices, &QListWidget::currentItemChanged, this, &DialogAddAudioSourceWindow::showHint);
    connect(m_devices, &QListWidget::itemDoubleClicked, this, &QDialog::accept);
    connect(DeviceManager::singleton(), &DeviceManager::signalDeviceChanged, this,
            &DialogAddAudioSourceWindow::listDevices);
    listDevices();
    m_devices->setCurrentRow(0);
    m_devices->setFocus();
}

// When the chosen device is unplugged, no other one takes its place.
void DialogAddAudioSourceWindow::listDevices()
{
    const QVariant chosen = m_devices->currentIndex().data(DeviceIdRole);
    m_devices->clear();
    for (const GRAPH_SOURCE_TYPE type : {GRAPH_SOURCE_AUDIO_DEVICE, GRAPH_SOURCE_DESKTOP_AUDIO}) {
        const QIcon icon = Look::icon(type == GRAPH_SOURCE_AUDIO_DEVICE ? "ic_microphone" : "ic_volume");
        for (const AudioRules::Choice& choice : AudioEditor::unusedDevices(m_graphId, type)) {
            auto* item = new QListWidgetItem(icon, SoundTexts::nameOf(choice), m_devices);
            item->setData(DeviceIdRole, choice.deviceId);
            item->setData(SourceTypeRole, int(type));
            if (chosen == choice.deviceId) m_devices->setCurrentItem(item);
        }
    }
    showHint();
}

void DialogAddAudioSourceWindow::showHint()
{
    const QListWidgetItem* const item = m_devices->currentItem();
    m_okButton->setEnabled(item);
    const QList<AudioEditor> heard =
        AudioEditor::sourcesOf(m_graphId) + AudioEditor::sourcesOf(GraphId::DefaultAudio);
    const auto isMonitored = [](const AudioEditor& source) { return source.settings().getAudioMonitor(); };
    const bool echoes = item && item->data(SourceTypeRole) == GRAPH_SOURCE_DESKTOP_AUDIO &&
                        std::ranges::any_of(heard, isMonitored);
    Texts::bind(m_hint, m_devices->count() == 0 ? "LAB_NO_UNUSED_SOUND"
                        : echoes                ? "LAB_MONITOR_ECHO"
                                                : "LAB_ADD_SOUND_HINT");
}

void DialogAddAudioSourceWindow::accept()
{
    const QListWidgetItem* const item = m_devices->currentItem();
    if (!item) return;
    const AudioEditor source{m_graphId, item->data(DeviceIdRole).toString()};
    if (!source.add(GRAPH_SOURCE_TYPE(item->data(SourceTypeRole).toInt())))
        return MessageDialog::inform(this, uiText("LAB_BTN_ADD_SOUND"), uiText("LAB_SOURCE_NOT_ADDED"));
    FramelessDialog::accept();
}
