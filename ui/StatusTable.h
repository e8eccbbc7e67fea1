// The read-only table of the message box: service, channel, status and an optional fourth column.
#pragma once
#include <QTableWidget>

class StatusTable : public QTableWidget {
public:
    static constexpr int statusColumn = 2;

    explicit StatusTable(QWidget* parent);

    // A compact table has a narrow status column for a light.
    void setShape(int rows, int columns, bool compact);
    // Both ignore cells outside the table.
    void setCellText(int row, int column, const QString& text);
    void setLight(int row, const QString& level);

protected:
    int sizeHintForColumn(int column) const override;

private:
    void setCell(int row, int column, const QString& text, const QString& toolTip, const QIcon& icon);
};
