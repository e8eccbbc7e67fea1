// Lists the last firmware package that was downloaded for each device, the newest first, at most five.
//
//   history->refreshHistory();
//   history->open();
#pragma once
#include "ui/FramelessDialog.h"
#include <array>

class WidgetHistoryItem;

class DialogDownloadHistory : public FramelessDialog {
    Q_OBJECT
public:
    explicit DialogDownloadHistory(QWidget* parent);

    // Reads the history again.
    void refreshHistory();

private:
    struct Row {
        WidgetHistoryItem* item;
        QWidget* lineBelow;
    };

    std::array<Row, 5> m_rows;
    QLabel* m_emptyHint;
};
