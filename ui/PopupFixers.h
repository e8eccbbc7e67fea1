// Event filters that keep popups directly below their control. None of them consumes a click or key.
#pragma once
#include "platform/api.h"
#include <QLabel>
#include <QProxyStyle>
#include <QTimer>

// Install on a menu whose parent is the control that opens it. Where the screen ends, it opens upwards.
class VC_API MenuPosFixerEventFilter : public QObject {
public:
    using QObject::QObject;
    bool eventFilter(QObject* watched, QEvent* event) override;
};

// Install on the popup container of a combo box, which is view()->parentWidget().
using CbbPosFixerEventFilter = MenuPosFixerEventFilter;

// Install on the application: it shows the tool tips of all widgets below them, for up to six seconds.
class VC_API ToolTipPosFixerEventFilter : public QLabel {
public:
    ToolTipPosFixerEventFilter();
    bool eventFilter(QObject* watched, QEvent* event) override;

private:
    QTimer m_hideTimer;
};

// Makes a left click move a slider straight to the clicked position. Look::apply() uses it for all sliders.
class VC_API clickPositionSliderStyle : public QProxyStyle {
public:
    using QProxyStyle::QProxyStyle;
    int styleHint(StyleHint hint, const QStyleOption* option, const QWidget* widget,
                  QStyleHintReturn* returnData) const override;
};
