// A Wayland session as a program sees it that runs under XWayland: an X display for its windows, PipeWire,
// and a portal that shares a screen and a window. Their frames show a white bar that moves over a plain
// colour.
//
//   Wayland session;                    // or declare the test with `vc_test(… WITH wayland)`
//   Wayland::desktop("refuse");         // what the user answers from now on
//
// From the shell: tests/with-wayland sh -c 'desktop refuse; …'. The commands, some of which print something:
//
//   allow, refuse               answers the open question and all later ones
//   wait                        leaves later questions open
//   asks-early                  from now on, the user is asked while the sources are selected and nothing
//   else
//                               closes that question, as on sway
//   asks-late                   the user is asked at the start, as at first
//   monitor NAME                connects another monitor in place of the last one
//   questions                   how often the user was asked
//   asking                      whether a question is open: yes or no
//   shares                      how many shares are open
//   stop                        ends all sharing, like the desktop's panel or a closed window
//   forget                      makes the tokens so far invalid
//   die                         ends the portal, which starts again at once
//   size screen|window WxH      the window lies in a larger picture, of which only its part may be seen
//   colour screen|window RRGGBB
//   still, move                 a still picture is sent once
//   pointer X Y                 moves the mouse pointer, which is a red square, over all shares
//   turn NUMBER                 turns the screen's picture, by PipeWire's video transform; 0 is upright
//   cursor-modes NUMBER         those that the portal offers; 7, which is all, at first
#pragma once
#include "display.h"
#include "pipewire.h"
#include <memory>
#include <optional>

namespace vc::harness {

class PlayedPortal;

class Wayland {
public:
    Wayland();
    ~Wayland();

    // Runs a command in the surrounding session and returns what it prints. Throws if it is unknown.
    static std::string desktop(const std::string& command);

private:
    std::optional<Display> m_display; // unless there is one around
    PipeWire m_pipeWire;
    Folder m_folder;
    Process m_bus;
    std::map<std::string, std::string> m_before; // the environment
    std::unique_ptr<PlayedPortal> m_portal;
};

} // namespace vc::harness
