// Keeps the service log: files "WR_<start time>.log" of 1 MiB each, whose tail a phone can ask for.
//
// Code logs with qInfo() and its siblings; the message handler passes the lines here. Any thread may call,
// and write() never waits for the disk.
#pragma once
#include <QString>
#include <memory>
#include <mutex>

class IPathManager;

class BlackBox {
public:
    static BlackBox& instance();
    BlackBox();
    ~BlackBox();

    // Starts recording; debug lines only if `verbose`. Now, and whenever a new file begins, all but the nine
    // newest files are deleted. A second call changes nothing.
    void init(const IPathManager& paths, bool verbose);
    void write(QtMsgType type, const QString& message);
    // The last whole lines of the log within `maxKb`, or a text that begins with "Error:". `mask` hides IP
    // addresses and user names.
    QString readLogs(int maxKb, bool mask) const;
    // Writes the pending lines and stops recording.
    void shutdown();

private:
    class Writer;
    mutable std::mutex m_mutex;
    QString m_folder;
    bool m_verbose = false;
    std::shared_ptr<Writer> m_writer;
};
