// Which optional modules this build of the SDK carries. Modules are known by number only.
#pragma once
#include <qvxsdk/QvxList.h>
#include <qvxsdk/QvxResult.h>

namespace QVXSDK {

enum QvxModule : int {};

class QVXSDK_API QvxModuleInfo {
public:
    static QvxList<QvxModule> getSupportedModules(); // empty before QvxCore::init
    // Modules are built in, so there is nothing to load: MODULE_NOT_LOADED for the two that this build
    // lacks (30 and 50), INVALID_PARAMETER for all others.
    static QvxResult loadModule(QvxModule module, const wchar_t* path);
    static void unloadModule(QvxModule module);
    static bool isNVIDIAMaxineAudioEffectsSupported();
    static bool isNVIDIAMaxineVideoEffectsSupported(wchar_t* path);
};

} // namespace QVXSDK
