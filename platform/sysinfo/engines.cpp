#include "platform/sysinfo/engines.h"

bool vc::sysinfo::hasBuiltIn(Engine engine)
{
    switch (engine) { // both run on any processor
    case Engine::BackgroundRemoval:
    case Engine::SuperResolution:
        return true;
    }
    return false;
}
