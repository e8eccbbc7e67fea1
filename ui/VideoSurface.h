// A native window that the SDK draws video into. It is black while nothing draws.
//
//   graph->addPreview(surface->handle(), previewId);
//
// Mouse and key events arrive as on any widget. Remove the preview before the surface is destroyed or moved
// to another top-level window. Ordinary widgets cannot be shown above it: use a PreviewOverlay.
#pragma once
#include "platform/api.h"
#include <QWidget>
#include <cstdint>

class VC_API VideoSurface : public QWidget {
    Q_OBJECT
public:
    explicit VideoSurface(QWidget* parent = nullptr);

    // The X11 window id. The window exists on the server when this returns.
    std::uint64_t handle();
    // Erases the last frame; call it after removing the preview.
    void clear();
    // While off, the last frame stays where an overlay uncovers it, until the next frame comes.
    void setErasing(bool on);

    QPaintEngine* paintEngine() const override { return nullptr; }

signals:
    void resized(const QSize& size);

protected:
    bool event(QEvent* event) override;
};
