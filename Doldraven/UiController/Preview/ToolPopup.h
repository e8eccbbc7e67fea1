// The base of the popups below the preview tools: a title, a restore button and a body that edits the
// selected source. It follows the selection, and says so when there is none. A click elsewhere closes it.
#pragma once
#include <QDialog>

class QLabel;
class QPushButton;
class QVBoxLayout;

class ToolPopup : public QDialog {
    Q_OBJECT
public:
    void popUpBelow(QWidget* tool);

signals:
    void visibleChanged(bool visible);

protected:
    ToolPopup(const char* objectName, const char* titleId, int width, QWidget* parent);

    QVBoxLayout* body() const { return m_bodyLayout; }
    QPushButton* restoreButton() const { return m_restore; }
    // For a popup whose body makes sense without a selected source.
    void setNeedsSelection(bool needs) { m_needsSelection = needs; }

    // Shows the selected source's values without applying them.
    virtual void dialogUpdateUi() {}
    virtual void restoreDefaults() = 0;

    void showEvent(QShowEvent* event) override;
    void hideEvent(QHideEvent* event) override;
    void mousePressEvent(QMouseEvent* event) override;

private:
    void followSelection();

    QPushButton* m_restore;
    QVBoxLayout* m_bodyLayout;
    QLabel* m_noSelection;
    QWidget* m_tool = nullptr;
    bool m_needsSelection = true;
};
