#include "display.h"
#include <csignal>
#include <cstdlib>
#include <fcntl.h>
#include <stdexcept>
#include <unistd.h>

namespace vc::harness {

Display::Display(unsigned width, unsigned height)
{
    // The server picks a free display number and reports it.
    const std::string screen = std::to_string(width) + "x" + std::to_string(height) + "x24";
    const auto log = m_folder / "log";
    m_server = Process(
        {"sh", "-c",
         "exec Xvfb -displayfd 9 -screen 0 " + screen +
             " -nolisten tcp -noreset +extension Composite +extension RANDR +extension MIT-SHM 9>number"},
        {.environment = {}, .output = log, .folder = m_folder.path()});
    const auto number = [this] { return contents(m_folder / "number"); };
    if (!eventually([&] { return number().ends_with("\n") || !m_server.running(); }) || !m_server.running())
        throw std::runtime_error("Xvfb does not start: " + contents(log));
    m_name = ":" + number().substr(0, number().size() - 1);
    const char* before = std::getenv("DISPLAY");
    m_before = before ? before : "";
    setenv("DISPLAY", m_name.c_str(), 1);
    setenv("VC_TEST_DISPLAY", m_name.c_str(), 1);

    // openbox loses windows that open while it starts, so it signals when it is ready.
    const auto ready = m_folder / "ready";
    m_manager = Process({"openbox", "--startup", "touch " + ready.string()},
                        {.environment = {{"HOME", m_folder.path()},
                                         {"XDG_CONFIG_HOME", m_folder.path()},
                                         {"G_SLICE", ""}}, // it crashes with the one for sanitizers
                         .output = log,
                         .folder = {}});
    if (!eventually([&] { return std::filesystem::exists(ready); }))
        throw std::runtime_error("openbox does not start: " + contents(log));
}

Display::~Display()
{
    m_manager.stop();
    m_server.stop();
    m_before.empty() ? unsetenv("DISPLAY") : setenv("DISPLAY", m_before.c_str(), 1);
    unsetenv("VC_TEST_DISPLAY");
}

std::string Display::tool(std::vector<std::string> command) const
{
    return outputOf(command, {.environment = {{"DISPLAY", m_name}}, .output = {}, .folder = {}});
}

void Display::screenshot(const std::filesystem::path& png) const
{
    tool({"import", "-window", "root", png});
}

std::uint32_t Display::colour(int x, int y) const
{
    const std::string crop = "1x1+" + std::to_string(x) + "+" + std::to_string(y);
    const std::string pixel = tool({"import", "-window", "root", "-crop", crop, "-depth", "8", "rgb:-"});
    if (pixel.size() < 3) throw std::runtime_error("no pixel at " + crop);
    const auto byte = [&](int at) { return std::uint32_t(static_cast<unsigned char>(pixel[at])); };
    return byte(0) << 16 | byte(1) << 8 | byte(2);
}

void Display::move(int x, int y) const
{
    tool({"xdotool", "mousemove", "--sync", std::to_string(x), std::to_string(y)});
}

void Display::click(int x, int y, int button) const
{
    tool({"xdotool", "mousemove", std::to_string(x), std::to_string(y), "click", std::to_string(button)});
}

void Display::key(const std::string& keys) const
{
    tool({"xdotool", "key", keys});
}
void Display::type(const std::string& text) const
{
    tool({"xdotool", "type", "--", text});
}

bool Display::waitForWindow(const std::string& title, double seconds) const
{
    return eventually(
        [&] {
            try {
                return !tool({"xdotool", "search", "--onlyvisible", "--name", title}).empty();
            } catch (const std::runtime_error&) {
                return false; // none yet
            }
        },
        seconds);
}

} // namespace vc::harness
