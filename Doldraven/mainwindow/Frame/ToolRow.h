// The row below the title bar: output modes, preview tools, and the record and stream controls.
#pragma once
#include <QButtonGroup>
#include <QWidget>

class OnAirBar;
class QCheckBox;

class ToolRow : public QWidget {
    Q_OBJECT
public:
    explicit ToolRow(QWidget* parent = nullptr);

    OnAirBar* onAirBar() const { return m_onAirBar; }
    QCheckBox* gridSwitch() const { return m_gridSwitch; }

    // Checks the mode button of a built-in profile; none for any other. Emits nothing.
    void showProfile(const QString& profile);
    void setModesEnabled(bool enabled) { m_modes->setEnabled(enabled); }

signals:
    void profileChosen(const QString& profile);

private:
    QWidget* createModeButtons();
    QWidget* createPreviewTools();

    QButtonGroup m_modeButtons;
    QWidget* m_modes;
    QCheckBox* m_gridSwitch;
    OnAirBar* m_onAirBar;
};
