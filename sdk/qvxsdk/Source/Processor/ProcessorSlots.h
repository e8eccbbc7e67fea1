// One slot for each kind of effect: its values, and whether it is on. Audio and video sets differ in
// their kinds alone.
#pragma once
#include <qvxsdk/QvxFeature.h>
#include <qvxsdk/QvxResult.h>
#include <tuple>

namespace QVXSDK::Source::Processor {

enum class Change { Enable, Update, Disable };

template <class Processor, class... Kinds>
class ProcessorSlots {
public:
    // Null, when the kind has no slot.
    template <class Type>
    const bool* enabled(Type type) const
    {
        const bool* flag = nullptr;
        forEach(*this, [&](const auto& slot) {
            if (slot.values.type == type) flag = &slot.enabled;
        });
        return flag;
    }

    template <class Type>
    const Processor* get(Type type) const
    {
        const Processor* found = nullptr;
        forEach(*this, [&](const auto& slot) {
            if (slot.values.type == type && slot.enabled) found = &slot.values;
        });
        return found;
    }

    // `refused` is called for a change that does not fit the slot's state.
    template <class Refused>
    QvxResult change(Change change, const Processor& processor, Refused refused)
    {
        return apply(change, processor.type, &processor, refused);
    }
    template <class Type, class Refused>
    QvxResult disable(Type type, Refused refused)
    {
        return apply(Change::Disable, type, nullptr, refused);
    }

private:
    template <class Kind>
    struct Slot {
        bool enabled = false;
        Kind values; // kept while off
    };

    template <class Self, class Function>
    static void forEach(Self& self, Function function)
    {
        std::apply([&](auto&... slot) { (function(slot), ...); }, self.mSlots);
    }

    template <class Type, class Refused>
    QvxResult apply(Change change, Type type, const Processor* processor, Refused refused)
    {
        QvxResult result = NOT_SUPPORTED;
        forEach(*this, [&]<class Kind>(Slot<Kind>& slot) {
            if (slot.values.type != type) return;
            if (slot.enabled == (change == Change::Enable)) {
                refused(change, type);
                result = WRONG_STATE;
                return;
            }
            if (processor) slot.values = static_cast<const Kind&>(*processor);
            slot.enabled = change != Change::Disable;
            result = SUCCESS;
        });
        return result;
    }

    std::tuple<Slot<Kinds>...> mSlots;
};

template <class T>
bool within(const QvxSettingRange<T>& range, T value)
{
    return !(value < range.mMin) && !(range.mMax < value);
}

} // namespace QVXSDK::Source::Processor
