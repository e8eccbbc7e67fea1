// Converts the result of RtxSupportProbe into an exit code and back.
#pragma once
#include <initializer_list>

// The numbers are those of RtxCapabilityChecker::CheckResult.
enum class RtxSupport { NoCard = 10000, NoSdk = 10001, Usable = 10002 };

// An exit code has eight bits, so the results become 16, 17 and 18.
constexpr int exitCodeOf(RtxSupport support)
{
    return int(support) & 0xff;
}

constexpr RtxSupport rtxSupportOf(int exitCode)
{
    for (const RtxSupport support : {RtxSupport::NoSdk, RtxSupport::Usable})
        if (exitCode == exitCodeOf(support)) return support;
    return RtxSupport::NoCard;
}
