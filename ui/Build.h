// Builds forms in code: their layouts, and the labels, buttons and fields that most of them consist of.
//
//   QVBoxLayout* column = Build::column(this, {16, 16, 16, 16}, 12);
//   Build::addText(column, "effectLabel", "LAB_SENSITIVITY");
//   connect(Build::addButton(column, "btnRefocus", "LAB_RE_FOCUS"), &QPushButton::clicked, …);
//
// The style sheet selects on the names and classes. Texts that are given by their id follow the language.
#pragma once
#include "platform/api.h"
#include "ui/Look.h"
#include "ui/Texts.h"
#include <QBoxLayout>
#include <QLabel>
#include <QPushButton>

class QCheckBox;

namespace Build {

// Of buttons and fields
inline constexpr int controlHeight = 32;

// ---- Layouts and plain widgets

template <class Layout>
Layout* layOut(QWidget* widget, const QMargins& margins = {}, int spacing = 0)
{
    auto* layout = new Layout(widget);
    layout->setContentsMargins(margins);
    layout->setSpacing(spacing);
    return layout;
}

inline QVBoxLayout* column(QWidget* widget, const QMargins& margins = {}, int spacing = 0)
{
    return layOut<QVBoxLayout>(widget, margins, spacing);
}

inline QHBoxLayout* row(QWidget* widget, const QMargins& margins = {}, int spacing = 0)
{
    return layOut<QHBoxLayout>(widget, margins, spacing);
}

// Creates a named widget at the end of a layout, which must already belong to a widget.
template <class Widget>
Widget* add(QBoxLayout* layout, const QString& objectName, const char* cssClass = nullptr)
{
    auto* widget = new Widget(layout->parentWidget());
    widget->setObjectName(objectName);
    if (cssClass) widget->setProperty("cssClass", QString::fromLatin1(cssClass));
    layout->addWidget(widget);
    return widget;
}

// Names a widget that exists, and lets the style sheet draw its background.
template <class Widget>
Widget* style(Widget* widget, const QString& objectName, const char* cssClass = nullptr)
{
    widget->setObjectName(objectName);
    widget->setAttribute(Qt::WA_StyledBackground);
    if (cssClass) widget->setProperty("cssClass", QString::fromLatin1(cssClass));
    return widget;
}

// What is below stays where it is when the widget is hidden or shown. Error lines need this: they change
// while a click on the next control takes the focus from the field.
inline void keepPlace(QWidget* widget)
{
    QSizePolicy policy = widget->sizePolicy();
    policy.setRetainSizeWhenHidden(true);
    widget->setSizePolicy(policy);
}

// ---- Labels

// Adds a label whose text wraps.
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
VC_API QLabel* addPlainText(QBoxLayout* layout, const QString& objectName, const char* cssClass = nullptr);

// Adds a row with a name at the left and a value at the right, whose label is returned.
VC_API QLabel* addValue(QBoxLayout* layout, const QString& name);

// ---- Controls

// Adds a button with a text. Return presses it only if it has the focus.
VC_API QPushButton* addButton(QBoxLayout* layout, const QString& objectName, const QString& textId,
                              const char* cssClass = "normalBtn");

// A square button that shows only an icon; its tool tip says what it does. Without a name for the icon, the
// style sheet chooses it. Only Tab gives it the focus, so that the focus line does not stay behind after a
// click.
template <class Button = QPushButton>
Button* iconButton(const QString& objectName, const char* cssClass, const QString& toolTipId,
                   const QString& icon = {})
{
    auto* button = new Button;
    button->setObjectName(objectName);
    button->setFixedSize(controlHeight, controlHeight);
    button->setFocusPolicy(Qt::TabFocus);
    if constexpr (std::is_base_of_v<QPushButton, Button>) button->setAutoDefault(false);
    if (!icon.isEmpty()) {
        button->setIcon(Look::icon(icon));
        button->setIconSize({20, 20});
    }
    if (cssClass) button->setProperty("cssClass", QString::fromLatin1(cssClass));
    Texts::bindToolTip(button, toolTipId);
    return button;
}

// Adds `field` below a label with its name, which is returned.
VC_API QLabel* addField(QBoxLayout* layout, const QString& nameId, QWidget* field, int stretch = 0);

// Adds a row with a name at the left and a switch at the right.
VC_API QCheckBox* addSwitch(QBoxLayout* layout, const QString& objectName, const QString& nameId);

} // namespace Build
