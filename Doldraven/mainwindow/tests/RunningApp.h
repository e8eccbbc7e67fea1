// The real application inside a test, on the harness's display and sound server:
//
//   vc_test(name QT LINK vcuitest running_app WITH display sound)
//
//   RunningApp app;                                 one empty scene is on air, at 1280x720 and 30 fps
//   app.scene().addImageToGraph("red", "Red", app.picture(Qt::red));
//   uitest::click(app.window(), "recordFuncBtn");
//   … app.recordings()
//
// The SDK starts once per process, so the first RunningApp starts the application and it shuts down after the
// last test. Each RunningApp finishes what still runs, erases the settings and reloads.
#pragma once
#include "Doldraven/Manager/CSceneManager.h"
#include "Doldraven/mainwindow/MainWindow.h"
#include "tests/ui/UiTest.h"
#include <QTemporaryDir>

class RunningApp {
public:
    // `configure` may change the settings before the scenes load.
    explicit RunningApp(const std::function<void()>& configure = {});
    ~RunningApp();

    MainWindow& window() const { return *MainWindow::getMainWindow(); }
    template <class T = QWidget>
    T& find(const QString& name) const
    {
        return uitest::find<T>(window(), name);
    }

    CGraphManager& scene() const; // the one on air
    QStringList sceneIds() const; // in strip order
    // Loads the scenes from the settings again, as the next start would.
    void reload() const;

    // The save folder setting points here.
    QString folder() const { return m_folder.path(); }
    QStringList recordings() const; // oldest first
    // Writes an image file of one colour and returns its path.
    QString picture(const QColor& colour, QSize size = {1280, 720}) const;
    // Makes one scene for each colour, beginning with the empty one; the last is selected.
    void addScenes(const QList<QColor>& colours) const;

private:
    QTemporaryDir m_folder;
};

// Waits until a screen shows this colour at a point, given in shares of its width and height.
[[nodiscard]] bool shows(QWidget& screen, const QColor& colour, QPointF point = {0.5, 0.5});
