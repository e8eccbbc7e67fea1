// Lays out the main window. The widgets belong to the window; this only points at them.
//
//   title bar
//   tool row
//   feature strip | preview area
//                 | scene strip
#pragma once
#include <QSize>

class FunctionController;
class PreviewArea;
class QMainWindow;
class SceneStrip;
class ToolRow;

inline constexpr QSize minimumWindowSize(1280, 650);

struct MainWindowForm {
    explicit MainWindowForm(QMainWindow* window);

    ToolRow* toolRow;
    FunctionController* featureStrip;
    PreviewArea* previewArea;
    SceneStrip* sceneStrip;
};
