#include "Doldraven/UiController/OnAirState.h"
#include <utility>

OnAirState& OnAirState::instance()
{
    static auto* const instance = new OnAirState;
    return *instance;
}

void OnAirState::setOnAir(bool onAir)
{
    if (std::exchange(m_onAir, onAir) != onAir) emit changed(onAir);
}

void OnAirState::setStreaming(bool streaming)
{
    if (std::exchange(m_streaming, streaming) != streaming) emit streamingChanged(streaming);
}
