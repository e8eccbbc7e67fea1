#include "ui/DialogFrame.h"
#include "ui/Build.h"
#include "ui/Look.h"
#include "ui/Texts.h"
#include "ui/WindowDrag.h"
#include <QDialogButtonBox>
#include <QHeaderView>
#include <QLabel>
#include <QPushButton>

void DialogFrame::addTo(QDialog& dialog)
{
    dialog.setWindowFlag(Qt::FramelessWindowHint);
    dialog.setContentsMargins(1, 1, 1, 1); // the style sheet draws the edge
    const TitleBar titleBar = createTitleBar(&dialog);
    titleBar.title->setText(dialog.windowTitle());
    dialog.layout()->setMenuBar(titleBar.bar);
    for (const auto* box : dialog.findChildren<QDialogButtonBox*>())
        for (QAbstractButton* button : box->buttons())
            if (box->buttonRole(button) == QDialogButtonBox::AcceptRole) Look::setClass(button, "redBtn");
    for (auto* header : dialog.findChildren<QHeaderView*>()) {
        if (header->count() < 2) continue;
        header->setSectionResizeMode(QHeaderView::ResizeToContents); // Qt's widths cut the dates
        header->setSectionResizeMode(0, QHeaderView::Stretch);
    }
}

DialogFrame::TitleBar DialogFrame::createTitleBar(QDialog* dialog)
{
    auto* bar = new QWidget(dialog);
    bar->setObjectName("topWidget");
    Look::setClass(bar, "Hex1F1F1F");
    bar->setFixedHeight(34);
    new WindowDrag(bar);
    auto* row = Build::row(bar, {16, 0, 8, 0}, 8);
    auto* title = Build::add<QLabel>(row, "title");
    title->setTextFormat(Qt::PlainText);
    row->addStretch();
    auto* closeButton = Build::add<QPushButton>(row, "btnQuit", "Xbtn00");
    closeButton->setFixedSize(24, 24);
    closeButton->setFocusPolicy(Qt::NoFocus);
    closeButton->setAutoDefault(false);
    Texts::bindToolTip(closeButton, "LAB_CLOSE");
    QObject::connect(closeButton, &QPushButton::clicked, dialog, &QDialog::reject);
    return {bar, title, closeButton};
}
