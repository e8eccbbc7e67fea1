// Brings one processor in a source's set of effects into the wanted state.
#pragma once
#include "ui/AutoLogger.h"
#include <qvxsdk/QvxResult.h>

// Enables the processor with these values, or disables it.
template <class Param, class Processor>
void putProcessor(Param& param, const Processor& processor, bool on)
{
    const bool wasOn = param.isProcessorEnabled(processor.type);
    if (!on && !wasOn) return;
    const QVXSDK::QvxResult result = !on     ? param.disableProcessor(processor.type)
                                     : wasOn ? param.updateProcessor(processor)
                                             : param.enableProcessor(processor);
    if (result != QVXSDK::SUCCESS)
        UI_LOG(Error) << "Cannot set the processor" << int(processor.type) << ", result =" << result;
}
