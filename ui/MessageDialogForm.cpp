#include "ui/MessageDialogForm.h"
#include "ui/Build.h"
#include "ui/StatusTable.h"
#include "ui/Texts.h"
#include "ui/widgets/WaitingCircle.h"
#include <QCheckBox>
#include <QLabel>
#include <QLineEdit>
#include <QProgressBar>
#include <QPushButton>

using Build::addPlainText;

namespace {

QBoxLayout* addPage(QBoxLayout* pages, const QString& name, QWidget*& page)
{
    page = Build::add<QWidget>(pages, name);
    page->hide();
    return Build::column(page, {}, 8);
}

std::array<QLabel*, 3> addLines(QBoxLayout* layout, const QString& prefix)
{
    return {addPlainText(layout, prefix + "00"), addPlainText(layout, prefix + "01", "detail"),
            addPlainText(layout, prefix + "02", "detail")};
}

} // namespace

MessageDialog::Form::Form(MessageDialog& dialog)
{
    QBoxLayout* pages = Build::column(dialog.body(), {16, 16, 16, 16});

    QBoxLayout* page = addPage(pages, "textOnly", textPage);
    lines = addLines(page, "text");
    page->addStretch();

    page = addPage(pages, "textWithCheckBox", checkBoxPage);
    checkBoxLines = addLines(page, "label_");
    page->addStretch();
    checkBox = Build::add<QCheckBox>(page, "checkBox");
    Texts::bind(checkBox, "LAB_REMINDERS");

    page = addPage(pages, "progressBar", progressPage);
    QBoxLayout* row = Build::row(Build::add<QWidget>(page, "progressRow"), {}, 4);
    progressText = addPlainText(row, "labelProgressPageText");
    row->setStretchFactor(progressText, 1);
    auto* percent = Build::add<QLabel>(row, "labelProgressPageValue", "detail");
    Build::add<QLabel>(row, "label_5", "detail")->setText("%");
    progressBar = Build::add<QProgressBar>(page, "progressBar_2");
    progressBar->setTextVisible(false);
    QObject::connect(progressBar, &QProgressBar::valueChanged, percent, qOverload<int>(&QLabel::setNum));
    progressBar->setValue(0);
    page->addStretch();

    page = addPage(pages, "textWithLink", linkPage);
    linkText = addPlainText(page, "lbText1");
    page->addStretch();
    linkButton = Build::add<QPushButton>(page, "btnLink_3");
    page->setAlignment(linkButton, Qt::AlignRight);
    linkButton->setFixedHeight(32);
    linkButton->setAutoDefault(false);
    linkButton->hide();

    page = addPage(pages, "txtWithTwoChecbox", sdCardPage);
    sdCardText = addPlainText(page, "label_content");
    Texts::bind(sdCardText, "LAB_SYNC_SOURSE_RECORD_TO_SD_CARD");
    sdCardWarning = addPlainText(page, "error_label", "errorLabel");
    Texts::bind(sdCardWarning, "LAB_MSG_PLZ_INSERT_SD_CARD");
    page->addStretch();
    sdCardCheckBox = Build::add<QCheckBox>(page, "checkBox_2");
    Texts::bind(sdCardCheckBox, "LAB_DONT_REMIND_ME_AGAIN");

    page = addPage(pages, "textInput", inputPage);
    inputTitle = addPlainText(page, "label");
    input = Build::add<QLineEdit>(page, "msgLineEdit");
    input->setFixedHeight(32);
    page->addStretch();

    page = addPage(pages, "textWaiting", waitingPage);
    row = Build::row(Build::add<QWidget>(page, "waitingRow"), {}, 12);
    waitingCircle = Build::add<WaitingCircle>(row, "labelLoading");
    waitingText = addPlainText(row, "labelWaitting");

    page = addPage(pages, "tabTableWidget", tablePage);
    aboveTable = addPlainText(page, "lbTable");
    table = Build::add<StatusTable>(page, "tableWidget");
    belowTable = addPlainText(page, "lbBottom", "detail");
    aboveTable->hide();
    belowTable->hide();

    tryButton = dialog.addButton("btnTry", "LAB_TRY_AGAIN");
    primaryButton = dialog.addButton("btnRed", "LAB_OK", Primary);
    cancelButton = dialog.addButton("btnCancel", "LAB_BTN_CANCEL");
    tryButton->hide();
    showPage(textPage);
}

void MessageDialog::Form::showPage(QWidget* page)
{
    if (m_currentPage) m_currentPage->hide();
    m_currentPage = page;
    page->show();
}
