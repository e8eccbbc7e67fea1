#include "Doldraven/mainwindow/Frame/WindowFrame.h"
#include "Doldraven/Util/Settings/Constants.h"
#include "ui/Build.h"
#include "ui/WindowDrag.h"
#include <QGridLayout>
#include <QLabel>
#include <QPushButton>

namespace {

constexpr int borderWidth = 5;
// A corner's handles reach this far along both edges beyond the corner itself.
constexpr int cornerReach = 15;

struct Handle {
    const char* name;
    Qt::Edges edges;
    Qt::CursorShape cursor;
    int row, column, columnSpan;
};

// The cells of a 5 x 5 grid whose inner 3 x 3 hold the content.
constexpr Handle handles[] = {
    {"topLeftRange", Qt::TopEdge | Qt::LeftEdge, Qt::SizeFDiagCursor, 0, 0, 2},
    {"topMiddleRange", Qt::TopEdge, Qt::SizeVerCursor, 0, 2, 1},
    {"topRightRange", Qt::TopEdge | Qt::RightEdge, Qt::SizeBDiagCursor, 0, 3, 2},
    {"middleLeftTopRange", Qt::TopEdge | Qt::LeftEdge, Qt::SizeFDiagCursor, 1, 0, 1},
    {"middleLeftMiddleRange", Qt::LeftEdge, Qt::SizeHorCursor, 2, 0, 1},
    {"middleLeftBottomRange", Qt::BottomEdge | Qt::LeftEdge, Qt::SizeBDiagCursor, 3, 0, 1},
    {"middleRightTopRange", Qt::TopEdge | Qt::RightEdge, Qt::SizeBDiagCursor, 1, 4, 1},
    {"middleRightMiddleRange", Qt::RightEdge, Qt::SizeHorCursor, 2, 4, 1},
    {"middleRightBottomRange", Qt::BottomEdge | Qt::RightEdge, Qt::SizeFDiagCursor, 3, 4, 1},
    {"bottonLeftRange", Qt::BottomEdge | Qt::LeftEdge, Qt::SizeBDiagCursor, 4, 0, 2},
    {"bottonMiddleRange", Qt::BottomEdge, Qt::SizeVerCursor, 4, 2, 1},
    {"bottonRightRange", Qt::BottomEdge | Qt::RightEdge, Qt::SizeFDiagCursor, 4, 3, 2},
};

} // namespace

WindowFrame::WindowFrame(QWidget* window) : QWidget(window), m_content(new QVBoxLayout)
{
    window->setWindowFlags(window->windowFlags() | Qt::FramelessWindowHint | Qt::WindowMinMaxButtonsHint);
    Build::style(this, "containerWidget", "Hex1F1F1F");

    auto* grid = Build::layOut<QGridLayout>(this);
    const int sizes[] = {borderWidth, cornerReach, 0, cornerReach, borderWidth};
    for (int i = 0; i < 5; ++i) {
        grid->setRowMinimumHeight(i, sizes[i]);
        grid->setColumnMinimumWidth(i, sizes[i]);
    }
    grid->setRowStretch(2, 1);
    grid->setColumnStretch(2, 1);
    for (const Handle& handle : handles) {
        auto* edge = new QWidget(this);
        edge->setObjectName(handle.name);
        edge->setCursor(handle.cursor);
        new WindowDrag(edge, handle.edges);
        m_handles << edge;
        grid->addWidget(edge, handle.row, handle.column, 1, handle.columnSpan);
    }
    grid->addLayout(m_content, 1, 1, 3, 3);

    m_titleBar = createTitleBar();
    m_content->addWidget(m_titleBar);
    m_content->addSpacing(1);

    new WindowDrag(m_titleBar);
    m_titleBar->installEventFilter(this);
    window->installEventFilter(this);
    showWindowState();
}

QWidget* WindowFrame::createTitleBar()
{
    auto* bar = Build::style(new QWidget(this), "topLayer_2", "Hex363636");
    bar->setFixedHeight(28);
    auto* row = Build::row(bar, {10, 0, 12, 0}, 16);
    row->addWidget(Build::style(new QLabel(PRODUCT_DISPLAY_NAME, bar), "label"), 1);

    const auto addButton = [&](const char* name, const char* cssClass, const char* toolTipId, auto action) {
        auto* button = Build::iconButton(name, cssClass, toolTipId);
        button->setFixedSize(24, 24);
        button->setFocusPolicy(Qt::NoFocus);           // Tab and Space would minimise a window that is on air
        button->setAttribute(Qt::WA_StyledBackground); // draws the icon twice, which gives it firm edges
        connect(button, &QPushButton::clicked, window(), action);
        row->addWidget(button);
        return button;
    };
    addButton("btnMinWIndow", "btnMinWindow", "LAB_TIP_MINIMIZE", &QWidget::showMinimized);
    m_maximize = addButton("btnMaxWindow", "btnMaxWindow", "LAB_TIP_MAXIMIZE", &QWidget::showMaximized);
    m_restore = addButton("btnNormalWindow", "btnNormalWindow", "LAB_TIP_RESTORE", &QWidget::showNormal);
    addButton("btnCloseWindow", "brnCloseWindow", "LAB_CLOSE", &QWidget::close);
    return bar;
}

void WindowFrame::showWindowState()
{
    const bool maximized = window()->isMaximized();
    m_maximize->setVisible(!maximized);
    m_restore->setVisible(maximized);
    for (QWidget* handle : m_handles) handle->setAttribute(Qt::WA_TransparentForMouseEvents, maximized);
}

bool WindowFrame::eventFilter(QObject* watched, QEvent* event)
{
    if (event->type() == QEvent::WindowStateChange) showWindowState();
    if (watched != m_titleBar || event->type() != QEvent::MouseButtonDblClick) return false;
    window()->setWindowState(window()->windowState() ^ Qt::WindowMaximized);
    return true;
}
