// One scene in the scene strip: its number and its live thumbnail, with a context menu that deletes it.
// The hosting list draws the frame of the selected scene and handles clicks and drags.
#pragma once
#include <QLabel>

class QListWidgetItem;

class WidgetSceneItem : public QWidget {
    Q_OBJECT
public:
    static constexpr QSize itemSize{172, 88};
    static constexpr QRect thumbnailRect{22, 3, 144, 81};

    explicit WidgetSceneItem(const QString& sceneId, QWidget* parent = nullptr);

    QString sceneId() const { return m_sceneId; }
    // The thumbnail. The scene's graph renders into its native window.
    QWidget* getWidget() const { return m_thumbnail; }
    // The position in the strip, counted from 1.
    void setIndex(int index);
    // Without its thumbnail the row shows the scene's name on a plain tile, numbered as for remote clients.
    void setPreviewOnOff(bool on);
    // Shows the sign for the scene on air below the number.
    void setOnAir(bool onAir) { m_onAir->setVisible(onAir); }
    void setListWidgetItem(QListWidgetItem* item) { m_item = item; }
    QSize sizeHint() const override { return itemSize; }

public slots:
    // The last scene cannot be deleted.
    void updateMenuStatus(int nCount) { m_removable = nCount > 1; }

signals:
    // Emitted after the menu has closed, so the receiver may delete this row.
    void removeSceneClick(QListWidgetItem* item);

protected:
    void mousePressEvent(QMouseEvent* event) override;
    void contextMenuEvent(QContextMenuEvent* event) override;

private:
    void updateTile();

    QString m_sceneId;
    QLabel* m_number;
    QLabel* m_onAir;
    QLabel* m_tile;
    QWidget* m_thumbnail;
    QListWidgetItem* m_item = nullptr;
    bool m_removable = false;
};
