// One text file of lines, written by one thread of its own.
//
// Any thread may write. A line costs its caller a copy into the queue, never a wait for the disk, and
// reaches the file within moments; a process that is killed loses at most what it wrote last. Lines of
// one thread stay in order.
//
//   vc::log::Writer writer(STDOUT_FILENO);      where lines go while no file is open; -1: nowhere
//   if (!writer.open(path).get()) …             a switch to another file is queued like a line, so no
//   writer.write("text");                       line is lost or lands in the wrong file, nobody waits
//   writer.flush();                             all lines so far are in the file now
#pragma once
#include "platform/api.h"
#include <filesystem>
#include <functional>
#include <future>
#include <memory>
#include <string_view>

namespace vc::log {

class VC_API Writer {
public:
    explicit Writer(int withoutFile = -1);
    ~Writer(); // writes what is queued

    // Head and text become one line of the file (a line break is added).
    void write(std::string_view head, std::string_view text = {});

    // Switches to this file, which is created or truncated (mode 0600). The future may be ignored; if the
    // file cannot be opened, the previous one stays in use.
    std::future<bool> open(std::filesystem::path file);

    // Runs on the writer's thread once everything queued so far is in the file.
    void queue(std::function<void()> work);

    // Returns when everything queued so far is in the file. Not from queued work.
    void flush();

private:
    struct Queue;
    std::unique_ptr<Queue> queue_;
};

} // namespace vc::log
