// One of the maker's simulated devices, plugged in for the life of the object.
#pragma once
#include "platform/devices/capture.h"
#include "platform/text/text.h"
#include "tests/harness/camera.h"
#include <gtest/gtest.h>
#include <qvxsdk/Device/Controller/QvxQVXDeviceController.h>

using namespace QVXSDK;
using namespace QVXSDK::Device::Controller;
using Controller = QvxQVXDeviceController;

class Plugged {
public:
    // `model` may go on with more keys of a description. The device stays on the bus when it restarts.
    explicit Plugged(const std::string& model, std::string port = "3")
        : m_port(std::move(port)), m_node("/dev/" + m_cameras.plug("away=0,serial=S" + m_port +
                                                                   ",port=" + m_port + ",model=" + model)),
          m_path(vc::devices::captureNode(m_node).value().path)
    {
    }
    ~Plugged()
    {
        if (("\n" + m_cameras.command("list")).find("\n" + m_port + " ") != std::string::npos)
            m_cameras.unplug(m_port);
    }

    const char* path() const { return m_path.c_str(); }
    const char* node() const { return m_node.c_str(); }

    // Commands of the harness without the port, separated by "; ". Returns the last answer.
    std::string run(const std::string& commands)
    {
        std::string answer;
        for (const std::string& one : vc::text::split(commands, "; ")) {
            const std::size_t verb = std::min(one.find(' '), one.size());
            answer = m_cameras.command(one.substr(0, verb) + " " + m_port + one.substr(verb));
        }
        return answer;
    }

    // The exchanges since the last call, separated by " | ".
    std::string transcript()
    {
        std::string text;
        for (const std::string& line : vc::text::split(m_cameras.transcript(m_port), "\n"))
            text += (text.empty() ? "" : " | ") + line;
        return text;
    }

private:
    vc::harness::Cameras m_cameras;
    const std::string m_port, m_node, m_path;
};

inline QvxEDIDDetailedTiming timing(int width, int height, unsigned rate)
{
    return {{width, height}, {rate, 1}};
}

inline QvxEDIDTimingList listOf(std::initializer_list<QvxEDIDDetailedTiming> timings)
{
    QvxEDIDTimingList list;
    for (const auto& one : timings) list.pushBack(one);
    return list;
}
