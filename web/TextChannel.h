// A short text in shared memory, through which the update tool and the main application talk to each other.
//
//   TextChannel results("VireocastApCheckResult");
//   results.write("1|1|0");      replaces a text that nobody has taken
//   results.take();              returns each text once, and an empty one if there is none
//
// A text lasts as long as some process has the channel open, so open it before starting the other side.
#pragma once
#include "platform/channel/channel.h"
#include <QString>

class VC_API TextChannel {
public:
    // Asks a running update tool to bring its window to the front.
    static constexpr const char* showWindow = "2";

    explicit TextChannel(const QString& key);

    // Returns false if the text is too long or the other side does not let go of the memory.
    [[nodiscard]] bool write(const QString& text);
    QString take();

private:
    vc::Channel m_channel;
};
