#include "ui/StatusTable.h"
#include "ui/Look.h"
#include <QHeaderView>
#include <QTextBoundaryFinder>
#include <algorithm>

StatusTable::StatusTable(QWidget* parent) : QTableWidget(parent)
{
    setEditTriggers(NoEditTriggers);
    setSelectionMode(NoSelection);
    setFocusPolicy(Qt::NoFocus);
    setShowGrid(false);
    setTextElideMode(Qt::ElideNone);
    setIconSize({20, 20});
    setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    horizontalHeader()->hide();
    verticalHeader()->hide();
    verticalHeader()->setSectionResizeMode(QHeaderView::ResizeToContents);
    connect(horizontalHeader(), &QHeaderView::sectionResized, this, &QTableView::resizeRowsToContents);
}

void StatusTable::setShape(int rows, int columns, bool compact)
{
    setRowCount(rows);
    setColumnCount(columns);
    const int stretched = compact ? statusColumn - 1 : statusColumn;
    for (int column = 0; column < columns; ++column)
        horizontalHeader()->setSectionResizeMode(column, column == stretched ? QHeaderView::Stretch
                                                                             : QHeaderView::ResizeToContents);
}

// Reserves room for a bit rate of any length: otherwise the lights would move whenever a rate gains or loses
// a digit, and be cut off until the next repaint.
int StatusTable::sizeHintForColumn(int column) const
{
    const int content = QTableWidget::sizeHintForColumn(column);
    return column > statusColumn ? std::max(content, fontMetrics().horizontalAdvance("100000000 kb"))
                                 : content;
}

void StatusTable::setCellText(int row, int column, const QString& text)
{
    constexpr int nameLength = 10;
    QTextBoundaryFinder end(QTextBoundaryFinder::Grapheme, text);
    end.setPosition(std::min<qsizetype>(nameLength, text.size()));
    if (!end.isAtBoundary()) end.toPreviousBoundary(); // an emoji takes several places
    if (column < statusColumn && text.size() > nameLength)
        setCell(row, column, text.left(end.position()) + "...", text, {});
    else
        setCell(row, column, text, {}, {});
}

void StatusTable::setLight(int row, const QString& level)
{
    const char* icon = level == "0" ? "ic_green_circle" : level == "1" ? "ic_yellow_circle" : "ic_red_circle";
    setCell(row, statusColumn, {}, {}, Look::icon(icon));
}

void StatusTable::setCell(int row, int column, const QString& text, const QString& toolTip, const QIcon& icon)
{
    if (row < 0 || row >= rowCount() || column < 0 || column >= columnCount()) return;
    auto* cell = new QTableWidgetItem(text);
    if (!icon.isNull()) cell->setIcon(icon);
    cell->setToolTip(toolTip);
    cell->setFlags(Qt::ItemIsEnabled);
    setItem(row, column, cell);
}
