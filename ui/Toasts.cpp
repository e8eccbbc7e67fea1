#include "ui/Toasts.h"
#include "ui/Build.h"
#include "ui/Texts.h"
#include <QLabel>

namespace {
constexpr QSize smallestSize(439, 60);
}

Toast::Toast(int durationMs, int freeWidth, QWidget* parent)
    : QDialog(parent,
              Qt::Tool | Qt::FramelessWindowHint | Qt::NoDropShadowWindowHint | Qt::WindowDoesNotAcceptFocus),
      m_freeWidth(freeWidth)
{
    setAttribute(Qt::WA_ShowWithoutActivating);
    setFixedSize(smallestSize);
    auto* border = Build::add<QWidget>(Build::column(this), "borderWidget");
    m_inner = Build::add<QWidget>(Build::column(border, {1, 1, 1, 1}), "innerWidget");
    Build::row(m_inner, {8, 8, 8, 8}, 8)->setAlignment(Qt::AlignCenter);
    m_hideTimer.setSingleShot(true);
    m_hideTimer.setInterval(durationMs);
    connect(&m_hideTimer, &QTimer::timeout, this, &QWidget::hide);
}

QLabel* Toast::addLabel(const QString& objectName)
{
    auto* label = Build::add<QLabel>(static_cast<QBoxLayout*>(m_inner->layout()), objectName);
    label->setTextFormat(Qt::PlainText);
    return label;
}

void Toast::updateSize()
{
    ensurePolished();
    double textWidth = 0;
    for (const QLabel* label : m_inner->findChildren<QLabel*>())
        textWidth += QFontMetricsF(label->font()).horizontalAdvance(label->text());
    setFixedWidth(smallestSize.width() + std::max(0, static_cast<int>(textWidth - m_freeWidth)));
}

void Toast::popUp()
{
    // They share one place above the window's bottom edge.
    if (parent())
        for (Toast* other : parent()->findChildren<Toast*>(Qt::FindDirectChildrenOnly))
            if (other != this) other->hide();
    m_hideTimer.start();
    show();
}

DialogToast::DialogToast(QWidget* parent) : Toast(5500, 405, parent), m_label(addLabel("label"))
{
    setObjectName("DialogToast");
}

void DialogToast::setDesText(const QString& text)
{
    m_label->setText(text);
    updateSize();
}

void DialogToast::showToast(int nId)
{
    m_nToastId = nId;
    popUp();
}

void DialogToast::hideToast(int nId)
{
    if (nId == m_nToastId) hide();
}

DialogMsgForSnapshot::DialogMsgForSnapshot(QWidget* parent) : Toast(5100, 330, parent)
{
    setObjectName("DialogMsgForSnapshot");
    Texts::bind(addLabel("label"), "LAB_TXT_SAVE_PATH");
    m_path = addLabel("path");
    Texts::onLanguageChange(this, [this] { updateSize(); });
}

void DialogMsgForSnapshot::setPath(const QString& path)
{
    m_path->setText(path);
    updateSize();
}

void DialogMsgForSnapshot::showToast()
{
    popUp();
}
