#include "Doldraven/mainwindow/Scenes/SceneStrip.h"
#include "Doldraven/FunctionWidget/FixStyledItemDelegate.h"
#include "Doldraven/UiController/Preview/WidgetSceneAddBtn.h"
#include "Doldraven/UiController/Preview/WidgetSceneItem.h"
#include "Doldraven/UiController/Sources/PanelWidgets.h"
#include "Doldraven/Util/Settings/GlobalSettingController.h"
#include "ui/Build.h"
#include "ui/widgets/QListWidgetCustom.h"
#include <QBoxLayout>
#include <QCheckBox>
#include <QGuiApplication>
#include <QScrollArea>
#include <QScrollBar>
#include <QWheelEvent>

namespace {

constexpr int expandedHeight = 124;
constexpr int collapsedHeight = 37;
constexpr QSize rowSize = WidgetSceneItem::itemSize;
constexpr int dragScrollMargin = rowSize.width() / 4;
constexpr int dragScrollStep = 12;
constexpr int dragScrollMs = 30;

} // namespace

SceneStrip::SceneStrip(int maxScenes, QWidget* parent)
    : QWidget(parent), m_maxScenes(maxScenes), m_scrollArea(new QScrollArea(this))
{
    Build::style(this, "sceneWidget");
    auto* contents = Build::style(new QWidget, "scrollAreaWidgetContents");
    m_scrollArea->setObjectName("scrollArea");
    m_scrollArea->setWidget(contents);
    m_scrollArea->setWidgetResizable(true);
    m_scrollArea->setFocusPolicy(Qt::NoFocus);
    m_scrollArea->setVerticalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    // Thumbnails are native windows, which only another native window clips.
    m_scrollArea->viewport()->setAttribute(Qt::WA_NativeWindow);
    m_scrollArea->viewport()->installEventFilter(this);
    connect(m_scrollArea->horizontalScrollBar(), &QScrollBar::rangeChanged, this, [this] {
        const bool isLast = m_list->currentRow() == m_list->count() - 1;
        scrollToCurrent(isLast ? 2 : 1); // the add tile stays in view after the last scene
    });

    m_list = Build::style(new QListWidgetCustom(contents), "listWidget", "SceneItem");
    setUpList();
    auto* addTile = new WidgetSceneAddBtn(contents);
    addTile->setFixedSize(rowSize);
    connect(addTile, &WidgetSceneAddBtn::addBtnClick, this, &SceneStrip::addRequested);
    m_addTile = addTile;

    auto* tiles = Build::row(contents, {0, (expandedHeight - rowSize.height()) / 2, 0, 0});
    tiles->addWidget(m_list, 0, Qt::AlignTop);
    tiles->addWidget(m_addTile, 0, Qt::AlignTop);
    tiles->addStretch();

    auto* row = Build::row(this);
    row->addLayout(createSwitches());
    row->addWidget(m_scrollArea, 1);
    row->addStretch();
    updateRows();
}

QLayout* SceneStrip::createSwitches()
{
    auto* settings = GlobalSettingController::getInstance();
    m_expand = Build::iconButton<QCheckBox>("cbSceneExpand", nullptr, "LAB_TIP_SCENE_STRIP");
    m_expand->setChecked(settings->getSceneExpand());
    m_hideThumbnails =
        Build::iconButton<QCheckBox>("btnShowHidePreview", "showHideIcon", "LAB_TIP_SCENE_THUMBNAILS");
    m_hideThumbnails->setChecked(settings->getHideScene());

    auto* column = new QVBoxLayout;
    column->setContentsMargins(10, 10, 8, 2);
    column->setSpacing(8);
    for (QCheckBox* box : {m_expand, m_hideThumbnails}) {
        box->setFixedSize(20, 20);
        column->addWidget(box);
        connect(box, &QCheckBox::toggled, this, [this, settings] {
            settings->setSceneExpand(m_expand->isChecked());
            settings->setHideScene(m_hideThumbnails->isChecked());
            updateRows();
            emit showsThumbnailsChanged();
        });
    }
    column->addStretch();
    return column;
}

void SceneStrip::setUpList()
{
    m_list->setItemDelegate(new FixStyledItemDelegate(m_list));
    m_list->setFlow(QListView::LeftToRight);
    m_list->setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    m_list->setVerticalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    m_list->setAutoScroll(false);
    m_list->setDragDropMode(QAbstractItemView::InternalMove);

    connect(m_list, &QListWidget::currentItemChanged, this, [this](QListWidgetItem* item) {
        const WidgetSceneItem* row = rowOf(item);
        if (!row) return;
        // For the arrow keys only: what is under the mouse stays there.
        if (QGuiApplication::mouseButtons() == Qt::NoButton) scrollToCurrent();
        if (m_mouseDown)
            m_pressed = row->sceneId();
        else
            emit sceneChosen(row->sceneId());
    });
    connect(m_list, &QListWidgetCustom::dragEnded, this, [this] {
        m_mouseDown = false;
        m_pressed.clear();
        showCurrent(m_current);
    });
    // A click on a scene that is refused would also take the frame from the scene on air.
    PanelWidgets::keepCurrentSelected(m_list);
    connect(m_list->model(), &QAbstractItemModel::rowsMoved, this, [this] { emit reordered(sceneIds()); });

    m_list->viewport()->installEventFilter(this);
    m_dragScroll.setInterval(dragScrollMs);
    connect(&m_dragScroll, &QTimer::timeout, this, &SceneStrip::scrollWhileDragging);
}

bool SceneStrip::eventFilter(QObject* watched, QEvent* event)
{
    if (event->type() == QEvent::Wheel) {
        const QPoint turn = static_cast<QWheelEvent*>(event)->angleDelta();
        QScrollBar* bar = m_scrollArea->horizontalScrollBar();
        bar->setValue(bar->value() - turn.x() - turn.y());
        return true;
    }
    if (watched != m_list->viewport()) return QWidget::eventFilter(watched, event);
    if (event->type() == QEvent::MouseButtonPress) m_mouseDown = true;
    if (event->type() == QEvent::MouseButtonRelease) {
        m_mouseDown = false;
        if (const QString id = std::exchange(m_pressed, {}); !id.isEmpty()) emit sceneChosen(id);
    }
    if (event->type() == QEvent::DragEnter) m_dragScroll.start();
    if (event->type() == QEvent::DragLeave || event->type() == QEvent::Drop) m_dragScroll.stop();
    return QWidget::eventFilter(watched, event);
}

// The list is as wide as its rows, so its own scrolling cannot bring a scene to a place that is out of view.
void SceneStrip::scrollWhileDragging()
{
    const int x = m_scrollArea->viewport()->mapFromGlobal(QCursor::pos()).x();
    const int toRight = m_scrollArea->viewport()->width() - x;
    const int step = x < dragScrollMargin ? -dragScrollStep : toRight < dragScrollMargin ? dragScrollStep : 0;
    QScrollBar* bar = m_scrollArea->horizontalScrollBar();
    bar->setValue(bar->value() + step);
}

void SceneStrip::showScenes(const QStringList& wanted)
{
    const QSignalBlocker blocker(m_list);
    const QStringList shown = sceneIds();
    for (qsizetype i = shown.size() - 1; i >= 0; --i)
        if (!wanted.contains(shown[i])) delete m_list->takeItem(int(i));
    for (const QString& id : wanted)
        if (!shown.contains(id)) append(id);
    updateRows();
}

void SceneStrip::append(const QString& sceneId)
{
    auto* item = new QListWidgetItem(m_list);
    item->setSizeHint(rowSize);
    auto* row = new WidgetSceneItem(sceneId, m_list->viewport());
    row->setListWidgetItem(item);
    m_list->setItemWidget(item, row);
    connect(row, &WidgetSceneItem::removeSceneClick, this,
            [this, sceneId] { emit removeRequested(sceneId); });
}

QStringList SceneStrip::sceneIds() const
{
    QStringList ids;
    for (int i = 0; i < m_list->count(); ++i) ids << rowOf(m_list->item(i))->sceneId();
    return ids;
}

void SceneStrip::showCurrent(const QString& sceneId)
{
    m_current = sceneId;
    const int index = int(sceneIds().indexOf(sceneId));
    if (index == m_list->currentRow()) return;
    const QSignalBlocker blocker(m_list);
    m_list->setCurrentRow(index);
    scrollToCurrent();
}

void SceneStrip::markOnAir(const QString& sceneId)
{
    for (int i = 0; i < m_list->count(); ++i) {
        WidgetSceneItem* row = rowOf(m_list->item(i));
        row->setOnAir(row->sceneId() == sceneId);
    }
}

QWidget* SceneStrip::thumbnailOf(const QString& sceneId) const
{
    const WidgetSceneItem* row = rowOf(m_list->item(int(sceneIds().indexOf(sceneId))));
    return row ? row->getWidget() : nullptr;
}

// Tiles that are in view stay where they are, because the user may be about to click one. Otherwise the
// neighbours come into view, too.
void SceneStrip::scrollToCurrent(int tiles)
{
    const int width = rowSize.width(), left = m_list->currentRow() * width;
    const int start = m_scrollArea->horizontalScrollBar()->value();
    if (left >= start && left + tiles * width <= start + m_scrollArea->viewport()->width()) return;
    m_scrollArea->ensureVisible(left + width / 2, 0, width * 3 / 2, 0);
}

bool SceneStrip::showsThumbnails() const
{
    return m_thumbnailsAvailable && m_expand->isChecked() && !m_hideThumbnails->isChecked();
}

void SceneStrip::setThumbnailsAvailable(bool available)
{
    if (std::exchange(m_thumbnailsAvailable, available) == available) return;
    updateRows();
    emit showsThumbnailsChanged();
}

void SceneStrip::updateRows()
{
    const int count = m_list->count();
    for (int i = 0; i < count; ++i) {
        WidgetSceneItem* row = rowOf(m_list->item(i));
        row->setIndex(i + 1);
        row->setPreviewOnOff(showsThumbnails());
        row->updateMenuStatus(count);
    }
    m_list->setFixedSize(count * rowSize.width(), rowSize.height());
    m_addTile->setVisible(count < m_maxScenes);

    const bool expanded = m_expand->isChecked();
    setFixedHeight(expanded ? expandedHeight : collapsedHeight);
    // Otherwise the focus, and its line, would move on to a switch. Without any focus, Qt would give it to
    // the minimize button when a dialog closes.
    if (!expanded && m_list->hasFocus()) setFocus();
    m_scrollArea->setVisible(expanded);
    m_hideThumbnails->setVisible(expanded && m_thumbnailsAvailable);
}

WidgetSceneItem* SceneStrip::rowOf(QListWidgetItem* item) const
{
    return item ? static_cast<WidgetSceneItem*>(m_list->itemWidget(item)) : nullptr;
}
