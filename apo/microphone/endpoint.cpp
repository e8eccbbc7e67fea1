#include "apo/microphone/endpoint.h"
#include "platform/paths/paths.h"
#include <unistd.h>

namespace vc::microphone {
namespace {

// The first argument of the module.
const std::string pulseName = std::string("source_name=") + sourceName + " ";
const std::string pipeWireName = std::string("sink_name=") + sourceName + " ";

constexpr char format[] = "format=s16le rate=48000 channels=2 ";
constexpr char properties[] = "\"device.description='Vireocast Virtual Microphone' "
                              "device.icon_name=audio-input-microphone priority.session=0\"";

using Modules = std::map<std::uint32_t, std::string>; // with their arguments

Modules modulesIn(Connection& server)
{
    const auto onModule = [](pa_context*, const pa_module_info* info, int, void* found) {
        const std::string_view arguments = info && info->argument ? info->argument : "";
        if (arguments.starts_with(pulseName) || arguments.starts_with(pipeWireName))
            static_cast<Modules*>(found)->emplace(info->index, arguments);
    };
    Modules found;
    server.await(pa_context_get_module_info_list(server.context(), onModule, &found));
    return found;
}

struct Source {
    std::uint32_t index = PA_INVALID_INDEX;
    pa_source_state_t state = PA_SOURCE_INVALID_STATE;
};

Source sourceIn(Connection& server)
{
    const auto onSource = [](pa_context*, const pa_source_info* info, int, void* found) {
        if (info) *static_cast<Source*>(found) = {info->index, info->state};
    };
    Source found;
    server.await(pa_context_get_source_info_by_name(server.context(), sourceName, onSource, &found));
    return found;
}

} // namespace

std::uint32_t Endpoint::index()
{
    return sourceIn(server_).index;
}

bool Endpoint::isCaptured()
{
    return sourceIn(server_).state == PA_SOURCE_RUNNING;
}

bool Endpoint::isOpen()
{
    struct {
        Source source;
        bool isRecorded = false;
    } found{sourceIn(server_)};
    const auto onRecording = [](pa_context*, const pa_source_output_info* info, int, void* data) {
        auto& [source, isRecorded] = *static_cast<decltype(found)*>(data);
        isRecorded |= info && info->source == source.index;
    };
    server_.await(pa_context_get_source_output_info_list(server_.context(), onRecording, &found));
    return found.isRecorded || found.source.state == PA_SOURCE_RUNNING;
}

std::string Endpoint::pipe()
{
    return paths::runtime() / "VirtualMicrophone";
}

bool Endpoint::setUp()
{
    const bool isPipeWire = server_.isPipeWire();
    const std::string arguments =
        isPipeWire
            ? pipeWireName + "media.class=Audio/Source/Virtual " + format + "sink_properties=" + properties
            : pulseName + "file=" + pipe() + " " + format + "source_properties=" + properties;
    const Modules present = modulesIn(server_);
    if (present.size() == 1 && present.begin()->second == arguments) return true;
    if (!remove()) return false;

    unlink(pipe().c_str()); // PulseAudio does not take one that is there
    const auto onLoaded = [](pa_context*, std::uint32_t index, void* loaded) {
        *static_cast<bool*>(loaded) = index != PA_INVALID_INDEX;
    };
    bool loaded = false;
    server_.await(pa_context_load_module(server_.context(),
                                         isPipeWire ? "module-null-sink" : "module-pipe-source",
                                         arguments.c_str(), onLoaded, &loaded));
    return loaded;
}

// A module that is already gone counts as removed.
bool Endpoint::remove()
{
    for (const auto& [index, arguments] : modulesIn(server_))
        server_.await(pa_context_unload_module(server_.context(), index, nullptr, nullptr));
    return server_.isReady();
}

} // namespace vc::microphone
