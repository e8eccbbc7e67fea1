#include "Doldraven/UiController/Sources/Forms/CameraForm.h"
#include "Doldraven/Manager/CSceneManager.h"
#include "Doldraven/Manager/DeviceManager.h"
#include "Doldraven/Manager/Virtual/VirtualDevices.h"
#include "ui/AutoLogger.h"
#include "ui/Build.h"
#include "ui/Texts.h"
#include <QCheckBox>
#include <QListWidget>

namespace {

constexpr int idRole = Qt::UserRole;

QList<VideoDeviceInfo> attachedCameras()
{
    QList<VideoDeviceInfo> cameras = DeviceManager::singleton()->getAllVideoDeviceList();
    cameras.removeIf(
        [](const VideoDeviceInfo& camera) { return VirtualDevices::isOwnCamera(camera.strName); });
    return cameras;
}

bool isInScene(const VideoDeviceInfo& camera)
{
    return SceneEditor::current().find(camera.strId).has_value();
}

bool hasUnusedAudio(const QString& deviceId)
{
    QString containerId, audioId;
    return CSceneManager::singleton()->findPairAudioDevice(deviceId, containerId, audioId);
}

} // namespace

CameraForm::CameraForm() : m_list(new QListWidget)
{
    m_list->setObjectName("listCameras");
    m_list->setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    m_list->setTextElideMode(Qt::ElideMiddle);
    Build::addField(fields(), "LAB_CAMERA_OR_CARD", m_list, 1);
    m_addAudio = Build::add<QCheckBox>(fields(), "cbAddAudio");
    Texts::bind(m_addAudio, "LAB_ADD_CAMERA_AUDIO");
    m_hint = Build::add<QLabel>(fields(), "labelCameraHint", "rowInfo");
    m_hint->setWordWrap(true);
    setFocusProxy(m_list);

    connect(m_list, &QListWidget::itemSelectionChanged, this, &CameraForm::updateAudioBox);
    connect(m_list, &QListWidget::itemSelectionChanged, this, &SourceForm::completeChanged);
    connect(m_list, &QListWidget::itemDoubleClicked, this, &SourceForm::confirmed);
    connect(DeviceManager::singleton(), &DeviceManager::deviceChange_AfterDeviceControllerInit, this,
            &CameraForm::updateList, Qt::QueuedConnection);
    updateList();
    for (int row = 0; row < m_list->count() && !isComplete(); ++row)
        if (m_list->item(row)->flags().testFlag(Qt::ItemIsEnabled)) m_list->setCurrentRow(row);
}

bool CameraForm::hasCameraToAdd()
{
    return !std::ranges::all_of(attachedCameras(), isInScene);
}

bool CameraForm::isComplete() const
{
    return !chosenId().isEmpty();
}

QString CameraForm::addTo(const SceneEditor& scene)
{
    const QString id = chosenId();
    if (!scene.graph()->addDeviceToGraph(id)) return {};
    if (m_addAudio->isChecked() && !CSceneManager::singleton()->addPairedAudio(scene.graph()->graphId(), id))
        UI_LOG(Error) << "Cannot add the audio of" << id;
    return id;
}

QString CameraForm::chosenId() const
{
    const QListWidgetItem* item = m_list->selectedItems().value(0);
    return item ? item->data(idRole).toString() : QString();
}

// The selection never passes to another camera: that one would go on air without having been chosen.
void CameraForm::updateList()
{
    const QString chosen = chosenId();
    QSignalBlocker blocker(m_list);
    m_list->clear();
    for (const VideoDeviceInfo& camera : attachedCameras()) {
        const bool used = isInScene(camera);
        auto* item = new QListWidgetItem(
            used ? uiText("LAB_CAMERA_IN_SCENE").arg(camera.strName) : camera.strName, m_list);
        item->setData(idRole, camera.strId);
        if (used)
            item->setFlags(Qt::NoItemFlags);
        else if (camera.strId == chosen)
            m_list->setCurrentItem(item);
    }
    blocker.unblock();
    Texts::bind(m_hint, m_list->count() == 0 ? "LAB_NO_DEVICE_FOUND" : "LAB_CAMERA_LIST_HINT");
    if (chosen.isEmpty() || chosenId() != chosen) updateAudioBox();
    emit completeChanged();
}

void CameraForm::updateAudioBox()
{
    const DeviceInfoPtr info = DeviceManager::singleton()->getDeviceInfoController(chosenId(), true);
    const bool available = isComplete() && hasUnusedAudio(chosenId());
    m_addAudio->setEnabled(available);
    m_addAudio->setChecked(available && info && info->bDefaultAddAudio);
}
