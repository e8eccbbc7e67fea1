#include "Doldraven/mainwindow/Modes/OutputModes.h"
#include "Doldraven/FunctionWidget/FunctionController.h"
#include "Doldraven/Manager/DeviceManager.h"
#include "Doldraven/UiController/Preview/PreviewScreen.h"
#include "Doldraven/UiController/Profile/DialogNewTovikWindow.h"
#include "Doldraven/UiController/Sources/WidgetSourceSetting.h"
#include "Doldraven/Util/Analytics/Ga4Library.h"
#include "Doldraven/Util/Settings/GlobalSettingController.h"
#include "Doldraven/mainwindow/Frame/MainWindowForm.h"
#include "Doldraven/mainwindow/Frame/ToolRow.h"
#include "Doldraven/mainwindow/Preview/PreviewArea.h"
#include "Doldraven/mainwindow/Scenes/SceneList.h"
#include "Doldraven/mainwindow/Scenes/SceneStrip.h"
#include "ui/DialogInstructions.h"
#include <QCheckBox>

namespace {

GlobalSettingController& settings()
{
    return *GlobalSettingController::getInstance();
}

WindowLayout storedLayout(const QString& profile)
{
    if (settings().getIsVoiceMode(profile)) return WindowLayout::Voice;
    if (settings().getIsDualStreamMode(profile)) return WindowLayout::Dual;
    return settings().getCurrentMode(profile) == 1 ? WindowLayout::Director : WindowLayout::Easy;
}

void explainDirectorModeOnce(QWidget* window)
{
    if (!settings().getShowInstructionsDialog()) return;
    settings().setShowInstructionsDialog(false);
    auto* instructions = new DialogInstructions(window);
    instructions->setAttribute(Qt::WA_DeleteOnClose);
    instructions->open();
}

} // namespace

OutputModes::OutputModes(const MainWindowForm& form, SceneList& scenes) : m_form(form), m_scenes(scenes)
{
    connect(form.toolRow->tools().director, &QCheckBox::clicked, this, &OutputModes::setDirectorMode);
    connect(form.previewArea, &PreviewArea::transitionClicked, &scenes, &SceneList::transition);
    connect(form.previewArea, &PreviewArea::twinChosen, this, [this](bool portrait) {
        m_form.featureStrip->onMainWindowPropertyChanged(WidgetFunctionBtn::LiveStreaming,
                                                         "updateDualModeVertical", portrait);
    });
    connect(form.featureStrip, &FunctionController::functionControllerSelectTypeChange, this,
            &OutputModes::updateTools);

    const DeviceManager* devices = DeviceManager::singleton();
    connect(devices, &DeviceManager::deviceChange, this, &OutputModes::checkDualStreamSupport);
    connect(devices, &DeviceManager::finishInit, this, &OutputModes::checkDualStreamSupport);
    updateFunctionKeyState();
}

void OutputModes::updateFunctionKeyState()
{
    const QString profile = settings().getCurrentProfile();
    m_layout = storedLayout(profile);
    const bool voice = m_layout == WindowLayout::Voice;

    m_form.toolRow->showProfile(profile);
    updateTools();
    checkDualStreamSupport();
    m_form.previewArea->setWindowLayout(m_layout);
    m_form.sceneStrip->setThumbnailsAvailable(!voice);
    m_form.featureStrip->sourcePanel()->setVoiceMode(voice);
    m_scenes.setEditScreen(m_layout == WindowLayout::Director ? m_form.previewArea->editScreen() : nullptr);
    emit layoutChanged(m_layout);
}

void OutputModes::setDirectorMode(bool on)
{
    const QString profile = settings().getCurrentProfile();
    settings().setCurrentMode(profile, on ? 1 : 0);
    if (!on) settings().setCurrentPreviousScene(profile, {});
    updateFunctionKeyState();
    if (!on) return;
    Ga4Library::getInstance()->sendDirectorMode();
    explainDirectorModeOnce(m_form.previewArea->window());
}

void OutputModes::updateTools()
{
    const WidgetFunctionBtn::FuncBtnType page = m_form.featureStrip->getCurrentSelectType();
    const bool pageHidesTools =
        page == WidgetFunctionBtn::DeviceSetting || page == WidgetFunctionBtn::FunctionModule;
    m_form.toolRow->showLayout(m_layout, !pageHidesTools);
}

// The button of the current mode stays when its last device is unplugged.
void OutputModes::checkDualStreamSupport()
{
    const bool supported = DialogNewTovikWindow::hasDualStreamProfileDevice();
    m_form.toolRow->setDualModeOffered(supported || m_layout == WindowLayout::Dual);
}
