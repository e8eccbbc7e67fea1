// The feature strip at the left of the main window: a column of buttons and, beside it, the page of the
// selected button. Buttons without a page start an action and leave the selection as it is.
//
//     strip->initFunctionKey();
//     connect(window, &MainWindow::signalDeviceChanged, strip, &FunctionController::onUiStateChanged);
//     connect(strip, &FunctionController::settingsRequested, …);
#pragma once
#include "Doldraven/FunctionWidget/WidgetFunctionBtn.h"
#include <QWidget>

class QStackedLayout;
class QVBoxLayout;
class WidgetDescription;
class WidgetDeviceSettingPage;
class WidgetProfileSetting;
class WidgetSourceSetting;

class FunctionController : public QWidget {
    Q_OBJECT
public:
    explicit FunctionController(QWidget* parent = nullptr);

    // Creates the buttons and selects the source panel, which stays locked until onUiStateChanged(true).
    // Further calls do nothing.
    void initFunctionKey();
    // Adds a button below the source panel's, unless the plug-in has one. A click opens the plug-in's dialog.
    // Call it after initFunctionKey(); `plugin` must outlive the strip.
    void addPluginButton(IPluginInterface& plugin);
    // Untyped (-1) before initFunctionKey().
    WidgetFunctionBtn::FuncBtnType getCurrentSelectType() const;
    WidgetSourceSetting* sourcePanel() const { return m_sourcePanel; }
    // This page has no button in the strip; the mode buttons drive it.
    WidgetProfileSetting* profilePanel() const { return m_profilePanel; }

    // The key "updateDualModeVertical" for the type LiveStreaming chooses which twin of a scene is edited.
    void onMainWindowPropertyChanged(int type, const QString& key, const QVariant& value);

public slots:
    void onUiStateChanged(bool enable);
    // These two forward to the source panel.
    void clearAudioList();
    void onUpdateAudioDeviceList(bool isDefault);

signals:
    void functionControllerSelectTypeChange(WidgetFunctionBtn::FuncBtnType type);
    void settingsRequested();
    void trevikonRequested();

private:
    WidgetFunctionBtn* addButton(WidgetFunctionBtn::FuncBtnType type, QWidget* page = nullptr);
    void openPluginDialog(IPluginInterface& plugin);
    void select(WidgetFunctionBtn* button);

    QVBoxLayout* m_column;
    QStackedLayout* m_pages;
    WidgetDescription* m_description;
    WidgetSourceSetting* m_sourcePanel;
    WidgetProfileSetting* m_profilePanel;
    WidgetDeviceSettingPage* m_devicePage;
    QList<WidgetFunctionBtn*> m_buttons;
    int m_deviceAreaEnd = 0; // the place in the column for the next plug-in button
    WidgetFunctionBtn* m_selected = nullptr;
};
