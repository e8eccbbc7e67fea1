// A frame rate as a fraction, never reduced: 60/2 and 30/1 differ for ==, but neither is less than the other.
#pragma once
#include <cstdint>
#include <qvxsdk/QvxExport.h>

namespace QVXSDK {

struct QVXSDK_API QvxFrameRate {
    std::uint32_t mNumerator = 0;
    std::uint32_t mDenominator = 1;

    constexpr QvxFrameRate() = default;
    constexpr QvxFrameRate(std::uint32_t numerator, std::uint32_t denominator)
        : mNumerator(numerator), mDenominator(denominator)
    {
    }

    bool operator==(const QvxFrameRate&) const = default;

    // By value. A rate with the denominator 0 is neither less nor greater than any other.
    bool operator<(const QvxFrameRate& other) const;
    bool operator>(const QvxFrameRate& other) const { return other < *this; }
    // Less, or the same fraction: 30/1 <= 60/2 is false.
    bool operator<=(const QvxFrameRate& other) const { return *this < other || *this == other; }
    bool operator>=(const QvxFrameRate& other) const { return other <= *this; }

    // The same rate within 0.01 frames per second; false when a denominator is 0.
    bool compare(const QvxFrameRate& other) const;
};

} // namespace QVXSDK
