#include "service/Halvorin/Ui/UpdateDialogs.h"
#include "ui/Look.h"
#include "ui/PlainText.h"
#include <QLabel>
#include <QPlainTextEdit>
#include <QPushButton>

AppUpgradeWindow::AppUpgradeWindow(QWidget* parent) : CompanionDialog(parent)
{
    setTitle(tr("DESKTOP_UPDATE_CONFIRMATION"));
    setFixedSize(500, 412);
    QVBoxLayout* column = bodyColumn();
    m_message = addLabel(column, "labelMessage", {}, nullptr);
    m_message->setWordWrap(true);
    column->addSpacing(8);
    addCaption(column, "labelTitle_2", tr("DESKTOP_DESCRIPTION"));
    m_description = addCodeView(column, "txtDescription");
    Look::setClass(m_description, "companionText");
    m_description->setContextMenuPolicy(Qt::NoContextMenu);
    connect(addTextButton("btnOk", tr("DESKTOP_OK"), Primary), &QPushButton::clicked, this, &QDialog::accept);
    connect(addTextButton("btnCancle", tr("DESKTOP_CANCEL")), &QPushButton::clicked, this, &QDialog::reject);
    setFocus();
}

void AppUpgradeWindow::setVersionInfo(const QString& version, const QString& description)
{
    m_message->setText(tr("DESKTOP_UPDATE_CONFIRMATION_MSG") + "\n\n" + tr("DESKTOP_VERSION") + ' ' +
                       version);
    m_description->setPlainText(plainText(description));
}

AppLatestWindow::AppLatestWindow(QWidget* parent) : CompanionDialog(parent)
{
    setTitle(tr("DESKTOP_NO_UPDATE_REQUIRED"));
    setFixedSize(320, 180);
    setCloseButtonVisible(false);
    QVBoxLayout* column = bodyColumn();
    addLabel(column, "labelMessage", tr("DESKTOP_LASTEST_VER_MSG"), nullptr)->setWordWrap(true);
    column->addStretch();
    connect(addTextButton("btnOk", tr("DESKTOP_OK"), Primary), &QPushButton::clicked, this, &QDialog::accept);
    setFocus();
}
