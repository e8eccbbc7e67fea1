#include "service/Halvorin/Ui/CompanionDialog.h"
#include <QLabel>
#include <QLineEdit>
#include <QPlainTextEdit>
#include <QPushButton>

using Build::controlHeight;

void CompanionDialog::present()
{
    showNormal();
    raise();
    activateWindow();
}

void CompanionDialog::makeStandalone()
{
    setWindowFlags(Qt::Window | Qt::FramelessWindowHint);
    setCenterOnShow(false);
    centerOver(this, nullptr);
}

void CompanionDialog::makeResizable(const QSize& initialSize)
{
    setSizeGripEnabled(true);
    resize(initialSize);
}

QVBoxLayout* CompanionDialog::bodyColumn(int spacing)
{
    return Build::column(body(), {16, 16, 16, 16}, spacing);
}

QPushButton* CompanionDialog::addTextButton(const QString& name, const QString& text, ButtonRole role)
{
    QPushButton* button = addButton(name, {}, role);
    button->setText(text);
    button->setAutoDefault(role == Primary);
    button->setFocusPolicy(Qt::TabFocus);
    return button;
}

QHBoxLayout* CompanionDialog::addRow(QBoxLayout* layout, int spacing)
{
    auto* row = new QHBoxLayout;
    row->setSpacing(spacing);
    layout->addLayout(row);
    return row;
}

QLabel* CompanionDialog::addLabel(QBoxLayout* layout, const QString& name, const QString& text,
                                  const char* cssClass)
{
    auto* label = Build::add<QLabel>(layout, name, cssClass);
    label->setTextFormat(Qt::PlainText);
    label->setText(text);
    return label;
}

QLabel* CompanionDialog::addCaption(QBoxLayout* layout, const QString& name, const QString& text)
{
    return addLabel(layout, name, text, "groupTitle");
}

QLineEdit* CompanionDialog::addField(QBoxLayout* layout, const QString& name, const QString& text)
{
    auto* field = Build::add<QLineEdit>(layout, name);
    field->setFixedHeight(controlHeight);
    field->setText(text);
    return field;
}

QPushButton* CompanionDialog::addPushButton(QBoxLayout* layout, const QString& name, const QString& text)
{
    auto* button = Build::add<QPushButton>(layout, name, "normalBtn");
    button->setMinimumHeight(controlHeight);
    button->setText(text);
    button->setAutoDefault(false);
    button->setFocusPolicy(Qt::TabFocus);
    return button;
}

QPushButton* CompanionDialog::addIconButton(QBoxLayout* layout, const QString& name, const QIcon& icon)
{
    auto* button = Build::add<QPushButton>(layout, name);
    button->setFixedSize(controlHeight, controlHeight);
    button->setIcon(icon);
    button->setIconSize({20, 20});
    button->setAutoDefault(false);
    button->setFocusPolicy(Qt::TabFocus);
    return button;
}

QPlainTextEdit* CompanionDialog::addCodeView(QBoxLayout* layout, const QString& name)
{
    auto* view = Build::add<QPlainTextEdit>(layout, name, "companionCode");
    view->setReadOnly(true);
    view->setFocusPolicy(Qt::ClickFocus);
    return view;
}
