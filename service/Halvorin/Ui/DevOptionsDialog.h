// Edits the developer settings. Only "exit on close" takes effect before the next start.
// Like all developer windows it is not translated.
#pragma once
#include "service/Halvorin/Ui/CompanionDialog.h"

class QCheckBox;
class QComboBox;

class DevOptionsDialog : public CompanionDialog {
    Q_OBJECT
public:
    explicit DevOptionsDialog(QWidget* parent);

private:
    void onSave();

    QList<QCheckBox*> m_switches;
    QComboBox* m_language;
};
