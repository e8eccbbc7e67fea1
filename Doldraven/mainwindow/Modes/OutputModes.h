// Keeps the window's layout in step with the current profile and the director switch, and offers the
// dual-stream mode while a device supports it. Changing the profile itself is a reload: see MainWindow.
#pragma once
#include "Doldraven/mainwindow/Modes/WindowLayout.h"
#include <QObject>

class SceneList;
struct MainWindowForm;

class OutputModes : public QObject {
    Q_OBJECT
public:
    // Both must outlive this object.
    OutputModes(const MainWindowForm& form, SceneList& scenes);

    // Applies the stored mode of the current profile. Call it before that profile's scenes are loaded.
    void updateFunctionKeyState();

signals:
    void layoutChanged(WindowLayout layout);

private:
    void setDirectorMode(bool on);
    void updateTools();
    void checkDualStreamSupport();

    const MainWindowForm& m_form;
    SceneList& m_scenes;
    WindowLayout m_layout = WindowLayout::Easy;
};
