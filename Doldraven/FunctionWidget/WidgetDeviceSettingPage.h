// The page of the feature strip that lists the attached devices of the maker, in order of arrival.
#pragma once
#include <QWidget>

class QLabel;
class QVBoxLayout;
class WidgetDeviceSettingItem;

class WidgetDeviceSettingPage : public QWidget {
    Q_OBJECT
public:
    explicit WidgetDeviceSettingPage(QWidget* parent = nullptr);

private:
    // Keeps the rows of the devices that are still there.
    void updateRows();

    QVBoxLayout* m_layout;
    QLabel* m_emptyHint;
    QList<WidgetDeviceSettingItem*> m_rows;
};
