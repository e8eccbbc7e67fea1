// Builds the widgets of the message box. Only MessageDialog uses this.
#pragma once
#include "ui/MessageDialog.h"
#include <array>

class QCheckBox;
class QLineEdit;
class QProgressBar;
class StatusTable;
class WaitingCircle;

struct MessageDialog::Form {
    explicit Form(MessageDialog& dialog);

    QWidget* textPage;
    std::array<QLabel*, 3> lines;

    QWidget* checkBoxPage;
    std::array<QLabel*, 3> checkBoxLines;
    QCheckBox* checkBox;

    QWidget* progressPage;
    QLabel* progressText;
    QProgressBar* progressBar;

    QWidget* linkPage;
    QLabel* linkText;
    QPushButton* linkButton;

    QWidget* sdCardPage;
    QLabel* sdCardText;
    QLabel* sdCardWarning;
    QCheckBox* sdCardCheckBox;

    QWidget* inputPage;
    QLabel* inputTitle;
    QLineEdit* input;

    QWidget* waitingPage;
    WaitingCircle* waitingCircle;
    QLabel* waitingText;

    QWidget* tablePage;
    QLabel* aboveTable;
    StatusTable* table;
    QLabel* belowTable;

    QPushButton* tryButton;
    QPushButton* primaryButton;
    QPushButton* cancelButton;

    // Hides the current page and shows this one.
    void showPage(QWidget* page);

private:
    QWidget* m_currentPage = nullptr;
};
