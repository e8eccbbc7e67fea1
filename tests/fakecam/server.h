// Serves the programs below with-camera: their open files of camera and HID nodes, and the commands that
// plug, unplug and operate cameras (tests/harness/camera.h).
#pragma once
#include "bus.h"
#include "camera.h"
#include "device.h"
#include <map>
#include <memory>
#include <string>

namespace fakecam {

class Server {
public:
    explicit Server(const std::string& folder); // gets the sockets "node" and "control"
    ~Server();

    std::string bus() const { return m_bus.folder(); }
    std::string plug(const std::string& description); // gives the node's name, "video0"
    void serve(int until);                            // until this descriptor can be read

private:
    using Clock = std::chrono::steady_clock;

    struct HidNode {
        int number;
        bool plugged = true;
    };
    // The device that is, or last was, on a port. The pointers to its nodes are null while it is away.
    struct Port {
        std::shared_ptr<Device> device;
        std::shared_ptr<Camera> camera;
        std::shared_ptr<HidNode> hid; // shared by the devices of one box
        std::optional<Clock::time_point> returns;
    };
    // An open file, also of a node that is gone: a camera's or else a HID interface's.
    struct Client {
        std::string port;
        std::shared_ptr<Device> device;
        std::shared_ptr<Camera> camera;
        std::shared_ptr<HidNode> hid;
    };

    std::string perform(const std::string& command);
    Port& at(const std::string& port);
    Camera& cameraAt(const std::string& port);
    Port* findSibling(const Description& description);
    int freeNumber() const;
    void attach(Port& port);
    void detach(Port& port);
    void restart(Port& port);
    int returnDevices();
    void connect();
    void command();
    void answer(int client);
    int answer(int client, Message& message);

    Bus m_bus;
    int m_nodes, m_commands;
    int m_hidCount = 0;
    std::map<std::string, Port> m_ports;
    std::map<int, Client> m_clients;
};

} // namespace fakecam
