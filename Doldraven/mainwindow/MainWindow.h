// The main window. One per process, on the GUI thread, owned by TrayIconController.
//
// It is a facade: it puts the parts together, connects them and forwards to them. The work and its state
// belong to the classes in Frame/, Modes/, Preview/, Scenes/ and OnAir/, none of which knows the window.
#pragma once
#include <QMainWindow>
#include <functional>
#include <memory>

class CGraphManager;
class DialogAboutSetting;
class OnAir;

class MainWindow : public QMainWindow {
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
    bool areScenesLoaded() const;
    // Makes a profile the current one and loads its scenes.
    void switchProfile(const QString& profile);

    // These return false while the scenes are loading; see SceneList for their other refusals.
    bool createSceneBySceneName(const QString& sceneId);
    bool removeSceneBySceneId(const QString& sceneId);
    bool setCurrentSceneBySceneId(const QString& sceneId);
    QList<CGraphManager*> getAllSceneGraph() const; // in strip order

    OnAir& onAir();
    DialogAboutSetting* ensureAboutSettingWindow();
    void customToast(int type, bool show, const QString& text);

signals:
    void updateSceneCount(int nCount);
    // The shutdown has begun; the graphs still exist.
    void closeAP();

protected:
    void closeEvent(QCloseEvent* event) override;
    void showEvent(QShowEvent* event) override;
    void hideEvent(QHideEvent* event) override;

private:
    void connectParts();
    void connectModes();
    void updateEnabledControls();
    void setOnScreen(bool onScreen);
    void onPowerChange(bool suspending);

    struct Parts;
    std::unique_ptr<Parts> m_parts;
};
