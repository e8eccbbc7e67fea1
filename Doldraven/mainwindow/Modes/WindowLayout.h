// Decides what the main window shows, from the profile and the director switch.
#pragma once

enum class WindowLayout {
    Easy,     // The selected scene is on air, in one screen.
    Director, // The selected scene is edited in a second screen until a transition puts it on air.
    Dual,     // The landscape and the portrait program side by side.
    Voice,    // Audio only: the voice view takes the place of the screens.
};
