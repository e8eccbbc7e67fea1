#include "ui/FramelessDialog.h"
#include "ui/Build.h"
#include "ui/DialogFrame.h"
#include "ui/Texts.h"
#include <QKeyEvent>
#include <QLabel>
#include <QPushButton>
#include <QScreen>

namespace {

// Top and left win, so that the title bar stays within reach.
QRect inside(const QRect& screen, QRect place)
{
    place.moveLeft(std::max(screen.left(), std::min(place.left(), screen.right() + 1 - place.width())));
    place.moveTop(std::max(screen.top(), std::min(place.top(), screen.bottom() + 1 - place.height())));
    return place;
}

} // namespace

FramelessDialog::FramelessDialog(QWidget* parent) : QDialog(parent)
{
    setWindowFlag(Qt::FramelessWindowHint);
    auto* frame =
        Build::column(Build::add<QWidget>(Build::column(this), "content", "Hex868686"), {1, 1, 1, 1});

    const DialogFrame::TitleBar titleBar = DialogFrame::createTitleBar(this);
    m_titleBar = titleBar.bar;
    m_title = titleBar.title;
    m_closeButton = titleBar.closeButton;
    frame->addWidget(m_titleBar);

    m_body = Build::add<QWidget>(frame, "body", "Hex272727");
    frame->setStretchFactor(m_body, 1);
    m_buttonRow = Build::add<QWidget>(frame, "buttonRow", "Hex272727");
    Build::row(m_buttonRow, {16, 0, 16, 16}, 16)->addStretch();
    m_buttonRow->hide();
}

void FramelessDialog::setTitle(const QString& title)
{
    m_titleId.clear();
    m_title->setText(title);
    setWindowTitle(title);
}

void FramelessDialog::setTitleId(const QString& id)
{
    setTitle(uiText(id));
    m_titleId = id;
}

void FramelessDialog::setCloseButtonVisible(bool visible)
{
    m_closeButton->setVisible(visible);
}

QPushButton* FramelessDialog::addButton(const QString& objectName, const QString& textId, ButtonRole role)
{
    auto* row = static_cast<QBoxLayout*>(m_buttonRow->layout());
    auto* button = Build::add<QPushButton>(row, objectName, role == Primary ? "redBtn" : "normalBtn");
    button->setMinimumSize(110, 32);
    button->setDefault(role == Primary);
    if (!textId.isEmpty()) Texts::bind(button, textId);
    m_buttonRow->show();
    return button;
}

// Of the buttons, Qt serves only those that can become the default. On any other one, such as "Cancel", Enter
// would press the primary button.
void FramelessDialog::keyPressEvent(QKeyEvent* event)
{
    const bool isEnter = event->key() == Qt::Key_Return || event->key() == Qt::Key_Enter;
    auto* button = qobject_cast<QPushButton*>(focusWidget());
    if (isEnter && button && !button->autoDefault()) return button->click();
    QDialog::keyPressEvent(event);
}

void FramelessDialog::centerOver(QWidget* window, const QWidget* over)
{
    const QWidget* anchor = over ? over->window() : nullptr;
    const bool shown = anchor && anchor->isVisible() && !anchor->isMinimized();
    const QRect screen = (shown ? anchor : window)->screen()->availableGeometry();
    if (const QSize fitting = window->size().boundedTo(screen.size()); fitting != window->size()) {
        window->setMinimumSize(window->minimumSize().boundedTo(fitting));
        window->resize(fitting);
    }
    QRect place = window->rect();
    place.moveCenter(shown ? anchor->geometry().center() : screen.center());
    place = inside(screen, place);
    if (window->pos() != place.topLeft() || !window->testAttribute(Qt::WA_Moved))
        window->move(place.topLeft());
}

void FramelessDialog::place()
{
    centerOver(this, m_neighbour ? m_neighbour.get() : parentWidget());
    if (!m_neighbour) return;
    constexpr int gap = 8;
    const QRect screen = m_neighbour->screen()->availableGeometry(), other = m_neighbour->geometry();
    const QRect centre = geometry();
    // On a small screen an overlap at the left covers the neighbour's buttons last.
    std::array places{centre, centre, centre, centre};
    places[0].moveRight(other.left() - gap);
    places[1].moveLeft(other.right() + gap);
    places[2].moveTop(other.bottom() + gap);
    places[3].moveBottom(other.top() - gap);
    for (QRect& place : places) place = inside(screen, place);
    move(std::ranges::min_element(places, {}, [&](const QRect& place) {
             const QRect covered = place & other;
             return covered.width() * covered.height();
         })->topLeft());
}

void FramelessDialog::changeEvent(QEvent* event)
{
    QDialog::changeEvent(event);
    if (event->type() != QEvent::LanguageChange) return;
    if (!m_titleId.isEmpty()) setTitleId(QString(m_titleId));
    retranslate();
}

// Places the dialog before its native window exists. If that window is moved while the window manager adopts
// it, Qt can be left with a wrong position, and popups then open in the wrong place.
void FramelessDialog::setVisible(bool visible)
{
    if (visible && !isVisible() && m_centerOnShow) {
        ensurePolished();
        layout()->activate();
        if (!testAttribute(Qt::WA_Resized)) {
            adjustSize();
            setAttribute(Qt::WA_Resized, false);
        }
        place();
    }
    QDialog::setVisible(visible);
}

void FramelessDialog::showEvent(QShowEvent* event)
{
    // A subclass may have changed the size in its own showEvent().
    if (m_centerOnShow && !event->spontaneous()) place();
    QDialog::showEvent(event);
}
