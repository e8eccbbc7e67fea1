#include "Doldraven/UiController/Sources/Forms/WindowForm.h"
#include "Doldraven/Manager/CGraphManager.h"
#include "Doldraven/Manager/SdkText.h"
#include "Doldraven/UiController/Sources/PanelWidgets.h"
#include "platform/screen/screen.h"
#include "ui/AutoLogger.h"
#include "ui/Build.h"
#include "ui/Look.h"
#include "ui/Texts.h"
#include <QListWidget>
#include <QVBoxLayout>

using namespace std::chrono_literals;
using QVXSDK::Source::QvxWindowInfo;

namespace {

constexpr int handleRole = Qt::UserRole;

QString titleOf(const QvxWindowInfo& window)
{
    return toQString(window.mTitle);
}

QString labelOf(const QvxWindowInfo& window)
{
    const QString program = toQString(window.mProcessName);
    const QString title = titleOf(window).simplified();
    return program.isEmpty() ? title : QStringLiteral("%1 (%2)").arg(title, program);
}

QString newDeviceId(const SceneEditor& scene, const QvxWindowInfo& window)
{
    return scene.unusedDeviceId("WindowCapture_" + titleOf(window) + '_');
}

QMap<quint64, QvxWindowInfo> windowsOfOtherPrograms()
{
    QVXSDK::QvxList<QvxWindowInfo> all;
    if (QvxWindowInfo::getWindows(all) != QVXSDK::SUCCESS) return {};
    QMap<quint64, QvxWindowInfo> windows;
    for (const QvxWindowInfo& window : all)
        if (!QWidget::find(window.mHandle)) windows.insert(window.mHandle, window);
    return windows;
}

} // namespace

WindowForm::WindowForm() : m_list(new QListWidget), m_preview(new PictureLabel)
{
    m_list->setObjectName("listWindows");
    m_list->setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    m_list->setTextElideMode(Qt::ElideMiddle);
    Build::addField(fields(), "LAB_SOURCE_KIND_WINDOW", m_list, 1);

    auto* hint = new QLabel;
    hint->setWordWrap(true);
    Look::setClass(hint, "rowInfo");
    Texts::bind(hint, "LAB_WINDOW_LIST_HINT");
    fields()->addWidget(hint);
    fields()->addWidget(m_preview, 1);
    setFocusProxy(m_list);

    connect(m_list, &QListWidget::itemSelectionChanged, this, &SourceForm::completeChanged);
    connect(m_list, &QListWidget::itemSelectionChanged, this, &WindowForm::showPreview);
    connect(m_list, &QListWidget::itemDoubleClicked, this, &SourceForm::confirmed);
    connect(&m_refreshTimer, &QTimer::timeout, this, [this] {
        if (isVisible()) updateList();
    });
    m_refreshTimer.start(1s);
    updateList();
    if (m_list->count() == 1) m_list->setCurrentRow(0);
}

WindowForm::~WindowForm() = default;

bool WindowForm::isComplete() const
{
    return chosenWindow().has_value();
}

QString WindowForm::addTo(const SceneEditor& scene)
{
    const QvxWindowInfo window = *chosenWindow();
    const QString id = newDeviceId(scene, window);
    return scene.graph()->addWindowToGraph(id, titleOf(window), window) ? id : QString();
}

bool WindowForm::applyEdit()
{
    const QvxWindowInfo window = *chosenWindow();
    if (window.mHandle == m_loadedHandle) return true;
    const QString id = newDeviceId(editedScene(), window);
    return editedScene().replace(editedId(), id, {window.mWidth, window.mHeight}, [&](CGraphManager& graph) {
        return graph.updateWindowToGraph(editedId(), id, titleOf(window), window);
    });
}

void WindowForm::load(DeviceSettingController&, const GraphVideoSourceInfo& source)
{
    m_loadedHandle = source.state() == SourceState::Open ? source.strDevicePath.toULongLong() : 0;
    m_list->selectionModel()->clear(); // the only window need not be the source's
    for (int row = 0; row < m_list->count(); ++row)
        if (m_list->item(row)->data(handleRole).toULongLong() == m_loadedHandle) m_list->setCurrentRow(row);
}

std::optional<QvxWindowInfo> WindowForm::chosenWindow() const
{
    const QListWidgetItem* item = m_list->selectedItems().value(0);
    const auto window = m_windows.constFind(item ? item->data(handleRole).toULongLong() : 0);
    return window == m_windows.cend() ? std::nullopt : std::optional(*window);
}

// Two windows may have the same title.
void WindowForm::showPreview()
{
    m_capture.reset();
    m_preview->setImage({});
    const auto window = chosenWindow();
    if (!window) return;
    const auto show = [this, handle = window->mHandle](const vc::screen::Frame& frame) {
        const auto apply = [=, this, image = PanelWidgets::thumbnailOf(frame)] {
            if (const auto chosen = chosenWindow(); chosen && chosen->mHandle == handle)
                m_preview->setImage(image);
        };
        QMetaObject::invokeMethod(this, apply, Qt::QueuedConnection);
    };
    try {
        m_capture = std::make_unique<vc::screen::Capture>(vc::screen::windowWith(window->mHandle), 250ms,
                                                          vc::screen::Capture::Listener{.frame = show});
    } catch (const std::exception& error) {
        UI_LOG(Warning) << "No preview of the window:" << error.what();
    }
}

// Rows keep their order, so that the list does not shuffle under the pointer.
void WindowForm::updateList()
{
    m_windows = windowsOfOtherPrograms();
    QMap<quint64, QvxWindowInfo> unlisted = m_windows;
    for (int row = m_list->count() - 1; row >= 0; --row) {
        QListWidgetItem* item = m_list->item(row);
        const quint64 handle = item->data(handleRole).toULongLong();
        if (unlisted.contains(handle)) {
            item->setText(labelOf(unlisted.take(handle)));
            continue;
        }
        // The list would pass the selection on to a neighbour, which the user never chose to show.
        if (item == m_list->currentItem()) m_list->selectionModel()->clear();
        m_list->model()->removeRow(row);
    }
    for (const QvxWindowInfo& window : std::as_const(unlisted))
        (new QListWidgetItem(labelOf(window), m_list))->setData(handleRole, quint64(window.mHandle));
}
