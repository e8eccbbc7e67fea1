// The page of the feature strip that lists the attached devices of the maker, in order of arrival. One row is
// current unless the list is empty.
#pragma once
#include <QWidget>

class DialogDownloadHistory;
class QLabel;
class QListWidget;
class QListWidgetItem;
class WidgetDeviceSettingItem;

class WidgetDeviceSettingPage : public QWidget {
    Q_OBJECT
public:
    explicit WidgetDeviceSettingPage(QWidget* parent = nullptr);

signals:
    // Null when the list is empty. Also emitted whenever the page is shown.
    void onDeviceSettingListItemChanged(QListWidgetItem* currentItem);
    // Whether the catalogue has newer firmware for any of the devices.
    void onFwVersionChanged(bool bIsFwUpdate);

protected:
    void showEvent(QShowEvent* event) override;

private:
    QWidget* createTitleBar();
    // Keeps the rows of the devices that are still there.
    void updateRows();
    WidgetDeviceSettingItem* rowAt(int index) const;
    void reportFwState();
    void openHistory();

    QListWidget* m_list;
    QLabel* m_emptyHint;
    DialogDownloadHistory* m_history = nullptr;
};
