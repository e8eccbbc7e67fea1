#include "ui/Build.h"
#include <QCheckBox>

namespace {

// It takes the width that the rest of the row leaves, and wraps.
QLabel* addRowName(QHBoxLayout* row)
{
    auto* name = Build::add<QLabel>(row, {}, "rowName");
    name->setWordWrap(true);
    row->setStretchFactor(name, 1);
    return name;
}

} // namespace

QLabel* Build::addPlainText(QBoxLayout* layout, const QString& objectName, const char* cssClass)
{
    auto* label = add<QLabel>(layout, objectName, cssClass);
    label->setTextFormat(Qt::PlainText);
    label->setWordWrap(true);
    return label;
}

QLabel* Build::addValue(QBoxLayout* layout, const QString& name)
{
    QHBoxLayout* line = row(add<QWidget>(layout, {}), {}, 8);
    addRowName(line)->setText(name);
    return add<QLabel>(line, {}, "groupTitle");
}

QPushButton* Build::addButton(QBoxLayout* layout, const QString& objectName, const QString& textId,
                              const char* cssClass)
{
    auto* button = add<QPushButton>(layout, objectName, cssClass);
    button->setFixedHeight(controlHeight);
    button->setAutoDefault(false);
    Texts::bind(button, textId);
    return button;
}

QLabel* Build::addField(QBoxLayout* layout, const QString& nameId, QWidget* field, int stretch)
{
    auto* name = new QLabel;
    Look::setClass(name, "fieldName");
    Texts::bind(name, nameId);
    name->setBuddy(field);
    if (field->sizePolicy().verticalPolicy() == QSizePolicy::Fixed) field->setFixedHeight(controlHeight);

    auto* column = new QVBoxLayout;
    column->setSpacing(6);
    column->addWidget(name);
    column->addWidget(field);
    layout->addLayout(column, stretch);
    return name;
}

QCheckBox* Build::addSwitch(QBoxLayout* layout, const QString& objectName, const QString& nameId)
{
    auto* container = add<QWidget>(layout, {});
    container->setMinimumHeight(controlHeight);
    QHBoxLayout* line = row(container, {}, 8);
    QLabel* name = addRowName(line);
    Texts::bind(name, nameId);
    auto* toggle = add<QCheckBox>(line, objectName, "1");
    toggle->setFixedSize(40, 22); // without the space for a text
    toggle->setFocusPolicy(Qt::TabFocus);
    name->setBuddy(toggle);
    return toggle;
}
