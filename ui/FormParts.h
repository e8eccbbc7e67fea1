// The labels and buttons that most forms consist of.
//
//   Build::addText(column, "effectLabel", "LAB_SENSITIVITY");
//   connect(Build::addButton(column, "btnRefocus", "LAB_RE_FOCUS"), &QPushButton::clicked, …);
#pragma once
#include "ui/Build.h"
#include "ui/Texts.h"
#include <QLabel>
#include <QPushButton>

namespace Build {

// Adds a label whose text wraps and follows the language.
template <class Label = QLabel>
Label* addText(QBoxLayout* layout, const char* cssClass, const QString& textId,
               const QString& objectName = {})
{
    auto* label = add<Label>(layout, objectName, cssClass);
    label->setWordWrap(true);
    Texts::bind(label, textId);
    return label;
}

// Adds a label that wraps and shows its text as it is, even if it looks like HTML.
inline QLabel* addPlainText(QBoxLayout* layout, const QString& objectName, const char* cssClass = nullptr)
{
    auto* label = add<QLabel>(layout, objectName, cssClass);
    label->setTextFormat(Qt::PlainText);
    label->setWordWrap(true);
    return label;
}

// Adds a button of the usual height, whose text follows the language. Return does not press it.
inline QPushButton* addButton(QBoxLayout* layout, const QString& objectName, const QString& textId,
                              const char* cssClass = "normalBtn")
{
    auto* button = add<QPushButton>(layout, objectName, cssClass);
    button->setFixedHeight(32);
    button->setAutoDefault(false);
    Texts::bind(button, textId);
    return button;
}

} // namespace Build
