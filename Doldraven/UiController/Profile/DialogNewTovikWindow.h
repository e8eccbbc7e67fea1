// The new-profile wizard: the user picks the kind of a profile and, except at the first start, its name.
//
//   DialogNewTovikWindow wizard(parent);
//   wizard.setCompactLayout(false);
//   if (wizard.exec() == QDialog::Accepted) settings->setCurrentProfile(wizard.m_strProfileName);
//
// Only OK accepts; Cancel, Escape and closing the window reject. The wizard stores nothing. At the first
// start there is no Cancel, and Escape does nothing: without a profile the program would end.
#pragma once
#include "Doldraven/Util/Settings/Profiles.h"
#include "ui/FramelessDialog.h"

class QLineEdit;
class QListWidget;

class DialogNewTovikWindow : public FramelessDialog {
    Q_OBJECT
public:
    explicit DialogNewTovikWindow(QWidget* parent = nullptr);

    // true (the default) asks for a name and offers Cancel. false is for the first start: the result is the
    // built-in profile of the chosen kind.
    void setCompactLayout(bool askForName);
    // The names that are taken.
    void setExistText(const QStringList& names);
    // The dual-stream mode is offered only while this is true.
    static bool hasDualStreamProfileDevice();
    // Empties the name field and the result, for another run.
    void resetPage();

    ProfileUiMode getLastSelectMode() const;
    // The result of an accepted run.
    QString m_strProfileName;

    void accept() override;

protected:
    void keyPressEvent(QKeyEvent* event) override;

private:
    void setDualModeAvailable(bool available);
    QWidget* createNameArea();
    QLayout* createButtons();
    void updateOkButton();

    QListWidget* m_kinds;
    QWidget* m_nameArea;
    QLineEdit* m_name;
    QLabel* m_nameError;
    QPushButton* m_ok;
    QPushButton* m_cancel;
    QStringList m_listExistText;
    bool m_askForName = true;
};
