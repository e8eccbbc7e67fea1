// Shorthands for building the main window's widgets. The style sheet selects on their names and classes.
#pragma once
#include "ui/Texts.h"
#include <QVariant>
#include <QWidget>

namespace Controls {

template <class Widget>
Widget* style(Widget* widget, const char* name, const char* cssClass = nullptr)
{
    widget->setObjectName(name);
    widget->setAttribute(Qt::WA_StyledBackground);
    if (cssClass) widget->setProperty("cssClass", cssClass);
    return widget;
}

// A layout without margins and spacing.
template <class Layout>
Layout* flushLayout(QWidget* parent = nullptr)
{
    auto* layout = new Layout(parent);
    layout->setContentsMargins(0, 0, 0, 0);
    layout->setSpacing(0);
    return layout;
}

// The one-pixel line between two areas.
inline QWidget* line(const char* name, Qt::Orientation orientation, QWidget* parent)
{
    auto* line = style(new QWidget(parent), name, "line");
    orientation == Qt::Horizontal ? line->setFixedHeight(1) : line->setFixedWidth(1);
    return line;
}

struct Icon {
    const char* name;
    const char* cssClass; // Null when the sheet selects the icon by the name.
    const char* toolTipId;
};

// Takes the focus by Tab only, so the focus line does not stay behind after a click.
template <class Button>
Button* iconButton(const Icon& icon, QSize size, QWidget* parent)
{
    auto* button = style(new Button(parent), icon.name, icon.cssClass);
    button->setFixedSize(size);
    button->setFocusPolicy(Qt::TabFocus);
    Texts::bindToolTip(button, icon.toolTipId);
    return button;
}

} // namespace Controls
