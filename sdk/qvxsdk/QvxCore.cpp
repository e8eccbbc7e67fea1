#include "platform/gst/ptr.h"
#include "platform/paths/paths.h"
#include "platform/screen/screen.h"
#include "qvxsdk/Log/Logger.h"
#include "qvxsdk/Pipeline/FrameAllocator.h"
#include "qvxsdk/Pipeline/SdkThread.h"
#include "qvxsdk/Sink/DiskWork.h"
#include "qvxsdk/Source/Text/FontCache.h"
#include "qvxsdk/Util/ModuleInfo.h"
#include <cstdlib>
#include <filesystem>
#include <gio/gio.h>
#include <gst/gst.h>
#include <qvxsdk/QvxCore.h>

namespace QVXSDK {
namespace {

constexpr char version[] = "1.35.5.4";
bool initialised = false;

// Leave GST_PLUGIN_SYSTEM_PATH alone: setting it would hide the system's elements.
void prepareEnvironment()
{
    const std::string plugins = vc::paths::program() / "Plugin";
    const char* const given = std::getenv("GST_PLUGIN_PATH");
    const std::string folders = given ? given : "";
    if ((":" + folders + ":").find(":" + plugins + ":") == std::string::npos) {
        setenv("GST_PLUGIN_PATH", (folders.empty() ? plugins : plugins + ":" + folders).c_str(), 1);
        // A host that has started GStreamer itself gets our elements all the same.
        if (gst_is_initialized()) gst_registry_scan_path(gst_registry_get(), plugins.c_str());
    }
    setenv("GST_REGISTRY", (vc::paths::cache() / "registry.bin").c_str(), 0);
}

// Streams connect directly, unless the user names a GIO proxy resolver. The desktop's resolvers fork a helper
// on their first lookup, and the copy-on-write faults after a fork stall every graph for up to two seconds.
// GIO keeps its first choice, so the variable is removed again before child processes can inherit it.
void chooseProxyResolver()
{
    constexpr char variable[] = "GIO_USE_PROXY_RESOLVER";
    if (std::getenv(variable)) return;
    setenv(variable, "dummy", 1);
    g_proxy_resolver_get_default();
    unsetenv(variable);
}

void rank(GType kind, const char* name, unsigned rank)
{
    const GstPtr<GstPluginFeature> feature(gst_registry_find_feature(gst_registry_get(), name, kind));
    if (!feature) return;
    gst_plugin_feature_set_rank(feature.get(), rank);
}

} // namespace

QvxResult QvxCore::init(Log::QvxLogLevel level, Log::QvxLogType type, const char* logPath)
{
    if (initialised) return SUCCESS;
    Log::Logger::start(level, type, logPath ? logPath : "");
    Log::Logger::writeLine(std::string("QvxCore: v") + version + " Log Level: " + Log::levelName(level) +
                           " Log Type: " + Log::typeName(type));
    prepareEnvironment();
    chooseProxyResolver();
    gst_init(nullptr, nullptr);
    installFrameAllocator();
    rank(GST_TYPE_DEVICE_PROVIDER_FACTORY, "pipewiredeviceprovider",
         GST_RANK_NONE); // lists each camera again
    // avdec_bmp decodes no BMP; other pictures keep their own decoders, which are ranked higher.
    rank(GST_TYPE_ELEMENT_FACTORY, "gdkpixbufdec", GST_RANK_SECONDARY);
    vc::screen::surviveXErrors(); // a window that closes while it is captured must not end the program
    SdkThread::start();
    registerModules();
    Source::buildFontList();
    initialised = true;
    return SUCCESS;
}

void QvxCore::uninit()
{
    if (!initialised) return;
    Source::releaseSourceCaches();
    completeRecordings(); // with the SDK thread, which hears of the end of a file
    SdkThread::stop();
    // Never call gst_deinit: GStreamer cannot be initialised again afterwards.
    Log::Logger::stop(true);
    initialised = false;
}

void QvxCore::completeRecordings()
{
    Sink::finishBackgroundWork();
}

const char* QvxCore::getVersion()
{
    return version;
}

} // namespace QVXSDK
