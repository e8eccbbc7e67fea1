// Moves the feed into the microphone while it exists.
#pragma once
#include "apo/qrnvirtualmicapo/feed.h"

namespace vc::microphone {

class Player {
public:
    virtual ~Player() = default;
};

// Each returns null when it cannot reach the microphone.
std::unique_ptr<Player> createPipeWirePlayer(Feed& feed);
std::unique_ptr<Player> createPulsePlayer(Feed& feed);

} // namespace vc::microphone
