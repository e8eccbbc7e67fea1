#include "Doldraven/UiController/Notices/DialogCapDeviceInfo.h"
#include "Doldraven/Manager/CSceneManager.h"
#include "Doldraven/Manager/DeviceManager.h"
#include "Doldraven/UiController/Notices/WidgetCapDeviceInfo.h"
#include "ui/Build.h"
#include <QPushButton>
#include <QScrollArea>

namespace {

QList<GraphVideoSourceInfo> captureCards()
{
    const CSceneManager* scenes = CSceneManager::singleton();
    const CGraphManager* scene = scenes->getGraph(scenes->getCurrentGraph());
    QList<GraphVideoSourceInfo> sources =
        scene ? scene->videoSources().values() : QList<GraphVideoSourceInfo>();
    sources.removeIf([](const GraphVideoSourceInfo& source) {
        const DeviceInfoPtr info =
            DeviceManager::singleton()->getDeviceInfoController(source.strDeviceId, true);
        return !info || !info->bIsCaptureCard || FillId::isCopy(source.strDeviceId);
    });
    return sources;
}

} // namespace

DialogCapDeviceInfo::DialogCapDeviceInfo(QWidget* parent)
    : FramelessDialog(parent),
      m_scrollArea(Build::add<QScrollArea>(Build::column(body(), {16, 16, 16, 16}), "scrollArea"))
{
    setObjectName("DialogCapDeviceInfo");
    setTitleId("LAB_PERFORMANCE");
    setCloseButtonVisible(false);
    m_scrollArea->setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    m_scrollArea->setWidgetResizable(true);
    m_scrollArea->setWidget(new QWidget);
    m_rowLayout = Build::column(m_scrollArea->widget(), {}, 8);
    m_rowLayout->addStretch();
    connect(addButton("btnClose", "LAB_CLOSE"), &QPushButton::clicked, this, &QDialog::accept);

    const auto refreshIfVisible = [this] {
        if (isVisible()) refresh();
    };
    const CSceneManager* scenes = CSceneManager::singleton();
    connect(scenes, &CSceneManager::updateVideoDeviceList, this, refreshIfVisible, Qt::QueuedConnection);
    connect(scenes, &CSceneManager::currentGraphChange, this, refreshIfVisible, Qt::QueuedConnection);
    connect(scenes, &CSceneManager::emitDevUvcOutChanged, this, refreshIfVisible);
    connect(scenes, &CSceneManager::emitUpdateDevPairAudioInfo, this, &DialogCapDeviceInfo::showAudio);
    connect(DeviceManager::singleton(), &DeviceManager::sourceStateChange, this, refreshIfVisible);
    connect(DeviceManager::singleton(), &DeviceManager::deviceChange, this, refreshIfVisible);
}

void DialogCapDeviceInfo::attachTo(QPushButton* button)
{
    const auto updateButton = [button] { button->setEnabled(!captureCards().isEmpty()); };
    const CSceneManager* scenes = CSceneManager::singleton();
    connect(scenes, &CSceneManager::updateVideoDeviceList, button, updateButton, Qt::QueuedConnection);
    connect(scenes, &CSceneManager::currentGraphChange, button, updateButton, Qt::QueuedConnection);
    connect(DeviceManager::singleton(), &DeviceManager::deviceChange, button, updateButton);
    updateButton();
    connect(button, &QPushButton::clicked, button, [button] {
        auto* popup = button->window()->findChild<DialogCapDeviceInfo*>();
        if (!popup) popup = new DialogCapDeviceInfo(button->window());
        popup->show();
        popup->raise();
        popup->activateWindow();
    });
}

void DialogCapDeviceInfo::showEvent(QShowEvent* event)
{
    refresh();
    FramelessDialog::showEvent(event);
}

void DialogCapDeviceInfo::refresh()
{
    QMap<QString, WidgetCapDeviceInfo*> oldRows = std::exchange(m_rows, {});
    for (const GraphVideoSourceInfo& source : captureCards()) {
        WidgetCapDeviceInfo*& row = m_rows[source.strDeviceId] = oldRows.take(source.strDeviceId);
        if (!row) m_rowLayout->insertWidget(int(m_rows.size()) - 1, row = new WidgetCapDeviceInfo);
        row->showSource(source);
    }
    qDeleteAll(oldRows);
    for (const QString& deviceId : m_rows.keys()) requestAudio(deviceId);
    setFixedSize(350, m_rows.size() < 3 ? 314 : 500);
}

// The reply comes to showAudio(), and there is none for a card whose audio is not in the scene.
void DialogCapDeviceInfo::requestAudio(const QString& deviceId)
{
    m_rows[deviceId]->showAudio(0, 0);
    CSceneManager* scenes = CSceneManager::singleton();
    QString containerId, audioId;
    scenes->findPairAudioDevice(deviceId, containerId, audioId);
    for (const QString& graphId : {GraphId::DefaultAudio, scenes->getCurrentAudioGraphId()})
        scenes->forceUpdatePairAudioInfo(graphId, audioId);
}

void DialogCapDeviceInfo::showAudio(const QString& containerId, const QString&, bool insert, int channels,
                                    int sampleRate)
{
    for (const auto& [deviceId, row] : m_rows.asKeyValueRange()) {
        const auto card = DeviceManager::singleton()->findVideoDevice(deviceId);
        if (card && card->strContainerId == containerId) row->showAudio(insert ? channels : 0, sampleRate);
    }
}
