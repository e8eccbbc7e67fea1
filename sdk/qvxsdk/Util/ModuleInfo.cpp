#include "qvxsdk/Util/ModuleInfo.h"
#include "qvxsdk/Log/Logger.h"
#include "qvxsdk/Pipeline/GstHelper.h"
#include <qvxsdk/QvxModuleInfo.h>

namespace QVXSDK {
namespace {

const char logTag[] = "QvxModuleInfo";

constexpr int builtIn[] = {0,  1,  2,  3,  5,  7,  9,  10, 11, 12, 13, 15, 16, 17,
                           18, 19, 21, 22, 23, 24, 25, 29, 31, 35, 47, 48, 52};

QvxList<QvxModule>& supportedModules()
{
    static QvxList<QvxModule> modules;
    return modules;
}

} // namespace

void registerModules()
{
    QvxList<QvxModule> modules;
    for (const int id : builtIn) modules.pushBack(static_cast<QvxModule>(id));
    supportedModules() = modules;
}

QvxList<QvxModule> QvxModuleInfo::getSupportedModules()
{
    return supportedModules();
}

QvxResult QvxModuleInfo::loadModule(QvxModule module, const wchar_t*)
{
    if (module != 30 && module != 50) return INVALID_PARAMETER;
    QVX_LOG(WARNING, "Unloaded module");
    return MODULE_NOT_LOADED;
}

void QvxModuleInfo::unloadModule(QvxModule) {}

bool QvxModuleInfo::isNVIDIAMaxineAudioEffectsSupported()
{
    GstElement* element = GstHelper::createElement("qvxaudions");
    if (!element) return false;
    gboolean supported = FALSE;
    g_object_set(element, "check-rtx", TRUE, nullptr);
    g_object_get(element, "support-rtx", &supported, nullptr);
    gst_object_unref(gst_object_ref_sink(element));
    return supported;
}

bool QvxModuleInfo::isNVIDIAMaxineVideoEffectsSupported(wchar_t*)
{
    return false;
}

} // namespace QVXSDK
