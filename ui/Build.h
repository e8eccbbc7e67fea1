// Shorthands for building forms in code.
#pragma once
#include <QBoxLayout>
#include <QVariant>
#include <QWidget>

namespace Build {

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

template <class Layout>
Layout* layOut(QWidget* widget, const QMargins& margins, int spacing)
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

} // namespace Build
