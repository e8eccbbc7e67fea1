// The main window. One per process, on the GUI thread, owned by TrayIconController.
//
// It is a facade: it puts the parts together, connects them and forwards to them. The work and its state
// belong to the classes in Frame/, Modes/, Preview/, Scenes/ and OnAir/, none of which knows the window.
#pragma once
#include "Doldraven/Manager/Remote/IRemoteStudio.h"
#include <QMainWindow>
#include <functional>
#include <memory>

class CGraphManager;
class DialogAboutSetting;
class OnAir;

class MainWindow : public QMainWindow, public IRemoteStudio {
    Q_OBJECT
public:
    // Null before the window is created and after the shutdown.
    static MainWindow* getMainWindow();

    MainWindow();
    ~MainWindow() override;

    // Loads the current profile as soon as the devices are known. Later calls do nothing.
    void init();
    // Loads the plug-ins of the folder "dll", or only the one with this file name.
    void loadFunctionDll(const QString& onlyFile = {});
    // Shows the window, restores it if it is minimised and gives it the focus.
    void raiseToTop();

    // These two first finish any recording and stream, and return at once. The callback runs when all scenes
    // stand, or are gone.
    void loadSceneSetting(std::function<void()> onLoaded = {});
    void unloadScenes(std::function<void()> onUnloaded);
    bool areScenesLoaded() const override;
    // Makes a profile the current one and loads its scenes.
    void switchProfile(const QString& profile);

    // These return false while the scenes are loading; see SceneList for their other refusals.
    bool createSceneBySceneName(const QString& sceneId) override;
    bool removeSceneBySceneId(const QString& sceneId) override;
    bool setCurrentSceneBySceneId(const QString& sceneId) override;
    QList<CGraphManager*> getAllSceneGraph() const; // in strip order

    // The rest of what remote control needs.
    bool isOnAir() const override;
    void startStreamFromWebSocket(const Done& done) override;
    void stopStreamFromWebSocket(const Done& done) override;
    void startRecordFromWebSocket(const Done& done) override;
    void stopRecordFromWebSocket(const Done& done) override;
    void pauseRecordFromWebSocket(const Done& done) override;
    void resumeRecordFromWebSocket(const Done& done) override;
    RemoteOutputStatus streamStatus() const override;
    RemoteOutputStatus recordStatus() const override;
    QString previewSceneId() const override;
    bool setPreviewSceneBySceneId(const QString& sceneId) override;
    std::optional<bool> isEffectOn(const QString& effectId, const QString& graphId,
                                   const QString& deviceId) const override;
    void openFromWebSocket() override;
    void closeFromWebSocket() override;

    OnAir& onAir();
    DialogAboutSetting* ensureAboutSettingWindow();
    void customToast(int type, bool show, const QString& text);
    void setVisible(bool visible) override;

signals:
    // Also after every reload, such as that of another profile.
    void scenesLoaded();
    void updateSceneCount(int nCount);
    // The shutdown has begun; the graphs still exist.
    void closeAP();

protected:
    void closeEvent(QCloseEvent* event) override;
    void showEvent(QShowEvent* event) override;
    void hideEvent(QHideEvent* event) override;
    bool eventFilter(QObject* watched, QEvent* event) override;

private:
    void loadStudio();
    void connectParts();
    void connectModes();
    void connectRemoteControl();
    void connectUpdates();
    void updateEnabledControls();
    void setOnScreen(bool onScreen);
    void onPowerChange(bool suspending);

    struct Parts;
    std::unique_ptr<Parts> m_parts;
};
