// Converts between channel counts without dropping channels.
#pragma once
#include <cstdint>

namespace QVXSDK {

class Chain;

constexpr std::uint64_t mask51 = 0x3F;
constexpr std::uint64_t mask71 = 0xC3F;

// Adds an "audiomixmatrix" where audioconvert would do worse; otherwise nothing. `mask` gives the output
// channel positions; 0 means the default layout.
void addMixMatrix(Chain& chain, int inputs, int outputs, std::uint64_t mask = 0);

} // namespace QVXSDK
