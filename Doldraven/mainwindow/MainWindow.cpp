#include "Doldraven/mainwindow/MainWindow.h"
#include "Doldraven/FunctionWidget/FunctionController.h"
#include "Doldraven/Manager/CSceneManager.h"
#include "Doldraven/Manager/DeviceManager.h"
#include "Doldraven/Manager/Plugin/PluginHost.h"
#include "Doldraven/Manager/Remote/WebsocketManager.h"
#include "Doldraven/Manager/Updates/VersionCheck.h"
#include "Doldraven/UiController/AudioEffects/AudioPluginCoordinator.h"
#include "Doldraven/UiController/Notices/DialogMessageControl.h"
#include "Doldraven/UiController/OnAirState.h"
#include "Doldraven/UiController/Profile/WidgetProfileSetting.h"
#include "Doldraven/UiController/Settings/DialogAboutSetting.h"
#include "Doldraven/UiController/Sources/WidgetSourceSetting.h"
#include "Doldraven/UiController/VideoEffects/VideoPluginCoordinator.h"
#include "Doldraven/Util/Analytics/Ga4Library.h"
#include "Doldraven/Util/Settings/Constants.h"
#include "Doldraven/Util/Settings/GlobalSettingController.h"
#include "Doldraven/mainwindow/Devices/DeviceNotices.h"
#include "Doldraven/mainwindow/Devices/HotButtons.h"
#include "Doldraven/mainwindow/Frame/MainWindowForm.h"
#include "Doldraven/mainwindow/Frame/ToolRow.h"
#include "Doldraven/mainwindow/Hotkeys.h"
#include "Doldraven/mainwindow/Modes/HdrSwitch.h"
#include "Doldraven/mainwindow/Modes/OutputModes.h"
#include "Doldraven/mainwindow/Notices.h"
#include "Doldraven/mainwindow/OnAir/OnAir.h"
#include "Doldraven/mainwindow/OnAir/OnAirBar.h"
#include "Doldraven/mainwindow/OnAir/RecordControl.h"
#include "Doldraven/mainwindow/OnAir/StreamAddresses.h"
#include "Doldraven/mainwindow/OnAir/widgetMoreBtnMenu.h"
#include "Doldraven/mainwindow/Preview/DetachedPreview.h"
#include "Doldraven/mainwindow/Preview/PreviewArea.h"
#include "Doldraven/mainwindow/Preview/PreviewTools.h"
#include "Doldraven/mainwindow/Remote/RemoteEvents.h"
#include "Doldraven/mainwindow/Remote/RemoteOutputs.h"
#include "Doldraven/mainwindow/Scenes/SceneList.h"
#include "Doldraven/mainwindow/Scenes/SceneLoader.h"
#include "Doldraven/mainwindow/Scenes/SceneStrip.h"
#include "Doldraven/mainwindow/Shutdown.h"
#include "Doldraven/mainwindow/Startup/CutOffRecordings.h"
#include "Doldraven/mainwindow/Startup/TrayIconController.h"
#include "Doldraven/mainwindow/Updates/Trevikon.h"
#include "Doldraven/mainwindow/Updates/Updates.h"
#include "platform/paths/paths.h"
#include "platform/session/session.h"
#include "platform/settings/settings.h"
#include "ui/AutoLogger.h"
#include "ui/LoadingOverlayWidget.h"
#include "ui/MessageDialog.h"
#include "ui/Texts.h"
#include <QCloseEvent>
#include <QPushButton>
#include <QTimer>
#include <QWindow>

namespace {
MainWindow* instance = nullptr;
// A window that opens minimized or covered is not painted.
constexpr std::chrono::milliseconds firstPaintTimeout(500);
} // namespace

struct MainWindow::Parts {
    explicit Parts(MainWindow* window) : form(window), onAir(form.toolRow->onAirBar(), window) {}

    MainWindowForm form;
    OnAir onAir;
    SceneList scenes{*form.sceneStrip};
    SceneLoader loader{scenes, *form.previewArea};
    Notices notices{*form.previewArea};
    CutOffRecordings cutOffRecordings;
    OutputModes modes{form, scenes};
    PreviewTools previewTools{form.toolRow->tools(), *form.previewArea};
    HdrSwitch hdr{*form.toolRow->onAirBar()->hdrSwitch(), *form.toolRow->onAirBar()->recordMenu()->hdrEntry(),
                  [](std::function<void()> onLoaded) { instance->loadSceneSetting(onLoaded); }};
    DetachedPreview detachedPreview{*form.previewArea->window()};
    DeviceNotices deviceNotices{*form.previewArea->window(), notices};
    DialogMessageControl balloons{*form.previewArea->window()};
    Updates updates{*form.previewArea->window(), balloons};
    Trevikon trevikon{*form.previewArea->window()};
    HotButtons hotButtons{onAir};
    Hotkeys hotkeys{onAir, *form.previewArea};
    RemoteOutputs remoteOutputs{onAir};
    DialogAboutSetting* settingsDialog = nullptr;
    // The plug-ins hold up the event loop, from a cold disk for seconds, so the window is painted before.
    QTimer studioTimer;
    std::optional<vc::session::PowerGuard> power; // from init() on
    bool endedRecordingForSuspend = false;
};

MainWindow* MainWindow::getMainWindow()
{
    return instance;
}

MainWindow::MainWindow() : m_parts(std::make_unique<Parts>(this))
{
    const AutoLogger trace("MainWindow::MainWindow");
    instance = this;
    connectParts();
    connectModes();
    connectRemoteControl();
    connectUpdates();
    updateEnabledControls();
}

MainWindow::~MainWindow()
{
    WebsocketManager::singleton()->setStudio(nullptr);
    instance = nullptr;
}

void MainWindow::connectParts()
{
    const MainWindowForm& form = m_parts->form;
    OnAir* onAir = &m_parts->onAir;

    connect(&m_parts->loader, &SceneLoader::loadedChanged, this, &MainWindow::updateEnabledControls);
    connect(&m_parts->loader, &SceneLoader::loadedChanged, form.featureStrip,
            &FunctionController::onUiStateChanged);
    connect(&m_parts->loader, &SceneLoader::microphoneFailed, &m_parts->deviceNotices,
            &DeviceNotices::showMicrophoneProblem);
    connect(&m_parts->scenes, &SceneList::countChanged, this, &MainWindow::updateSceneCount);

    onAir->setNoticeAnchor(form.previewArea);
    connect(onAir, &OnAir::activeChanged, this, &MainWindow::updateEnabledControls);
    // Also those that have just failed.
    connect(onAir, &OnAir::activeChanged, &m_parts->cutOffRecordings, [this](bool active) {
        if (!active) m_parts->cutOffRecordings.complete();
    });
    connect(&m_parts->cutOffRecordings, &CutOffRecordings::completed, this,
            [this] { customToast(RepairToast, true, uiText("LAB_RECORDING_REPAIRED")); });
    connect(onAir, &OnAir::recordStateChanged, form.previewArea, &PreviewArea::setRecording);
    connect(onAir, &OnAir::streamStateChanged, &OnAirState::instance(), &OnAirState::setStreaming);

    const auto openSettings = [this](auto selectTab) {
        return [this, selectTab] {
            (ensureAboutSettingWindow()->*selectTab)();
            ensureAboutSettingWindow()->open();
        };
    };
    // This button returns to the tab that was open last.
    connect(form.featureStrip, &FunctionController::settingsRequested, this,
            [this] { ensureAboutSettingWindow()->open(); });
    connect(onAir, &OnAir::openSettingPage, this, openSettings(&DialogAboutSetting::openSettingTab));
    connect(onAir, &OnAir::openRecordPage, this, openSettings(&DialogAboutSetting::openRecordTab));
    connect(onAir, &OnAir::openMultiCdnPage, this, openSettings(&DialogAboutSetting::openMultiCdnTab));
    connect(&m_parts->balloons, &DialogMessageControl::settingsRequested, this,
            [this, openGeneral = openSettings(&DialogAboutSetting::openSettingTab)] {
                if (!ensureAboutSettingWindow()->isVisible()) openGeneral();
            });
    connect(&OnAirState::instance(), &OnAirState::rebuildRequested, this, [this] { loadSceneSetting(); });
    connect(&m_parts->balloons, &DialogMessageControl::autoEnableAiNs, AudioPluginCoordinator::singleton(),
            &AudioPluginCoordinator::onUpdateAutoEnableAiNs);

    connect(&m_parts->hotButtons, &HotButtons::closeRequested, this, &QWidget::close);
    connect(&m_parts->loader, &SceneLoader::loadedChanged, this, [this] {
        if (!areScenesLoaded()) return;
        DeviceManager::singleton()->setScenesLoaded();
        m_parts->cutOffRecordings.complete();
        if (vc::settings::store().takeRestored())
            MessageDialog::notify(this, PRODUCT_DISPLAY_NAME, uiText("LAB_SETTINGS_RESTORED"));
        emit scenesLoaded();
    });
}

void MainWindow::connectModes()
{
    const MainWindowForm& form = m_parts->form;
    WidgetProfileSetting* profiles = form.featureStrip->profilePanel();
    connect(form.toolRow, &ToolRow::profileChosen, profiles, &WidgetProfileSetting::onProfileChanged);
    connect(profiles, &WidgetProfileSetting::profileChangeRequested, this, &MainWindow::switchProfile);

    connect(CSceneManager::singleton(), &CSceneManager::deviceRecordingChanged, this,
            &MainWindow::updateEnabledControls);
    connect(DeviceManager::singleton(), &DeviceManager::signalDeviceChanged, this, [toolRow = form.toolRow] {
        toolRow->onAirBar()->recordMenu()->showSyncRecord(
            DeviceManager::singleton()->hasDeviceOfModel("TK208"));
    });
    connect(form.previewArea, &PreviewArea::panRefused, this,
            [this] { customToast(ZoomToast, true, uiText("LAB_ZOOM_BEFORE_PANNING")); });
    WidgetSourceSetting* sources = form.featureStrip->sourcePanel();
    connect(form.previewArea, &PreviewArea::sourceEditRequested, sources, &WidgetSourceSetting::editSource);
    connect(form.previewArea, &PreviewArea::sourceRemoveRequested, sources,
            &WidgetSourceSetting::removeSource);
    connect(form.previewArea, &PreviewArea::sourceMenuRequested, sources,
            &WidgetSourceSetting::showSourceMenu);
    connect(&m_parts->previewTools, &PreviewTools::zoomRefused, this,
            [this] { customToast(ZoomToast, true, uiText("LAB_TURN_OFF_EPTZ_AI")); });

    DetachedPreview* detached = &m_parts->detachedPreview;
    connect(form.toolRow->tools().previewWindow, &QPushButton::clicked, detached,
            &DetachedPreview::showWindow);
    connect(form.toolRow->tools().fullScreen, &QPushButton::clicked, detached,
            &DetachedPreview::showFullScreen);
    connect(&m_parts->scenes, &SceneList::programChanged, detached, &DetachedPreview::followProgram);
    connect(&m_parts->scenes, &SceneList::programChanged, &m_parts->deviceNotices,
            &DeviceNotices::addMissingMicrophones);
    connect(&m_parts->scenes, &SceneList::programChanged, form.previewArea, &PreviewArea::updateMarks);
    connect(&m_parts->scenes, &SceneList::programChanged, sources, &WidgetSourceSetting::refresh);
    connect(&m_parts->modes, &OutputModes::layoutChanged, detached, [detached](WindowLayout layout) {
        if (layout == WindowLayout::Dual || layout == WindowLayout::Voice) detached->close();
    });
}

void MainWindow::connectRemoteControl()
{
    WebsocketManager* remote = WebsocketManager::singleton();
    remote->setStudio(this);
    connect(this, &MainWindow::closeAP, remote, [remote] { remote->setStudio(nullptr); });
    reportToRemoteClients(m_parts->scenes, m_parts->loader, m_parts->onAir);
    // Queued, so that the client that ended the recording gets its response first.
    connect(
        &OnAirState::instance(), &OnAirState::changed, remote,
        [remote](bool isOnAir) {
            if (!isOnAir) remote->refreshServerForSupportedDevices();
        },
        Qt::QueuedConnection);
    const VideoPluginCoordinator* effects = VideoPluginCoordinator::singleton();
    connect(remote, &WebsocketManager::effectOnOff, effects, &VideoPluginCoordinator::onEffectOnOff);
    connect(remote, &WebsocketManager::effectUpdateSetting, effects,
            &VideoPluginCoordinator::onEffectUpdateSetting);
}

void MainWindow::connectUpdates()
{
    connect(m_parts->form.featureStrip, &FunctionController::settingsRequested, this, [] {
        if (VersionCheck::singleton()->hasNewApVersion())
            GlobalSettingController::getInstance()->setClickSettingWhenNewAp(true);
    });
    connect(m_parts->form.featureStrip, &FunctionController::trevikonRequested, &m_parts->trevikon,
            &Trevikon::open);
    Updates* updates = &m_parts->updates;
    connect(updates, &Updates::closeRequested, this, [this] {
        if (!close()) raiseToTop();
    });
    // The shutdown also ends the question whether to update.
    connect(this, &MainWindow::closeAP, updates, [this, updates] { updates->disconnect(this); });
}

void MainWindow::init()
{
    if (m_parts->power) return;
    const AutoLogger trace("MainWindow::init");
    m_parts->power.emplace(PRODUCT_SHORT_NAME.toStdString(), uiText("LAB_KEEP_AWAKE_REASON").toStdString(),
                           [this](bool suspending) {
                               QMetaObject::invokeMethod(this,
                                                         [this, suspending] { onPowerChange(suspending); });
                           });

    StreamAddresses::renewTokens();
    m_parts->studioTimer.setSingleShot(true);
    m_parts->studioTimer.callOnTimeout(this, &MainWindow::loadStudio);
    m_parts->studioTimer.start(firstPaintTimeout);
    VersionCheck::singleton()->detectNewSwVersion();
}

void MainWindow::loadStudio()
{
    loadFunctionDll();
    auto* devices = DeviceManager::singleton();
    if (devices->isInitFinished())
        loadSceneSetting();
    else
        connect(devices, &DeviceManager::finishInit, this, [this] { loadSceneSetting(); });
}

void MainWindow::loadFunctionDll(const QString& onlyFile)
{
    PluginHost& host = PluginHost::instance();
    host.load(QString::fromStdString(vc::paths::program() / "dll"), Ga4Library::getInstance(), onlyFile);
    AudioPluginCoordinator::singleton()->updatePlugin(host.plugins(IPluginInterface::Audio));
    VideoPluginCoordinator::singleton()->updatePlugin(host.plugins(IPluginInterface::Video) +
                                                      host.plugins(IPluginInterface::BackgroundRemoval));
    for (IPluginInterface* plugin : host.plugins(IPluginInterface::FunctionButton))
        m_parts->form.featureStrip->addPluginButton(*plugin);
}

void MainWindow::raiseToTop()
{
    setWindowState(windowState() & ~Qt::WindowMinimized);
    show();
    raise();
    activateWindow();
}

// A window that was minimised and came back is still marked on the X server to start as an icon. Qt 6.4
// clears the mark only together with its own state.
void MainWindow::setVisible(bool visible)
{
    if (visible && isHidden()) {
        const Qt::WindowStates state = windowState() & ~Qt::WindowMinimized;
        setWindowState(state | Qt::WindowMinimized);
        setWindowState(state);
    }
    QMainWindow::setVisible(visible);
}

void MainWindow::loadSceneSetting(std::function<void()> onLoaded)
{
    unloadScenes([this, onLoaded] {
        m_parts->modes.updateFunctionKeyState();
        m_parts->loader.load(onLoaded);
    });
}

void MainWindow::unloadScenes(std::function<void()> onUnloaded)
{
    m_parts->onAir.setReady(false);
    m_parts->onAir.finishAll([this, onUnloaded] {
        m_parts->form.featureStrip->clearAudioList();
        m_parts->loader.unload();
        onUnloaded();
    });
}

bool MainWindow::areScenesLoaded() const
{
    return m_parts->loader.isLoaded();
}

void MainWindow::switchProfile(const QString& profile)
{
    LoadingOverlayWidget* overlay = m_parts->form.previewArea->loadingOverlay();
    overlay->setOnShown([this, profile, overlay] {
        unloadScenes([this, profile, overlay] {
            GlobalSettingController::getInstance()->setCurrentProfile(profile);
            loadSceneSetting([overlay] { overlay->hideOverlay(); });
        });
    });
    overlay->showOverlay();
}

bool MainWindow::createSceneBySceneName(const QString& sceneId)
{
    return areScenesLoaded() && m_parts->scenes.create(sceneId);
}

bool MainWindow::removeSceneBySceneId(const QString& sceneId)
{
    return areScenesLoaded() && m_parts->scenes.remove(sceneId);
}

bool MainWindow::setCurrentSceneBySceneId(const QString& sceneId)
{
    return areScenesLoaded() && m_parts->scenes.putOnAir(sceneId);
}

QList<CGraphManager*> MainWindow::getAllSceneGraph() const
{
    return m_parts->scenes.graphs();
}

bool MainWindow::isOnAir() const
{
    return OnAirState::instance().isOnAir();
}

void MainWindow::startStreamFromWebSocket(const Done& done)
{
    m_parts->remoteOutputs.startStream(done);
}

void MainWindow::stopStreamFromWebSocket(const Done& done)
{
    m_parts->remoteOutputs.stopStream(done);
}

void MainWindow::startRecordFromWebSocket(const Done& done)
{
    m_parts->remoteOutputs.startRecord(done);
}

void MainWindow::stopRecordFromWebSocket(const Done& done)
{
    m_parts->remoteOutputs.stopRecord(done);
}

void MainWindow::pauseRecordFromWebSocket(const Done& done)
{
    m_parts->remoteOutputs.setRecordPaused(true, done);
}

void MainWindow::resumeRecordFromWebSocket(const Done& done)
{
    m_parts->remoteOutputs.setRecordPaused(false, done);
}

RemoteOutputStatus MainWindow::streamStatus() const
{
    return m_parts->remoteOutputs.streamStatus();
}

RemoteOutputStatus MainWindow::recordStatus() const
{
    return m_parts->remoteOutputs.recordStatus();
}

QString MainWindow::previewSceneId() const
{
    return m_parts->scenes.previewSceneId();
}

bool MainWindow::setPreviewSceneBySceneId(const QString& sceneId)
{
    return !previewSceneId().isEmpty() && m_parts->scenes.select(sceneId);
}

std::optional<bool> MainWindow::isEffectOn(const QString& effectId, const QString& graphId,
                                           const QString& deviceId) const
{
    return VideoPluginCoordinator::singleton()->isEffectOn(effectId, graphId, deviceId);
}

void MainWindow::openFromWebSocket()
{
    TrayIconController::getInstance()->showMainWindow();
}

void MainWindow::closeFromWebSocket()
{
    QMetaObject::invokeMethod(this, &QWidget::close, Qt::QueuedConnection);
}

OnAir& MainWindow::onAir()
{
    return m_parts->onAir;
}

DialogAboutSetting* MainWindow::ensureAboutSettingWindow()
{
    if (!m_parts->settingsDialog) m_parts->settingsDialog = new DialogAboutSetting(this);
    return m_parts->settingsDialog;
}

void MainWindow::customToast(int type, bool show, const QString& text)
{
    show ? m_parts->notices.showToast(type, text) : m_parts->notices.hideToast(type);
}

void MainWindow::closeEvent(QCloseEvent* event)
{
    event->setAccepted(Shutdown::confirm(m_parts->onAir, this));
    if (event->isAccepted()) Shutdown::request();
}

void MainWindow::showEvent(QShowEvent*)
{
    Ga4Library::getInstance()->getPublicIp();
    setOnScreen(true);
    if (m_parts->studioTimer.isActive()) windowHandle()->installEventFilter(this);
}

// The window is painted while it handles this event, and the timer fires afterwards.
bool MainWindow::eventFilter(QObject* watched, QEvent* event)
{
    if (event->type() == QEvent::Expose && m_parts->studioTimer.isActive()) m_parts->studioTimer.start(0);
    return QMainWindow::eventFilter(watched, event);
}

// Minimising sends a hide event too.
void MainWindow::hideEvent(QHideEvent*)
{
    setOnScreen(false);
}

void MainWindow::setOnScreen(bool onScreen)
{
    CSceneManager::singleton()->forceAddRemoveMainGraphPreview(onScreen);
    m_parts->scenes.setOnScreen(onScreen);
}

void MainWindow::updateEnabledControls()
{
    const bool loaded = areScenesLoaded();
    m_parts->form.sceneStrip->setEnabled(loaded);
    const bool idle = loaded && !m_parts->onAir.isActive();
    const bool deviceRecords = CSceneManager::singleton()->isAnyDeviceRecording();
    m_parts->form.toolRow->setModesEnabled(idle && !deviceRecords);
    OnAirState::instance().setOnAir(m_parts->onAir.isActive() || deviceRecords);
    m_parts->hdr.setAvailable(idle);
    m_parts->form.toolRow->setToolsEnabled(loaded);
    m_parts->onAir.setReady(loaded);
}

void MainWindow::onPowerChange(bool suspending)
{
    if (suspending) {
        m_parts->endedRecordingForSuspend = m_parts->onAir.isRecording();
        return unloadScenes([this] { m_parts->power->allowSuspend(); });
    }
    DeviceManager::singleton()->reopenAfterWakeUp();
    loadSceneSetting([this] {
        if (std::exchange(m_parts->endedRecordingForSuspend, false)) m_parts->onAir.record().showOutcome();
    });
}
