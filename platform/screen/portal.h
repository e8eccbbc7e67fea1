// Screens and windows that the user shares through the desktop's portal, which is how programs see them in a
// Wayland session.
//
//     ShareRequest request({.kind = Share::Kind::Screen}, [](std::shared_ptr<Share> share, ShareError) { …
//     });
//
// A share is listed by monitors() or windows() while it lasts, and is watched and captured by its index or
// handle, like those of an X11 session.
#pragma once
#include "platform/api.h"
#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <vector>

namespace vc::screen {

VC_API bool isWaylandSession();

enum class Portal {
    NotNeeded, // an X11 session
    Available,
    Missing // a Wayland session whose desktop shares no screens
};
// Callable from any thread. The first call may wait for the session bus, for at most a second.
VC_API Portal portal();

// What the Wayland compositor says about each connected monitor; empty without one. Where the desktop
// finds a shared screen again by its connector, such as on sway, that is part of the text. Elsewhere it is
// the make and model.
VC_API std::vector<std::string> compositorMonitors();

// The sharing ends with the last reference, and with it the desktop's indicator.
class VC_API Share {
public:
    enum class Kind { Screen = 1, Window = 2 };

    virtual ~Share() = default;
    virtual Kind kind() const = 0;
    virtual int monitor() const = 0;          // its index in monitors(); -1 for a window
    virtual std::uint64_t window() const = 0; // its handle in windows(); 0 for a screen
    // Restores this share at the next start without a question. Empty when the desktop gives none.
    virtual std::string token() const = 0;
    // Whether the user stopped the sharing, the window was closed, or the desktop's service ended.
    virtual bool ended() const = 0;
};

enum class ShareError {
    None,
    Refused, // by the user
    Failed   // the portal is missing, or ended while it was asked
};

// Asks the user, or restores an earlier share. Requests go to the desktop one after the other. A token that
// belongs to a share of this process returns that share.
class VC_API ShareRequest {
public:
    struct Options {
        Share::Kind kind = Share::Kind::Screen;
        std::string token; // empty: the desktop asks the user
        // Fails when the desktop asks the user because what the token restores is gone. The chooser is
        // closed; on GNOME and sway it stays open until the user answers it, for nothing.
        bool restoreOnly = false;
        std::string parent; // the window that the desktop's chooser belongs to, such as "x11:1a2b3c"
        // Called once when the share ends other than by its last reference.
        std::function<void()> ended;
    };
    using Answer = std::function<void(std::shared_ptr<Share>, ShareError)>;

    // Returns at once. `answer` is called once, on a thread of its own, unless the request is destroyed
    // before.
    ShareRequest(Options options, Answer answer);
    // Closes the desktop's chooser. Waits for a running callback, unless called from inside it.
    ~ShareRequest();
    ShareRequest(const ShareRequest&) = delete;

private:
    class Work;
    std::shared_ptr<Work> work_;
};

} // namespace vc::screen
