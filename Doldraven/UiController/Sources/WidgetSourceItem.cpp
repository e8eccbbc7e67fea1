#include "Doldraven/UiController/Sources/WidgetSourceItem.h"
#include "Doldraven/Manager/CSceneManager.h"
#include "Doldraven/UiController/Sources/PanelWidgets.h"
#include "Doldraven/UiController/Sources/SourceKinds.h"
#include "Doldraven/Util/Settings/DeviceSettingController.h"
#include "ui/Build.h"
#include "ui/Desktop.h"
#include "ui/Look.h"
#include "ui/Texts.h"
#include "ui/widgets/ElidedLabel.h"
#include <QCheckBox>
#include <QKeyEvent>
#include <QLineEdit>
#include <QPushButton>

using Build::controlHeight;

namespace {

const char* failureOf(const GraphVideoSourceInfo& source)
{
    const bool isShared = Desktop::isWayland() && (source.nSourceType == GRAPH_SOURCE_MONITOR ||
                                                   source.nSourceType == GRAPH_SOURCE_WINDOW);
    if (isShared) return "LAB_SOURCE_NOT_SHARED";
    return source.nSourceType == GRAPH_SOURCE_WINDOW ? "LAB_SOURCE_WINDOW_CLOSED" : "LAB_SOURCE_UNAVAILABLE";
}

} // namespace

WidgetSourceItem::WidgetSourceItem(const SceneEditor& scene, const QString& deviceId, QWidget* parent)
    : QWidget(parent), m_scene(scene), m_deviceId(deviceId), m_icon(new QLabel),
      m_name(new ElidedLabel("labelName", "rowName")), m_details(new ElidedLabel("labelDetails", "rowInfo")),
      m_hide(new QCheckBox)
{
    Build::style(this, "WidgetSourceItem");
    setFixedHeight(rowHeight);
    setChosen(false);

    m_icon->setFixedSize(PanelWidgets::iconSize);
    m_hide->setObjectName("cbHideSource");
    m_hide->setFixedSize(controlHeight, controlHeight);
    m_hide->setFocusPolicy(Qt::TabFocus);
    Look::setClass(m_hide, "showHideIcon");
    QPushButton* menu = Build::iconButton("btnSourceMenu", "rowMenu", "LAB_SOURCE_MENU");

    auto* lines = new QVBoxLayout;
    lines->setContentsMargins(0, 0, 0, 2);
    lines->setSpacing(0);
    lines->addStretch();
    lines->addWidget(m_name);
    lines->addWidget(m_details);
    lines->addStretch();

    QHBoxLayout* layout = Build::row(this, {12, 0, 2, 0});
    layout->addWidget(m_icon);
    layout->addSpacing(12);
    layout->addLayout(lines, 1);
    layout->addWidget(m_hide);
    layout->addWidget(menu);

    connect(m_hide, &QCheckBox::clicked, this, [this](bool hide) { m_scene.setHidden(m_deviceId, hide); });
    connect(menu, &QPushButton::clicked, this,
            [this, menu] { emit menuRequested(menu->mapToGlobal(QPoint(0, menu->height()))); });
}

void WidgetSourceItem::showSource(const OrderedSourceInfo& source)
{
    const GraphVideoSourceInfo record = m_scene.graph()->videoSources().value(m_deviceId);
    const bool hidden = SceneEditor::isHidden(source);
    m_icon->setPixmap(Look::icon(sourceKind(source.type).icon).pixmap(PanelWidgets::iconSize));
    Look::setStyleProperty(m_name, "sourceHidden", hidden);
    Look::setClass(m_details, record.state() == SourceState::Missing ? "errorLabel" : "rowInfo");
    m_name->setFullText(m_scene.nameOf(source));
    m_details->setFullText(detailsOf(record));
    m_hide->setChecked(hidden);
    Texts::bindToolTip(m_hide, hidden ? "LAB_SHOW_SOURCE" : "LAB_HIDE_SOURCE");
}

QString WidgetSourceItem::detailsOf(const GraphVideoSourceInfo& source) const
{
    if (source.state() == SourceState::Missing) return uiText(failureOf(source));
    if (source.state() == SourceState::Opening && !FillId::isCopy(m_deviceId))
        return uiText("LAB_CAMERA_OPENING");
    const QSize size(source.nWidth, source.nHeight);
    switch (source.nSourceType) {
    case GRAPH_SOURCE_VIDEO_DEVICE:
        return cameraDetails(source);
    case GRAPH_SOURCE_WINDOW:
    case GRAPH_SOURCE_MONITOR:
        return PanelWidgets::modeText(size, m_scene.graph()->fps());
    case GRAPH_SOURCE_IMAGE:
        return PanelWidgets::sizeText(size);
    case GRAPH_SOURCE_TEXT:
        return m_scene.settings(m_deviceId).getTextSource();
    case GRAPH_SOURCE_AUDIO_DEVICE:
    case GRAPH_SOURCE_DESKTOP_AUDIO:
        break;
    }
    return {};
}

QString WidgetSourceItem::cameraDetails(const GraphVideoSourceInfo& source) const
{
    const CSceneManager* scenes = CSceneManager::singleton();
    if (FillId::isCopy(m_deviceId)) return uiText("LAB_CAMERA_FILL_COPY");
    // The record bar hides itself, so the row says that the device records.
    if (scenes->getDeviceRecordState(m_deviceId).recording) return uiText("LAB_CAMERA_RECORDING");
    const QString mode = PanelWidgets::modeText({source.nWidth, source.nHeight},
                                                PanelWidgets::framesPerSecond(source.frameRate));
    return scenes->getSourceFpsInfo(m_deviceId).hdr ? uiText("LAB_CAMERA_MODE_HDR").arg(mode) : mode;
}

void WidgetSourceItem::setChosen(bool chosen)
{
    Look::setClass(this, chosen ? "rowChosen" : "row");
}

void WidgetSourceItem::startRename()
{
    if (m_nameEditor) return;
    m_nameEditor = new QLineEdit(m_name->fullText(), this);
    m_nameEditor->setObjectName("editSourceName");
    const int left = m_icon->geometry().right() + 5;
    m_nameEditor->setGeometry(left, (height() - controlHeight) / 2, m_hide->x() - left, controlHeight);
    m_nameEditor->installEventFilter(this);
    m_name->hide();
    m_details->hide();
    m_nameEditor->selectAll();
    m_nameEditor->show();
    m_nameEditor->setFocus();
}

bool WidgetSourceItem::eventFilter(QObject* watched, QEvent* event)
{
    if (watched != m_nameEditor) return false;
    // The editor's own context menu takes the focus for a moment.
    if (event->type() == QEvent::FocusOut &&
        static_cast<QFocusEvent*>(event)->reason() != Qt::PopupFocusReason)
        finishRename(true);
    if (event->type() != QEvent::KeyPress) return false;

    const int key = static_cast<QKeyEvent*>(event)->key();
    if (key != Qt::Key_Return && key != Qt::Key_Enter && key != Qt::Key_Escape) return false;
    finishRename(key != Qt::Key_Escape);
    return true;
}

void WidgetSourceItem::finishRename(bool store)
{
    QLineEdit* editor = std::exchange(m_nameEditor, nullptr);
    if (store && editor->text() != m_name->fullText()) m_scene.rename(m_deviceId, editor->text());
    if (editor->hasFocus()) parentWidget()->setFocus();
    editor->hide();
    editor->deleteLater();
    m_name->show();
    m_details->show();
}
