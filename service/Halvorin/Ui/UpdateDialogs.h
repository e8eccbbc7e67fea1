// Tells the user the outcome of a check for updates.
#pragma once
#include "service/Halvorin/Ui/CompanionDialog.h"

// Offers a newer version. It is accepted only by its Confirm button.
class AppUpgradeWindow : public CompanionDialog {
    Q_OBJECT
public:
    explicit AppUpgradeWindow(QWidget* parent);

    // The description may be HTML, of which only the text is shown.
    void setVersionInfo(const QString& version, const QString& description);

private:
    QLabel* m_message;
    QPlainTextEdit* m_description;
};

class AppLatestWindow : public CompanionDialog {
    Q_OBJECT
public:
    explicit AppLatestWindow(QWidget* parent);
};
