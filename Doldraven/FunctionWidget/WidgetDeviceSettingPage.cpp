#include "Doldraven/FunctionWidget/WidgetDeviceSettingPage.h"
#include "Doldraven/FunctionWidget/WidgetDeviceSettingItem.h"
#include "Doldraven/Manager/DeviceManager.h"
#include "ui/Build.h"
#include "ui/Look.h"
#include "ui/Texts.h"
#include <QLabel>
#include <QScrollArea>

using Build::add;

WidgetDeviceSettingPage::WidgetDeviceSettingPage(QWidget* parent) : QWidget(parent)
{
    setObjectName("WidgetDeviceSettingPage");
    QVBoxLayout* column = Build::column(this);
    auto* title = add<QLabel>(column, "titleLabel_2", "groupTitle");
    title->setFixedHeight(44);
    title->setContentsMargins(16, 0, 16, 0);
    Texts::bind(title, "LAB_DEVICE_SETTING_UPDATE");
    add<QLabel>(column, "line", "line")->setFixedHeight(1);

    auto* scroll = add<QScrollArea>(column, "deviceListWidget");
    scroll->setWidgetResizable(true);
    scroll->setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    scroll->setFocusPolicy(Qt::NoFocus);
    auto* contents = new QWidget;
    Look::setClass(contents, "Hex272727");
    scroll->setWidget(contents);
    m_layout = Build::column(contents, {4, 4, 4, 4}, 4);
    m_emptyHint = add<QLabel>(m_layout, "labNoDevice", "fieldName");
    m_emptyHint->setWordWrap(true);
    m_emptyHint->setContentsMargins(12, 8, 12, 8);
    Texts::bind(m_emptyHint, "LAB_NO_DEVICE_TO_SET");
    m_layout->addStretch();

    const DeviceManager* devices = DeviceManager::singleton();
    connect(devices, &DeviceManager::deviceChange, this, &WidgetDeviceSettingPage::updateRows);
    connect(devices, &DeviceManager::finishInit, this, &WidgetDeviceSettingPage::updateRows);
    updateRows();
}

void WidgetDeviceSettingPage::updateRows()
{
    QList<VideoDeviceInfo> devices = DeviceManager::singleton()->getSupportVideoDeviceList();
    // Ordinary webcams have nothing to set here.
    devices.removeIf([](const VideoDeviceInfo& device) { return device.pInfo->strProductName == "Unknown"; });

    const auto isGone = [&](const WidgetDeviceSettingItem* row) {
        return std::ranges::find(devices, row->deviceId(), &VideoDeviceInfo::strId) == devices.end();
    };
    m_rows.removeIf([&](WidgetDeviceSettingItem* row) {
        if (!isGone(row)) return false;
        row->hide();
        row->deleteLater();
        return true;
    });
    for (const VideoDeviceInfo& device : std::as_const(devices)) {
        if (std::ranges::count(m_rows, device.strId, &WidgetDeviceSettingItem::deviceId) > 0) continue;
        m_rows << new WidgetDeviceSettingItem(device);
        m_layout->insertWidget(m_layout->count() - 1, m_rows.last()); // before the stretch
    }
    m_emptyHint->setVisible(m_rows.isEmpty());
}
