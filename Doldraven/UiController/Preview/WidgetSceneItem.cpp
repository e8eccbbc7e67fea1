#include "Doldraven/UiController/Preview/WidgetSceneItem.h"
#include "Doldraven/Manager/CSceneManager.h"
#include "ui/Look.h"
#include "ui/Texts.h"
#include "ui/VideoSurface.h"
#include <QContextMenuEvent>
#include <QMenu>
#include <QRegularExpression>

WidgetSceneItem::WidgetSceneItem(const QString& sceneId, QWidget* parent)
    : QWidget(parent), m_sceneId(sceneId), m_number(new QLabel(this)), m_onAir(new QLabel(this)),
      m_tile(new QLabel(this)), m_thumbnail(new VideoSurface(this))
{
    setObjectName("WidgetSceneItem");
    setBaseSize(itemSize);
    setFixedSize(itemSize);

    m_number->setObjectName("sceneNumber");
    Look::setClass(m_number, "rowInfo");
    m_number->setAlignment(Qt::AlignRight | Qt::AlignTop);
    m_number->setGeometry(0, 1, 15, 20);

    m_onAir->setObjectName("sceneOnAir");
    m_onAir->setGeometry(0, 24, 18, 18);
    m_onAir->hide();
    Texts::bindToolTip(m_onAir, "LAB_LIVE_SCREEN");

    m_tile->setObjectName("sceneTile");
    m_tile->setAlignment(Qt::AlignCenter);
    m_tile->setGeometry(thumbnailRect);
    m_tile->hide();
    Texts::onLanguageChange(this, [this] { updateTile(); });
    // The scene gets its name after its row is listed.
    connect(CSceneManager::singleton(), &CSceneManager::graphStateChange, this, &WidgetSceneItem::updateTile);

    m_thumbnail->setObjectName("sceneThumbnail");
    m_thumbnail->setGeometry(thumbnailRect);
}

void WidgetSceneItem::setIndex(int index)
{
    m_number->setNum(index);
    updateTile();
}

void WidgetSceneItem::updateTile()
{
    const QString name = CSceneManager::singleton()->getSceneName(m_sceneId);
    const QString slot = QRegularExpression("\\d*$").match(name).captured();
    m_tile->setText(uiText("LAB_SCENE_NUMBER").arg(slot.isEmpty() ? m_number->text() : slot));
}

void WidgetSceneItem::setPreviewOnOff(bool on)
{
    m_thumbnail->setVisible(on);
    m_tile->setVisible(!on);
    m_number->setVisible(on);
}

// The list would select the row on any button, and opening the menu must not put the scene on air.
void WidgetSceneItem::mousePressEvent(QMouseEvent* event)
{
    event->setAccepted(event->button() != Qt::LeftButton);
}

void WidgetSceneItem::contextMenuEvent(QContextMenuEvent* event)
{
    auto* menu = new QMenu(this);
    menu->setAttribute(Qt::WA_DeleteOnClose);
    QAction* remove = menu->addAction(uiText("LAB_DELETE"));
    remove->setObjectName("actionDeleteScene");
    remove->setEnabled(m_removable);
    connect(
        remove, &QAction::triggered, this, [this] { emit removeSceneClick(m_item); }, Qt::QueuedConnection);
    menu->popup(event->globalPos());
}
