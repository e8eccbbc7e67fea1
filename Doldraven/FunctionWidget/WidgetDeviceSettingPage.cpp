#include "Doldraven/FunctionWidget/WidgetDeviceSettingPage.h"
#include "Doldraven/FunctionWidget/WidgetDeviceSettingItem.h"
#include "Doldraven/Manager/DeviceManager.h"
#include "Doldraven/Manager/Updates/VersionCheck.h"
#include "Doldraven/UiController/Downloads/DialogDownloadHistory.h"
#include "ui/Build.h"
#include "ui/Texts.h"
#include <QLabel>
#include <QListWidget>
#include <QToolTip>

using Build::add;

WidgetDeviceSettingPage::WidgetDeviceSettingPage(QWidget* parent) : QWidget(parent)
{
    setObjectName("WidgetDeviceSettingPage");
    QVBoxLayout* column = Build::column(this);
    column->addWidget(createTitleBar());
    add<QLabel>(column, "line", "line")->setFixedHeight(1);

    m_emptyHint = add<QLabel>(column, "labNoDevice", "fieldName");
    m_emptyHint->setWordWrap(true);
    m_emptyHint->setContentsMargins(16, 12, 16, 12);
    Texts::bind(m_emptyHint, "LAB_NO_DEVICE_TO_SET");
    m_list = add<QListWidget>(column, "deviceListWidget");
    m_list->setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    m_list->setVerticalScrollMode(QAbstractItemView::ScrollPerPixel);
    column->setStretchFactor(m_list, 1);
    connect(m_list, &QListWidget::currentItemChanged, this,
            &WidgetDeviceSettingPage::onDeviceSettingListItemChanged);

    const DeviceManager* devices = DeviceManager::singleton();
    connect(devices, &DeviceManager::deviceChange, this, &WidgetDeviceSettingPage::updateRows);
    connect(devices, &DeviceManager::finishInit, this, &WidgetDeviceSettingPage::updateRows);
    updateRows();
}

QWidget* WidgetDeviceSettingPage::createTitleBar()
{
    auto* bar = new QWidget;
    bar->setFixedHeight(44);
    QHBoxLayout* row = Build::row(bar, {16, 0, 8, 0});
    Texts::bind(add<QLabel>(row, "titleLabel_2", "groupTitle"), "LAB_DEVICE_SETTING_UPDATE");
    row->addStretch();
    QPushButton* hint = Build::iconButton("btnToolTip", "groupBtn", "LAB_DEVICE_UPDATE_INFO", "ic_info");
    QPushButton* history = Build::iconButton("btnHistory", "groupBtn", "LAB_HISTORY", "ic_history");
    for (QPushButton* button : {hint, history}) row->addWidget(button);
    // Only rich text wraps in a tool tip.
    Texts::onLanguageChange(hint, [hint] {
        hint->setToolTip("<p>" + uiText("LAB_DEVICE_UPDATE_INFO").toHtmlEscaped() + "</p>");
    });
    connect(hint, &QPushButton::clicked, this,
            [=, this] { QToolTip::showText(QCursor::pos(), hint->toolTip(), this); });
    connect(history, &QPushButton::clicked, this, &WidgetDeviceSettingPage::openHistory);
    return bar;
}

void WidgetDeviceSettingPage::showEvent(QShowEvent*)
{
    // There may have been no network when the application started.
    VersionCheck::singleton()->fetchDeviceList();
    emit onDeviceSettingListItemChanged(m_list->currentItem());
}

WidgetDeviceSettingItem* WidgetDeviceSettingPage::rowAt(int index) const
{
    return static_cast<WidgetDeviceSettingItem*>(m_list->itemWidget(m_list->item(index)));
}

void WidgetDeviceSettingPage::updateRows()
{
    QList<VideoDeviceInfo> devices = DeviceManager::singleton()->getSupportVideoDeviceList();
    // Ordinary webcams have nothing to set here.
    devices.removeIf([](const VideoDeviceInfo& device) { return device.pInfo->strProductName == "Unknown"; });

    QStringList listed;
    for (int index = m_list->count() - 1; index >= 0; --index) {
        const QString id = rowAt(index)->deviceId();
        if (std::ranges::count(devices, id, &VideoDeviceInfo::strId) > 0) {
            listed << id;
            continue;
        }
        // Otherwise its neighbour would become current.
        if (index > 0 && index == m_list->currentRow()) m_list->setCurrentRow(0);
        delete m_list->takeItem(index);
    }
    for (const VideoDeviceInfo& device : std::as_const(devices)) {
        if (listed.contains(device.strId)) continue;
        auto* item = new QListWidgetItem(m_list);
        auto* row = new WidgetDeviceSettingItem(device);
        const auto updateHeight = [=] { item->setSizeHint({0, row->sizeHint().height()}); };
        updateHeight();
        m_list->setItemWidget(item, row);
        connect(row, &WidgetDeviceSettingItem::updateCheckState, row, updateHeight);
        connect(row, &WidgetDeviceSettingItem::updateCheckState, this,
                &WidgetDeviceSettingPage::reportFwState);
    }
    if (!m_list->currentItem()) m_list->setCurrentRow(0);
    m_list->setVisible(m_list->count() > 0);
    m_emptyHint->setVisible(m_list->count() == 0);
    reportFwState();
}

void WidgetDeviceSettingPage::reportFwState()
{
    bool needsUpdate = false;
    for (int index = 0; index < m_list->count(); ++index) needsUpdate |= rowAt(index)->needsUpdate();
    emit onFwVersionChanged(needsUpdate);
}

void WidgetDeviceSettingPage::openHistory()
{
    if (!m_history) m_history = new DialogDownloadHistory(this);
    m_history->refreshHistory();
    m_history->open();
}
