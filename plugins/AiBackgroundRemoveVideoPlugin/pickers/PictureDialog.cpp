#include "plugins/AiBackgroundRemoveVideoPlugin/pickers/PictureDialog.h"
#include "plugins/AiBackgroundRemoveVideoPlugin/pickers/PictureView.h"
#include "ui/Build.h"
#include <QEvent>
#include <QScrollArea>

using Build::add;

namespace {

constexpr double ZoomStep = 1.25;
constexpr double LargestZoom = 4; // times the size that fits
constexpr double Tolerance = 0.001;

} // namespace

PictureDialog::PictureDialog(PictureView* view, QWidget* parent) : FramelessDialog(parent), m_view(view)
{
    m_content = Build::column(body());
    QHBoxLayout* tools = Build::row(add<QWidget>(m_content, "toolWidget"), {8, 8, 8, 8}, 4);
    auto* left = Build::iconButton("btnLeftRotate", "groupBtn", "LAB_TAB_ROTATE_LEFT", "ic_rotate_left");
    auto* right = Build::iconButton("btnRightRotate", "groupBtn", "LAB_TAB_ROTATE_RIGHT", "ic_rotate_right");
    m_zoomIn = Build::iconButton("btnZoomIn", "groupBtn", "LAB_ZOOM_CLOSER", "ic_zoom_closer");
    m_zoomOut = Build::iconButton("btnZoomOut", "groupBtn", "LAB_ZOOM_WIDER", "ic_zoom_wider");
    for (QPushButton* tool : {left, right, m_zoomIn, m_zoomOut}) tools->addWidget(tool);
    tools->addStretch();

    m_scrollArea = add<QScrollArea>(m_content, "scrollArea");
    m_content->setStretchFactor(m_scrollArea, 1);
    m_scrollArea->setAlignment(Qt::AlignCenter);
    m_scrollArea->setFocusPolicy(Qt::NoFocus);
    m_scrollArea->setWidget(m_view);
    m_scrollArea->installEventFilter(this);

    connect(left, &QPushButton::clicked, this, [this] { turn(-90); });
    connect(right, &QPushButton::clicked, this, [this] { turn(90); });
    connect(m_zoomIn, &QPushButton::clicked, this, [this] { zoom(ZoomStep); });
    connect(m_zoomOut, &QPushButton::clicked, this, [this] { zoom(1 / ZoomStep); });
}

bool PictureDialog::eventFilter(QObject* watched, QEvent* event)
{
    if (watched == m_scrollArea && event->type() == QEvent::Resize) applyZoom(true);
    return FramelessDialog::eventFilter(watched, event);
}

void PictureDialog::turn(int degrees)
{
    m_rotation = (m_rotation + degrees + 360) % 360;
    m_view->setRotation(m_rotation);
    applyZoom(true);
}

void PictureDialog::zoom(double factor)
{
    m_zoom *= factor;
    applyZoom(false);
}

void PictureDialog::applyZoom(bool keepFit)
{
    const QSizeF picture = m_view->pictureSize();
    // Does not depend on whether the scroll bars are shown.
    const QSizeF room = m_scrollArea->maximumViewportSize();
    if (picture.isEmpty() || room.isEmpty()) return;

    const double fit = std::min(room.width() / picture.width(), room.height() / picture.height());
    if (keepFit && std::abs(m_zoom - m_fitZoom) < Tolerance) m_zoom = fit;
    m_fitZoom = fit;
    m_zoom = std::clamp(m_zoom, fit, LargestZoom * fit);
    m_zoomOut->setEnabled(m_zoom > fit + Tolerance);
    m_zoomIn->setEnabled(m_zoom < LargestZoom * fit - Tolerance);

    // What is in the middle stays there.
    const QWidget& viewport = *m_scrollArea->viewport();
    const QPointF middle = m_view->mapFrom(&viewport, QRectF(viewport.rect()).center());
    const double change = m_view->width() > 0 ? picture.width() * m_zoom / m_view->width() : 1;
    m_view->resize((picture * m_zoom).toSize());
    m_scrollArea->ensureVisible(qRound(middle.x() * change), qRound(middle.y() * change),
                                viewport.width() / 2, viewport.height() / 2);
}
