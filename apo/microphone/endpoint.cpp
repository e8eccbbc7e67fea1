#include "apo/microphone/endpoint.h"
#include "platform/devices/sound.h"

namespace vc::microphone {
namespace {

const std::string feedName = devices::virtualMicrophoneFeed;
const std::string feedArgument = "sink_name=" + feedName + " ";
const std::string sourceArgument = std::string("source_name=") + sourceName + " ";

} // namespace

Endpoint::Modules Endpoint::findModules()
{
    const auto onModule = [](pa_context*, const pa_module_info* info, int, void* data) {
        if (!info || !info->argument) return;
        Modules& found = *static_cast<Modules*>(data);
        const std::string_view arguments = info->argument;
        if (arguments.starts_with(sourceArgument)) found.sources.push_back(info->index);
        if (arguments.starts_with(feedArgument)) found.feeds.push_back(info->index);
    };
    Modules modules;
    server_.await(pa_context_get_module_info_list(server_.context(), onModule, &modules));
    return modules;
}

bool Endpoint::isComplete()
{
    const Modules modules = findModules();
    return modules.sources.size() == 1 && modules.feeds.size() == 1;
}

bool Endpoint::setUp()
{
    if (isComplete()) return true;
    // A monitor cannot take back what it has delivered, so the feed must not rewind.
    return remove() &&
           load("module-null-sink",
                feedArgument +
                    "format=s16le rate=48000 channels=2 norewinds=1 sink_properties=\""
                    "device.description='Vireocast (internal, not for playback)' priority.session=0\"") &&
           load("module-remap-source", sourceArgument + "master=" + feedName +
                                           ".monitor source_properties=\""
                                           "device.description='Vireocast Virtual Microphone' "
                                           "device.icon_name=audio-input-microphone "
                                           "priority.session=0\"");
}

// The source goes first; without its feed the server would connect it to a real microphone.
bool Endpoint::remove()
{
    return removeSource() && unload(findModules().feeds);
}

bool Endpoint::removeSource()
{
    return unload(findModules().sources);
}

bool Endpoint::isCaptured()
{
    const auto onSource = [](pa_context*, const pa_source_info* info, int, void* captured) {
        if (info) *static_cast<bool*>(captured) = info->state == PA_SOURCE_RUNNING;
    };
    bool captured = false;
    server_.await(pa_context_get_source_info_by_name(server_.context(), sourceName, onSource, &captured));
    return captured;
}

bool Endpoint::isOpen()
{
    struct {
        std::uint32_t source = PA_INVALID_INDEX;
        bool isOpen = false;
    } found;
    const auto onSource = [](pa_context*, const pa_source_info* info, int, void* data) {
        if (info) static_cast<decltype(found)*>(data)->source = info->index;
    };
    const auto onRecording = [](pa_context*, const pa_source_output_info* info, int, void* data) {
        auto& [source, isOpen] = *static_cast<decltype(found)*>(data);
        if (info && info->source == source) isOpen = true;
    };
    server_.await(pa_context_get_source_info_by_name(server_.context(), sourceName, onSource, &found));
    if (found.source != PA_INVALID_INDEX)
        server_.await(pa_context_get_source_output_info_list(server_.context(), onRecording, &found));
    return found.isOpen;
}

bool Endpoint::load(const char* module, const std::string& arguments)
{
    const auto onLoaded = [](pa_context*, std::uint32_t index, void* loaded) {
        *static_cast<bool*>(loaded) = index != PA_INVALID_INDEX;
    };
    bool loaded = false;
    server_.await(pa_context_load_module(server_.context(), module, arguments.c_str(), onLoaded, &loaded));
    return loaded;
}

// A module that is already gone counts as unloaded.
bool Endpoint::unload(const std::vector<std::uint32_t>& modules)
{
    for (const std::uint32_t index : modules)
        server_.await(pa_context_unload_module(server_.context(), index, nullptr, nullptr));
    return server_.isReady();
}

} // namespace vc::microphone
