#include "Doldraven/Manager/Graph/WindowChoice.h"
#include "Doldraven/Manager/SdkText.h"

WindowChoice::Window WindowChoice::find(const Stored& source) const
{
    const auto life = lives.find({source.handle, source.process});
    const vc::screen::WindowLife own = life == lives.end() ? vc::screen::WindowLife() : life->second;
    for (const Window& window : open) {
        const bool sameProgram =
            own.isOpen() && source.process && toQString(window.mProcessName) == source.program;
        if (window.mHandle == source.handle && !window.mTitle.isEmpty() &&
            (sameProgram || toQString(window.mTitle) == source.title))
            return window;
    }
    if (own.isOpen() || source.title.isEmpty()) return {};

    const auto wasOwn = [&](qulonglong handle) { return handle == source.handle || former.contains(handle); };
    for (const Window& window : open) {
        const auto belongsToOther = [&](const Taken& other) {
            return other.handle == window.mHandle && std::ranges::none_of(other.former, wasOwn);
        };
        const auto shown = vc::screen::findOpen(lives, window.mHandle);
        const unsigned opened = shown == lives.end() ? 0 : shown->second.opened;
        if (toQString(window.mTitle) == source.title && opened >= own.closed &&
            std::ranges::none_of(taken, belongsToOther))
            return window;
    }
    return {};
}
