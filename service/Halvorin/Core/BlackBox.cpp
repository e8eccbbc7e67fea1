#include "service/Halvorin/Core/BlackBox.h"
#include "service/Halvorin/Core/LogLines.h"
#include "service/Halvorin/Core/PathManager.h"
#include <QDateTime>
#include <QDir>
#include <QRegularExpression>

namespace {

constexpr qint64 partSize = 1 << 20;
constexpr int keptFiles = 9;

QFileInfoList logsNewestFirst(const QString& folder)
{
    return QDir(folder).entryInfoList({"*.log"}, QDir::Files, QDir::Time);
}

void removeOldLogs(const QString& folder)
{
    for (const QFileInfo& old : logsNewestFirst(folder).mid(keptFiles)) QFile::remove(old.filePath());
}

QString masked(QString text)
{
    static const std::pair<QRegularExpression, QString> rules[] = {
        {QRegularExpression(R"(\b(?!(127\.0\.0\.1|0\.0\.0\.0))(?:[0-9]{1,3}\.){3}[0-9]{1,3}\b)"),
         "xxx.xxx.xxx.xxx"},
        {QRegularExpression(R"(([a-zA-Z]:\\Users\\)([^\\\s]+))"), "\\1***"},
        {QRegularExpression(R"((\/Users\/|\/home\/)([^\/\s]+))"), "\\1***"}};
    for (const auto& [pattern, replacement] : rules) text.replace(pattern, replacement);
    return text;
}

} // namespace

// Appends lines to the files of one run, on a thread of its own.
class BlackBox::Writer {
public:
    explicit Writer(const QString& folder)
        : m_baseName(folder + "/WR_" + QDateTime::currentDateTime().toString("yyyyMMdd_hhmmss"))
    {
    }

    void append(std::initializer_list<QByteArrayView> line) { m_lines.append(line); }
    void flush() { m_lines.flush(); }
    QString currentFile() const
    {
        const int part = m_part;
        return m_baseName + (part > 1 ? "_part" + QString::number(part) : "") + ".log";
    }

private:
    void write(QByteArrayView lines)
    {
        while (!lines.isEmpty()) {
            if (m_file.isOpen() && m_file.pos() >= partSize) {
                m_file.close();
                ++m_part;
            }
            if (!m_file.isOpen() && !open()) return;
            // A part ends with the line that fills it.
            const qsizetype lineEnd = lines.indexOf('\n', std::max<qint64>(0, partSize - m_file.pos() - 1));
            const qsizetype size = lineEnd < 0 ? lines.size() : lineEnd + 1;
            m_file.write(lines.data(), size);
            m_file.flush();
            lines = lines.sliced(size);
        }
    }

    bool open()
    {
        removeOldLogs(QFileInfo(m_baseName).path());
        m_file.setFileName(currentFile());
        return m_file.open(QIODevice::Append);
    }

    const QString m_baseName;
    std::atomic<int> m_part = 1;
    QFile m_file;
    LineBatcher m_lines{[this](const QByteArray& lines) { write(lines); }};
};

// Never destroyed: other threads may log while the process exits.
BlackBox& BlackBox::instance()
{
    static BlackBox& log = *new BlackBox;
    return log;
}

BlackBox::BlackBox() = default;
BlackBox::~BlackBox() = default;

void BlackBox::init(const IPathManager& paths, bool verbose)
{
    const QString folder = paths.getLogsDirectory();
    {
        const std::lock_guard lock(m_mutex);
        if (!m_folder.isEmpty()) return;
        m_folder = folder;
        m_verbose = verbose;
        m_writer = std::make_shared<Writer>(folder);
    }
    removeOldLogs(folder);
    qDebug() << "[BlackBox] Service INITIALIZED in" << folder << "(Verbose:" << verbose << ")";
}

void BlackBox::write(QtMsgType type, const QString& message)
{
    const std::lock_guard lock(m_mutex);
    if (!m_writer || (type == QtDebugMsg && !m_verbose)) return;
    m_writer->append({"[", logTime(), "] ", levelLetter(type), ": ", message.toUtf8(), "\n"});
}

QString BlackBox::readLogs(int maxKb, bool mask) const
{
    std::unique_lock lock(m_mutex);
    const QString folder = m_folder;
    const std::shared_ptr<Writer> writer = m_writer;
    lock.unlock();
    if (folder.isEmpty()) return "Error: BlackBox not initialized";

    if (writer) writer->flush();
    QString path = writer ? writer->currentFile() : QString();
    if (!QFileInfo::exists(path)) path = logsNewestFirst(folder).value(0).filePath();
    if (path.isEmpty()) return "Error: No log files found";
    QFile file(path);
    if (!file.open(QIODevice::ReadOnly)) return "Error: Could not open log file for reading";
    const qint64 limit = maxKb * qint64(1024), offset = std::max<qint64>(0, file.size() - limit);
    if (!file.seek(offset)) return "Error: Could not seek log file";
    QByteArray tail = file.read(limit);
    if (offset > 0) tail.remove(0, tail.indexOf('\n') + 1);
    return mask ? masked(tail) : QString(tail);
}

void BlackBox::shutdown()
{
    std::unique_lock lock(m_mutex);
    const std::shared_ptr<Writer> writer = std::move(m_writer);
    lock.unlock();
}
