// A preview on which the user selects, moves and resizes the sources of the edited scene. The SDK draws the
// video into it; the frame of the selected source and the grid are its children and follow it by themselves.
//
// A click selects the front-most visible source, or nothing. Dragging moves it, or the selected source if
// that lies completely beneath it; dragging a corner of the selected source resizes it. Escape undoes a drag
// that is under way, and otherwise clears the selection. A double click asks to edit the source, a right
// click for its menu and Delete to remove it, as in the source list.
#pragma once
#include "Doldraven/Manager/Editors/SceneEditor.h"
#include "Doldraven/UiController/Preview/SourceGeometry.h"
#include "ui/VideoSurface.h"
#include <optional>

class DialogGrid;
class DialogPreviewRect;
class RecordToolBar;

class PreviewScreen : public VideoSurface {
    Q_OBJECT
public:
    explicit PreviewScreen(QWidget* parent = nullptr);

    // False for a screen that does not show the edited scene: it has no frame and ignores the mouse.
    void setRedRectAllowShow(bool allow);
    void setGridVisible(bool visible);
    // Shows the record bar of the selected card and returns it. After a scene switch nothing is selected:
    // then it is that of a card that records, in whichever scene, or of the front one here. Null if there is
    // none.
    RecordToolBar* showRecordBar();

public slots:
    // While true, sources keep their place and size: dragging moves a zoomed video inside its frame.
    void onDragModeToggled(bool panMode);
    // Reads the selected source's rectangle again. The scene manager's signals do this by themselves.
    void forceUpdateCurrentSelectSourceResolution();

signals:
    // Emitted before the press is handled, so a receiver may make this the edited screen.
    void pressed();
    // The user tried to pan a source that is not zoomed in.
    void panRefused();
    void editRequested(const SceneEditor& scene, const QString& deviceId);
    void removeRequested(const SceneEditor& scene, const QString& deviceId);
    void menuRequested(const QString& deviceId, const QPoint& globalPos);

protected:
    void mousePressEvent(QMouseEvent* event) override;
    void mouseMoveEvent(QMouseEvent* event) override;
    void mouseReleaseEvent(QMouseEvent* event) override;
    void mouseDoubleClickEvent(QMouseEvent* event) override;
    void contextMenuEvent(QContextMenuEvent* event) override;
    bool event(QEvent* event) override;
    void keyPressEvent(QKeyEvent* event) override;

private:
    struct Drag {
        SceneEditor scene;
        QString deviceId;
        SourceGeometry::Grip grip;
        QRect startRect;        // canvas
        QPoint pressPos;        // view; while panning, the last position that was applied
        QString clickedId = {}; // selected instead if the mouse does not move
        bool started = false;
    };

    SourceGeometry::ViewMapping mapping() const;
    SourceGeometry::Grip selectedGripAt(QPoint pos) const;
    std::optional<OrderedSourceInfo> sourceAt(QPoint pos) const;
    void pan(QPoint pos);
    void updateCursor(QPoint pos);

    DialogGrid* m_grid;
    DialogPreviewRect* m_marker;
    std::optional<Drag> m_drag;
    bool m_editable = true;
    bool m_gridVisible = false;
    bool m_panMode = false;
};
