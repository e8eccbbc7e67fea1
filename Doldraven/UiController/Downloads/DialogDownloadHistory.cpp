#include "Doldraven/UiController/Downloads/DialogDownloadHistory.h"
#include "Doldraven/Util/Settings/GlobalSettingController.h"
#include "ui/Build.h"
#include "ui/Texts.h"
#include "ui/widgets/WidgetHistoryItem.h"

using Build::add;

namespace {

QList<HistoryObject> readHistory()
{
    const auto* settings = GlobalSettingController::getInstance();
    QList<HistoryObject> records;
    for (const QString& name : settings->getAllDeviceNameInHistory()) {
        HistoryObject record{.name = name};
        QString date, path;
        settings->getDownloadHistory(name, record.productName, date, record.type, record.url, path);
        record.date = date.toLongLong();
        record.fileInfo.setFile(path);
        records << record;
    }
    std::ranges::stable_sort(records, std::greater(), &HistoryObject::date);
    return records;
}

QWidget* addLine(QBoxLayout* column, const QString& name)
{
    auto* line = add<QLabel>(column, name, "line");
    line->setFixedHeight(1);
    return line;
}

} // namespace

DialogDownloadHistory::DialogDownloadHistory(QWidget* parent) : FramelessDialog(parent)
{
    setObjectName("DialogDownloadHistory");
    setMinimumSize(646, 480);
    setTitleId("LAB_HISTORY_RECORD");
    QVBoxLayout* column = Build::column(body(), {16, 16, 16, 16});
    Build::addText(column, "rowName", "LAB_LINK_TO_DOWNLOAD_LOCATION_INFO", "labInfo");
    column->addSpacing(16);

    QHBoxLayout* header = Build::row(add<QWidget>(column, "hTitle"), {}, 4);
    Texts::bind(add<QLabel>(header, "labTitle", "groupTitle"), "LAB_RECENTLY_DOWNLOAD");
    header->addStretch();
    QPushButton* refresh = Build::iconButton("btnRefresh", "groupBtn", "LAB_REFRESH", "ic_refresh");
    header->addWidget(refresh);
    connect(refresh, &QPushButton::clicked, this, &DialogDownloadHistory::refreshHistory);

    column->addSpacing(4);
    QVBoxLayout* list = Build::column(add<QWidget>(column, "vHistory"));
    addLine(list, "line_1");
    for (std::size_t i = 0; i < m_rows.size(); ++i) {
        m_rows[i].item = add<WidgetHistoryItem>(list, QStringLiteral("history%1").arg(i + 1));
        m_rows[i].item->setFixedHeight(60);
        m_rows[i].lineBelow = addLine(list, QStringLiteral("line_%1").arg(i + 2));
    }
    m_emptyHint = Build::addText(list, "fieldName", "LAB_NO_DOWNLOADS_YET", "labNoHistory");
    m_emptyHint->setContentsMargins(0, 16, 0, 0);
    column->addStretch();
    connect(addButton("btnCancel", "LAB_CLOSE"), &QPushButton::clicked, this, &QDialog::accept);
    // No button has been chosen yet.
    body()->setFocusPolicy(Qt::ClickFocus);
    body()->setFocus();
}

void DialogDownloadHistory::refreshHistory()
{
    const QList<HistoryObject> records = readHistory();
    for (std::size_t i = 0; i < m_rows.size(); ++i) {
        const bool used = qsizetype(i) < records.size();
        if (used) m_rows[i].item->setHistoryInfo(records[qsizetype(i)]);
        m_rows[i].item->setVisible(used);
        m_rows[i].lineBelow->setVisible(used);
    }
    m_emptyHint->setVisible(records.isEmpty());
}
