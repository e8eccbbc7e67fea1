// One button of the feature strip, 44 px square. It either selects a page or starts an action.
#pragma once
#include <QWidget>

class IPluginInterface;
class QLabel;
class QPushButton;

class WidgetFunctionBtn : public QWidget {
    Q_OBJECT
public:
    // Plug-ins use further values.
    enum FuncBtnType : int {
        Untyped = -1,
        Description = 0,
        LiveStreaming = 100,
        Plugin = 300,
        FunctionModule = 7000,
        Settings = 9900,
        DeviceSetting = 9901,
        Profile = 10100,
        Account = 10200,
        Trevikon = 10300,
    };
    Q_ENUM(FuncBtnType)

    // A built-in button with its icon and tool tip.
    explicit WidgetFunctionBtn(FuncBtnType type, QWidget* parent = nullptr);
    // The button that a plug-in describes. `plugin` must outlive it.
    explicit WidgetFunctionBtn(const IPluginInterface& plugin, QWidget* parent = nullptr);

    FuncBtnType type() const { return m_type; }
    const IPluginInterface* plugin() const { return m_plugin; } // null for a built-in button
    // The page that the button selects; null for an action. The button does not own it.
    QWidget* page() const { return m_page; }
    void setPage(QWidget* page);
    // The button's name in the user's language; empty for the description button.
    QString getDesText() const;

    // Marks a built-in button that leads to a new version, of a program or of firmware.
    void setHasNewVersion(bool hasNewVersion);
    // Emits nothing.
    void setChecked(bool checked);
    // Sets the state and emits the signals of a click.
    void forceToCheck(bool checked);

public slots:
    // Locks or unlocks the buttons that need a running scene, together with their pages.
    void onUiStateChanged(bool enable);

signals:
    void on_Checked(bool bIsCheck);
    void on_Clicked();

private:
    const FuncBtnType m_type;
    QPushButton* m_button;
    QLabel* m_newVersionDot;
    QWidget* m_page = nullptr;
    const IPluginInterface* m_plugin = nullptr;
    QString m_textId;
};
