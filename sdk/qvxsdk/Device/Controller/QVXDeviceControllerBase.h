// The interface of a driver, which speaks one protocol of an open device, and what all drivers share.
//
// A driver lives from a successful open until close and is only called with the device's lock held.
#pragma once
#include "platform/link/link.h"
#include "platform/products/products.h"
#include "qvxsdk/Log/Logger.h"
#include <optional>
#include <qvxsdk/Device/Controller/QvxQVXDeviceController.h>

// Logs a warning under the `logTag` in scope and evaluates to `result`.
#define QVX_FAIL(result, text) ::QVXSDK::Device::Controller::fail(result, logTag, __func__, __LINE__, text)

namespace QVXSDK::Device::Controller {

using vc::link::Buffer;
using vc::link::Bytes;
using vc::link::littleEndian;
using vc::link::View;
using vc::products::Capability;
using vc::products::Product;

enum Version { MainVersion, SubVersion, ThirdVersion, FourthVersion, APVersion, DriverVersion };
using Versions = std::array<std::string, 6>;

enum class Topic { System, Hdmi, Audio, Lights };

class QVXDeviceControllerBase {
public:
    virtual ~QVXDeviceControllerBase() = default;

    // A large family divides its operations among several objects.
    virtual QVXDeviceControllerBase& driverFor(Topic) { return *this; }

    // Stores this version, and any other that the same exchange yields.
    virtual QvxResult readVersion(Version, Versions&) { return NOT_SUPPORTED; }

#define OPERATION(name, parameters, ...)                                                                     \
    virtual QvxResult name parameters                                                                        \
    {                                                                                                        \
        return NOT_SUPPORTED;                                                                                \
    }
#include "qvxsdk/Device/Controller/Operations.def"
#undef OPERATION
};

using Driver = std::unique_ptr<QVXDeviceControllerBase>;

// Maps the values of a setting to a device's codes and back. The first matching pair counts.
class Codes {
public:
    struct Pair {
        int value, code;
    };
    using Fallback = std::optional<int>;

    // Without `otherValue`, an unknown code leaves the output unchanged; without `otherCode`, an unknown
    // value is refused.
    constexpr Codes(std::initializer_list<Pair> pairs, Fallback otherValue = {}, Fallback otherCode = {})
        : mOtherValue(otherValue), mOtherCode(otherCode)
    {
        for (const Pair& pair : pairs) mPairs[mCount++] = pair;
    }

    // The values from 0 to `last` are their own codes.
    static constexpr Codes upTo(int last, Fallback otherValue = {}, Fallback otherCode = {})
    {
        Codes codes({}, otherValue, otherCode);
        for (int value = 0; value <= last; ++value) codes.mPairs[codes.mCount++] = {value, value};
        return codes;
    }

    std::span<const Pair> pairs() const { return {mPairs.data(), mCount}; }

    template <class T>
    void decode(int code, T& value) const
    {
        if (const Fallback found = find(&Pair::code, code, &Pair::value, mOtherValue))
            value = static_cast<T>(*found);
    }
    Fallback encode(int value) const { return find(&Pair::value, value, &Pair::code, mOtherCode); }

private:
    Fallback find(int Pair::*key, int wanted, int Pair::*result, Fallback other) const
    {
        for (const Pair& pair : pairs())
            if (pair.*key == wanted) return pair.*result;
        return other;
    }

    std::array<Pair, 24> mPairs{};
    std::size_t mCount = 0;
    Fallback mOtherValue, mOtherCode;
};

inline constexpr Codes onWhenOne = Codes::upTo(1, 0, 1), onUnlessZero = Codes::upTo(1, 1, 1);
inline constexpr Codes ledCodes = Codes::upTo(23, -1);

inline std::uint8_t lowByte(int value)
{
    return static_cast<std::uint8_t>(value);
}

inline QvxResult giveRange(int& min, int& max, int& step, int from, int to)
{
    min = from;
    max = to;
    step = 1;
    return SUCCESS;
}

QvxResult fail(QvxResult result, const char* tag, const char* function, int line, const char* text);

std::string joinNumbers(View bytes, bool hexadecimal = false); // "1.20.3"
std::string textUpToZero(View bytes);

// Which settings a light pattern takes.
struct PatternTraits {
    int pattern;
    bool color, speed, brightness, direction;
};
QvxResult describePattern(std::span<const PatternTraits> table, int pattern, bool& color, bool& speed,
                          bool& brightness, bool& direction);

// Fills the outputs of getEDIDDetailedTimings from the first two blocks of an EDID.
void describeEDID(View edid, QvxEDIDTimingList& timings, int& width, int& height, bool& vrr);

} // namespace QVXSDK::Device::Controller
