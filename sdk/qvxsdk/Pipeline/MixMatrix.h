// How sound of one number of channels becomes sound of another without losing voices.
#pragma once
#include <cstdint>

namespace QVXSDK {

class Chain;

constexpr std::uint64_t mask51 = 0x3F;
constexpr std::uint64_t mask71 = 0xC3F;

// Adds an "audiomixmatrix" where a plain conversion would do worse; otherwise nothing. `mask` names the
// places of the output channels; 0: the usual ones.
void addMixMatrix(Chain& chain, int inputs, int outputs, std::uint64_t mask = 0);

} // namespace QVXSDK
