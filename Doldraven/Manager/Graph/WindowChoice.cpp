#include "Doldraven/Manager/Graph/WindowChoice.h"
#include "Doldraven/Manager/Graph/SdkText.h"

WindowChoice::Window WindowChoice::find(const Stored& source) const
{
    const auto lifeOf = [&](qulonglong handle) {
        const auto found = lives.find(handle);
        return found == lives.end() ? vc::screen::WindowLife() : found->second;
    };
    const vc::screen::WindowLife own = lifeOf(source.handle);
    const bool sameProcess = own.isOpen() && own.process == source.process;
    for (const Window& window : open) {
        const bool sameProgram =
            sameProcess && source.process && toQString(window.mProcessName) == source.program;
        if (window.mHandle == source.handle && !window.mTitle.isEmpty() &&
            (sameProgram || toQString(window.mTitle) == source.title))
            return window;
    }
    if (sameProcess || source.title.isEmpty()) return {};
    for (const Window& window : open) {
        const auto belongsToOther = [&](const Taken& other) {
            return other.handle == window.mHandle && other.former != source.handle;
        };
        if (toQString(window.mTitle) == source.title && lifeOf(window.mHandle).opened >= own.closed &&
            std::ranges::none_of(taken, belongsToOther))
            return window;
    }
    return {};
}
