// An X display of the test's own: Xvfb with Composite, RANDR and XShm, and openbox as window manager.
//
//   Display display;                       // DISPLAY and VC_TEST_DISPLAY now name it
//   … start a program, display.waitForWindow("Vireocast")
//   display.click(100, 40);  display.key("ctrl+s");  display.screenshot("build/window.png");
//
// From the shell: tests/with-display COMMAND …, in which `import -window root FILE.png` and `xdotool` work.
#pragma once
#include "process.h"
#include <cstdint>

namespace vc::harness {

class Display {
public:
    explicit Display(unsigned width = 1920, unsigned height = 1080);
    ~Display();

    const std::string& name() const { return m_name; } // ":7"
    void screenshot(const std::filesystem::path& png) const;
    std::uint32_t colour(int x, int y) const; // 0xRRGGBB of the screen
    void move(int x, int y) const;
    void click(int x, int y, int button = 1) const;
    void key(const std::string& keys) const; // as xdotool calls them: "Return", "ctrl+shift+s"
    void type(const std::string& text) const;
    bool waitForWindow(const std::string& title, double seconds = 10) const; // part of the title

private:
    std::string tool(std::vector<std::string> command) const;

    Folder m_folder;
    std::string m_name;
    std::string m_before; // DISPLAY outside
    Process m_server, m_manager;
};

} // namespace vc::harness
