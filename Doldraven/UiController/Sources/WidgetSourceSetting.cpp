#include "Doldraven/UiController/Sources/WidgetSourceSetting.h"
#include "Doldraven/Manager/CSceneManager.h"
#include "Doldraven/UiController/Audio/AudioList.h"
#include "Doldraven/UiController/Audio/DialogAddAudioSourceWindow.h"
#include "Doldraven/UiController/Notices/DialogCapDeviceInfo.h"
#include "Doldraven/UiController/Sources/DialogAddVideoSourceWindow.h"
#include "Doldraven/UiController/Sources/DialogEditSource.h"
#include "Doldraven/UiController/Sources/PanelWidgets.h"
#include "Doldraven/UiController/Sources/SourceList.h"
#include "Doldraven/UiController/VideoEffects/DialogAiBackgroundRemove.h"
#include "Doldraven/UiController/VideoEffects/DialogVideoEffectEdit.h"
#include "Doldraven/UiController/VideoEffects/VideoPluginCoordinator.h"
#include "Doldraven/Util/Settings/GlobalSettingController.h"
#include "ui/Build.h"
#include "ui/MessageDialog.h"
#include "ui/Texts.h"
#include <QPushButton>

using namespace std::chrono_literals;
using PanelWidgets::openAndDelete;

namespace {

QWidget* createGroupHead(const char* titleId, std::initializer_list<QWidget*> others)
{
    auto* head = new QWidget;
    head->setFixedHeight(44);
    QHBoxLayout* layout = Build::row(head, {12, 0, 2, 0});
    Texts::bind(Build::add<QLabel>(layout, {}, "groupTitle"), titleId);
    layout->setStretch(0, 1);
    for (QWidget* other : others) layout->addWidget(other);
    return head;
}

} // namespace

WidgetSourceSetting::WidgetSourceSetting(QWidget* parent)
    : QWidget(parent), m_twinName(new QLabel), m_sourceList(new SourceList), m_audioList(new AudioList)
{
    setObjectName("WidgetSourceSetting");
    createLayout();

    // Queued: the managers signal in the middle of a change, and a row may be the cause of its own removal.
    const CSceneManager* scenes = CSceneManager::singleton();
    connect(scenes, &CSceneManager::updateVideoDeviceList, this, &WidgetSourceSetting::updateVideoList,
            Qt::QueuedConnection);
    connect(scenes, &CSceneManager::updateAudioDeviceList, this,
            &WidgetSourceSetting::onUpdateAudioDeviceList, Qt::QueuedConnection);
    connect(scenes, &CSceneManager::emitDevUvcOutChanged, this, &WidgetSourceSetting::updateVideoList,
            Qt::QueuedConnection);
    connect(scenes, &CSceneManager::deviceRecordingChanged, this, &WidgetSourceSetting::updateVideoList,
            Qt::QueuedConnection);
    connect(scenes, &CSceneManager::currentGraphChange, this, &WidgetSourceSetting::refresh);
    connect(scenes, &CSceneManager::currentSelectVideoSourceChange, m_sourceList, &SourceList::showSelection);

    // The rows show the size of a captured window. Wait until a drag, which signals the same, has ended.
    m_resizeDelay.setSingleShot(true);
    m_resizeDelay.setInterval(300ms);
    connect(scenes, &CSceneManager::sourcePreviewRectChange, &m_resizeDelay, qOverload<>(&QTimer::start));
    connect(&m_resizeDelay, &QTimer::timeout, this, &WidgetSourceSetting::updateVideoList);

    connect(m_sourceList, &SourceList::editRequested, this, &WidgetSourceSetting::editSource);
    connect(m_sourceList, &SourceList::backgroundRemovalRequested, this,
            [this] { openAndDelete(new DialogAiBackgroundRemove(window())); });
    connect(m_sourceList, &SourceList::removeRequested, this, &WidgetSourceSetting::removeSource);
    connect(scenes, &CSceneManager::showEditWindow, this, &WidgetSourceSetting::editAddedCamera);
    Texts::onLanguageChange(this, [this] { refresh(); });
}

void WidgetSourceSetting::createLayout()
{
    using Build::iconButton;
    QPushButton* performance = iconButton("btnPerformance", "groupBtn", "LAB_PERFORMANCE");
    QPushButton* addVideo = iconButton("btnAddSource", "groupBtn", "LAB_BTN_ADD_SOURCE");
    QPushButton* addSound = iconButton("btnAddSound", "groupBtn", "LAB_BTN_ADD_SOUND");
    DialogCapDeviceInfo::attachTo(performance);
    connect(addSound, &QPushButton::clicked, this, &WidgetSourceSetting::addAudioSource);
    connect(addVideo, &QPushButton::clicked, this, &WidgetSourceSetting::addSource);

    m_twinName->setObjectName("labelTwinName");
    m_twinName->setContentsMargins(0, 0, 8, 0);

    QVBoxLayout* layout = Build::column(this, {4, 0, 4, 4});
    m_videoGroup = Build::add<QWidget>(layout, "videoSourceGroup");
    QVBoxLayout* video = Build::column(m_videoGroup);
    video->addWidget(createGroupHead("LAB_SOURCES_GROUP", {m_twinName, performance, addVideo}));
    m_emptyHint = Build::addText(video, "rowInfo", "LAB_NO_SOURCES_HINT", "labelNoSources");
    m_emptyHint->setContentsMargins(12, 0, 12, 12);
    video->addWidget(m_sourceList);
    video->addSpacing(4);
    Build::add<QWidget>(video, {}, "line")->setFixedHeight(1);
    layout->addWidget(createGroupHead("LAB_SOUND_GROUP", {addSound}));
    layout->addWidget(m_audioList);
    layout->addStretch();
}

void WidgetSourceSetting::setVerticalSourceControl(bool vertical)
{
    CSceneManager::singleton()->setSourceControlVertical(vertical);
}

void WidgetSourceSetting::refresh()
{
    updateVideoList();
    onUpdateAudioDeviceList(true);
}

void WidgetSourceSetting::updateVideoList()
{
    const SceneEditor scene = SceneEditor::current();
    m_sourceList->showScene(scene);
    const auto* const settings = GlobalSettingController::getInstance();
    m_twinName->setVisible(settings->getIsDualStreamMode(settings->getCurrentProfile()));
    const bool vertical = CSceneManager::singleton()->isSourceControlVertical();
    m_twinName->setText(uiText(vertical ? "LAB_MOBILE_LIVE" : "LAB_COMPUTER_LIVE"));
    m_emptyHint->setVisible(scene.graph() && m_sourceList->count() == 0);
}

void WidgetSourceSetting::clearAudioList()
{
    m_audioList->clear();
}

void WidgetSourceSetting::onUpdateAudioDeviceList(bool)
{
    m_audioList->refresh();
}

void WidgetSourceSetting::addAudioSource()
{
    const QString graphId = CSceneManager::singleton()->getCurrentAudioGraphId();
    if (!graphId.isEmpty()) openAndDelete(new DialogAddAudioSourceWindow(graphId, window()));
}

void WidgetSourceSetting::addSource()
{
    const SceneEditor scene = SceneEditor::current();
    if (scene.graph()) openAndDelete(new DialogAddVideoSourceWindow(scene, window()));
}

void WidgetSourceSetting::editSource(const SceneEditor& scene, const QString& deviceId)
{
    const auto source = scene.find(deviceId);
    if (!source) return;
    if (source->type == GRAPH_SOURCE_VIDEO_DEVICE) {
        if (EffectTarget::find(scene.graphId(), deviceId)) openAndDelete(new DialogVideoEffectEdit(window()));
        return;
    }
    auto* dialog = new DialogEditSource(scene, *source, window());
    connect(dialog, &QDialog::finished, this, &WidgetSourceSetting::updateVideoList);
    openAndDelete(dialog);
}

void WidgetSourceSetting::showSourceMenu(const QString& deviceId, const QPoint& globalPos)
{
    m_sourceList->showMenu(deviceId, globalPos);
}

// The other kinds were set up before they were added.
void WidgetSourceSetting::editAddedCamera(const QString& deviceId, bool forceDeNoise)
{
    const SceneEditor scene = SceneEditor::current();
    const auto source = scene.find(deviceId);
    if (!source || source->type != GRAPH_SOURCE_VIDEO_DEVICE) return;
    if (forceDeNoise) VideoPluginCoordinator::singleton()->forceDefaultDeNoise(scene.graphId(), deviceId);
    editSource(scene, deviceId);
}

void WidgetSourceSetting::removeSource(const SceneEditor& scene, const QString& deviceId)
{
    const auto source = scene.find(deviceId);
    if (!source || SceneEditor::isFillCopy(*source)) return;
    MessageDialog* question = MessageDialog::create(window(), uiText("LAB_DELETE_SOURCE"));
    const bool endsRecording = CSceneManager::singleton()->endsDeviceRecording(deviceId, {scene.graphId()});
    question->setText(uiText("LAB_DELETE_SOURCE_CONTENT"), scene.nameOf(*source),
                      endsRecording ? uiText("LAB_DELETE_ENDS_RECORDING") : QString());
    question->setButtonInfo(true, uiText("LAB_DELETE"), true, uiText("LAB_BTN_CANCEL"));
    connect(question, &QDialog::accepted, this, [scene, deviceId] { scene.remove(deviceId); });
    question->open();
}
