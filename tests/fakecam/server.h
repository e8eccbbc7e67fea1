// Serves the programs below with-camera: their open files of camera nodes, and the commands that plug
// and unplug cameras (tests/harness/camera.h).
#pragma once
#include "bus.h"
#include "camera.h"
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
    std::string perform(const std::string& command);
    std::shared_ptr<Camera>& at(const std::string& port);
    void unplug(const std::string& port);
    void connect();
    void command();
    void answer(int client);

    Bus m_bus;
    int m_nodes, m_commands;
    std::map<std::string, std::shared_ptr<Camera>> m_cameras; // by port
    std::map<int, std::shared_ptr<Camera>> m_clients;         // open files, also of cameras that are gone
};

} // namespace fakecam
