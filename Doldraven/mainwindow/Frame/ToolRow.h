// The row below the title bar: output modes, preview tools, and the record and stream controls.
#pragma once
#include "Doldraven/mainwindow/Modes/WindowLayout.h"
#include <QButtonGroup>
#include <QWidget>

class OnAirBar;
class QCheckBox;
class QPushButton;

class ToolRow : public QWidget {
    Q_OBJECT
public:
    struct Tools {
        // These four open a popup. A click does not toggle them; their controller sets their state.
        QCheckBox* dragMode;
        QCheckBox* zoom;
        QCheckBox* transform;
        QCheckBox* fillMode;

        QCheckBox* director;
        QPushButton* previewWindow;
        QPushButton* fullScreen;
        QCheckBox* grid;
    };

    explicit ToolRow(QWidget* parent = nullptr);

    OnAirBar* onAirBar() const { return m_onAirBar; }
    const Tools& tools() const { return m_tools; }

    // Checks the mode button of a built-in profile; none for any other. Emits nothing.
    void showProfile(const QString& profile);
    // Shows the controls that belong to a layout, with or without the preview tools. The bar with the record
    // and stream buttons always stays, so that what is on air can be stopped.
    void showLayout(WindowLayout layout, bool withTools);
    void setDualModeOffered(bool offered);
    void setModesEnabled(bool enabled) { m_modes->setEnabled(enabled); }
    void setToolsEnabled(bool enabled) { m_toolStrip->setEnabled(enabled); }

signals:
    void profileChosen(const QString& profile);

private:
    QWidget* createModeButtons();
    QWidget* createPreviewTools();

    QButtonGroup m_modeButtons;
    QWidget* m_modes;
    QWidget* m_dualSeparator = nullptr;
    QWidget* m_toolStrip;
    Tools m_tools{};
    OnAirBar* m_onAirBar;
};
