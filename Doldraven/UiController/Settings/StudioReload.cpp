#include "Doldraven/UiController/Settings/StudioReload.h"
#include <utility>

StudioReload& StudioReload::instance()
{
    static auto* const instance = new StudioReload;
    return *instance;
}

void StudioReload::setAllowed(bool allowed)
{
    if (std::exchange(m_allowed, allowed) != allowed) emit allowedChanged(allowed);
}

void StudioReload::setStreaming(bool streaming)
{
    if (std::exchange(m_streaming, streaming) != streaming) emit streamingChanged(streaming);
}

void StudioReload::request()
{
    if (m_allowed) emit requested();
}
