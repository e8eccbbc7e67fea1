// The video sources of a scene as rows, front-most first. It is as high as its rows and scrolls when it gets
// less room. The selected row is always the scene's selected source.
//
// Dragging a row changes the stacking order, which reaches the scene on release. A double click or Enter asks
// to edit, F2 renames, Delete asks to remove, and the row's menu has all of these.
#pragma once
#include "Doldraven/Manager/Editors/SceneEditor.h"
#include "ui/widgets/QListWidgetCustom.h"

class QMenu;
class WidgetSourceItem;

class SourceList : public QListWidgetCustom {
    Q_OBJECT
public:
    explicit SourceList(QWidget* parent = nullptr);

    // Shows the scene as it is now. Rows that stay are kept, with a rename that is under way.
    void showScene(const SceneEditor& scene);
    void showSelection();
    // Opens the menu of a source, which becomes the selected one.
    void showMenu(const QString& deviceId, const QPoint& globalPos);

    QSize sizeHint() const override;
    QSize minimumSizeHint() const override;

signals:
    void editRequested(const SceneEditor& scene, const QString& deviceId);
    void backgroundRemovalRequested(); // of the selected camera
    void removeRequested(const SceneEditor& scene, const QString& deviceId);

protected:
    void mousePressEvent(QMouseEvent* event) override;
    void mouseMoveEvent(QMouseEvent* event) override;
    void mouseReleaseEvent(QMouseEvent* event) override;
    void mouseDoubleClickEvent(QMouseEvent* event) override;
    bool event(QEvent* event) override;
    void keyPressEvent(QKeyEvent* event) override;
    void contextMenuEvent(QContextMenuEvent* event) override;

private:
    bool usesKey(const QKeyEvent& event) const;
    WidgetSourceItem* rowAt(int index) const; // null outside the list
    int indexOf(const QString& deviceId) const;
    int selectedIndex() const; // -1 without one
    QStringList deviceIds() const;
    void insertRow(int index, const QString& deviceId);
    void moveRow(int from, int to);
    void moveSource(const QString& deviceId, int steps);
    void addBackgroundRemoval(QMenu& menu, bool enabled);

    SceneEditor m_scene;
    QString m_draggedId;
    bool m_dragMoved = false;
};
