// The middle of the main window. It keeps the screens of the current layout as large as fits, in their
// canvas's aspect ratio, lets the user edit on the right one, and draws a line around what the audience sees
// that tells a running recording from a paused one.
#pragma once
#include "Doldraven/mainwindow/Modes/WindowLayout.h"
#include <QWidget>

class LoadingOverlayWidget;
class PreviewScreen;
class RecordToolBar;
class SceneEditor;
class UnitForDirectorTitle;

class PreviewArea : public QWidget {
    Q_OBJECT
public:
    explicit PreviewArea(QWidget* parent = nullptr);

    PreviewScreen* programScreen() const { return m_program.screen; }
    PreviewScreen* portraitScreen() const { return m_portrait.screen; } // dual layout
    PreviewScreen* editScreen() const { return m_edit.screen; }         // director layout
    LoadingOverlayWidget* loadingOverlay() const { return m_loadingOverlay; }

    void setWindowLayout(WindowLayout layout);
    // An empty size hides the screens. Until the first canvas, a message says that devices are being
    // detected.
    void setCanvasSize(QSize canvas);
    void setRecording(bool recording, bool paused);
    void setGridVisible(bool visible);
    // Call this when another scene goes on air.
    void updateMarks();
    // Whether dragging pans the video inside its frame.
    void setPanMode(bool pan);
    // Shows the record bar of the selected source and returns it; null if it has none.
    RecordToolBar* showRecordBar();

signals:
    void transitionClicked();
    // See PreviewScreen.
    void panRefused();
    void sourceEditRequested(const SceneEditor& scene, const QString& deviceId);
    void sourceRemoveRequested(const SceneEditor& scene, const QString& deviceId);
    void sourceMenuRequested(const QString& deviceId, const QPoint& globalPos);
    // The user pressed one of the dual layout's screens to edit it.
    void twinChosen(bool portrait);

protected:
    void resizeEvent(QResizeEvent* event) override;

private:
    struct Screen {
        Screen(const char* name, const char* borderName, QWidget* area);
        QWidget* border;
        PreviewScreen* screen;
    };

    void placeScreens();
    const Screen& editedScreen() const;

    Screen m_edit;
    Screen m_program;
    Screen m_portrait;
    UnitForDirectorTitle* m_directorTitle;
    QWidget* m_voiceBorder;
    QWidget* m_detecting;
    LoadingOverlayWidget* m_loadingOverlay;
    WindowLayout m_layout = WindowLayout::Easy;
    QSize m_canvas;
    bool m_recording = false, m_paused = false;
    bool m_gridVisible = false;
};
