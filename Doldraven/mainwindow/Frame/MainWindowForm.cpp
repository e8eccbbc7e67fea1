#include "Doldraven/mainwindow/Frame/MainWindowForm.h"
#include "Doldraven/FunctionWidget/FunctionController.h"
#include "Doldraven/Manager/CSceneManager.h"
#include "Doldraven/Util/Settings/Constants.h"
#include "Doldraven/mainwindow/Frame/ToolRow.h"
#include "Doldraven/mainwindow/Frame/WindowFrame.h"
#include "Doldraven/mainwindow/Frame/WindowPlace.h"
#include "Doldraven/mainwindow/Preview/PreviewArea.h"
#include "Doldraven/mainwindow/Scenes/SceneStrip.h"
#include "ui/Build.h"
#include <QMainWindow>

namespace {

constexpr QSize initialWindowSize(1419, 650);

} // namespace

MainWindowForm::MainWindowForm(QMainWindow* window)
{
    window->setObjectName("MainWindow");
    window->setWindowTitle(PRODUCT_SHORT_NAME);
    window->setMinimumSize(minimumWindowSize);
    auto* frame = new WindowFrame(window);
    window->setCentralWidget(frame);
    new WindowPlace(window, initialWindowSize);

    // The order of creation is the tab order.
    toolRow = new ToolRow(frame);
    featureStrip = new FunctionController(frame);
    featureStrip->setObjectName("toolWidget");
    featureStrip->initFunctionKey();

    // Video makes its ancestors native windows. That must end here: if the frame were one, the window would
    // not see the pointer and would jump when a move or resize begins.
    auto* stage = Build::style(new QWidget(frame), "previewWidgetContainer_2");
    stage->setAttribute(Qt::WA_DontCreateNativeAncestors);
    previewArea = new PreviewArea(stage);
    sceneStrip = new SceneStrip(CSceneManager::MaxScenes, stage);

    auto* column = Build::column(stage);
    column->addWidget(previewArea, 1);
    Build::add<QWidget>(column, "line_2", "line")->setFixedHeight(1);
    column->addWidget(sceneStrip);

    frame->contentLayout()->addWidget(toolRow);
    Build::add<QWidget>(frame->contentLayout(), "topLayerLine2", "line")->setFixedHeight(1);
    auto* middle = new QHBoxLayout;
    frame->contentLayout()->addLayout(middle, 1);
    middle->setSpacing(0);
    middle->addWidget(featureStrip);
    Build::add<QWidget>(middle, "line", "line")->setFixedWidth(1);
    middle->addWidget(stage, 1);

    // Otherwise the first title-bar button would start with the focus line.
    frame->setFocus();
    // Buttons take the focus by Tab only. After a click elsewhere, Space must not press the one that still
    // has it, such as the eye of a source on air.
    frame->setFocusPolicy(Qt::ClickFocus);
}
