#include "pipewire.h"
#include <cstdlib>
#include <fstream>
#include <stdexcept>

namespace vc::harness {
namespace {

constexpr char serverConfiguration[] = R"(
context.properties = { core.daemon = true core.name = pipewire-0 support.dbus = false link.max-buffers = 16 }
context.spa-libs = {
    support.* = support/libspa-support
    audio.convert.* = audioconvert/libspa-audioconvert
}
context.modules = [
    { name = libpipewire-module-rt flags = [ ifexists nofail ] }
    { name = libpipewire-module-protocol-native }
    { name = libpipewire-module-metadata }
    { name = libpipewire-module-spa-node-factory }
    { name = libpipewire-module-client-node }
    { name = libpipewire-module-access }
    { name = libpipewire-module-adapter }
    { name = libpipewire-module-link-factory }
    { name = libpipewire-module-session-manager }
    { name = libpipewire-module-protocol-pulse }
]
context.objects = [
    { factory = spa-node-factory
      args = { factory.name = support.node.driver node.name = Dummy-Driver priority.driver = 20000 } }
]
)";

// What sets the default devices, for WirePlumber 0.4, which has it only beside what opens hardware.
constexpr char sessionConfiguration[] = R"(
load_module("metadata")
load_module("default-nodes", { ["use-persistent-storage"] = false })
)";

std::string list(const std::string& type)
{
    return outputOf({"pw-cli", "ls", type});
}

} // namespace

PipeWire::PipeWire()
{
    setenv("PIPEWIRE_RUNTIME_DIR", m_folder.path().c_str(), 1);
    unsetenv("PIPEWIRE_REMOTE");
    const Options options{.environment = {{"HOME", m_folder.path()},
                                          {"XDG_CONFIG_HOME", m_folder.path()},
                                          {"XDG_STATE_HOME", m_folder.path()},
                                          {"DBUS_SESSION_BUS_ADDRESS", "disabled:"}},
                          .output = m_folder / "log"};
    std::ofstream(m_folder / "server.conf")
        << serverConfiguration << "pulse.properties = { server.address = [ \"" << soundServer() << "\" ] }\n";
    m_server = Process({"pipewire", "-c", m_folder / "server.conf"}, options);
    if (!eventually([&] { return std::filesystem::exists(m_folder / "pipewire-0"); }))
        throw std::runtime_error("PipeWire does not start: " + contents(options.output));
    // WirePlumber 0.4 has a file for each profile, 0.5 a section in the usual one.
    if (std::filesystem::exists("/usr/share/wireplumber/policy.conf")) {
        std::filesystem::create_directories(m_folder / "wireplumber/policy.lua.d");
        std::ofstream(m_folder / "wireplumber/policy.lua.d/95-defaults.lua") << sessionConfiguration;
        m_sessionManager = Process({"wireplumber", "-c", "policy.conf"}, options);
    } else {
        m_sessionManager = Process({"wireplumber", "-p", "policy"}, options);
    }
    if (!eventually([] { return list("Client").find("WirePlumber") != std::string::npos; }))
        throw std::runtime_error("WirePlumber does not start: " + contents(options.output));
}

PipeWire::~PipeWire()
{
    unsetenv("PIPEWIRE_RUNTIME_DIR");
}

std::string PipeWire::nodes()
{
    return list("Node");
}

Process PipeWire::offerCamera(const std::string& node, const std::string& pattern,
                              const std::string& properties)
{
    Process program(
        {"gst-launch-1.0", "-q", "videotestsrc", "is-live=true", "pattern=" + pattern, "!",
         "video/x-raw,format=BGRx,width=320,height=180,framerate=30/1", "!", "pipewiresink", "mode=provide",
         "stream-properties=p,media.class=Video/Source,media.role=Camera,node.description=Other,node.name=" +
             node + properties});
    if (!eventually([&] { return nodes().find(node) != std::string::npos; }, 30))
        throw std::runtime_error("The camera " + node + " does not appear");
    return program;
}

} // namespace vc::harness
