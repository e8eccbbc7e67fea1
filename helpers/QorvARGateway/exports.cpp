#include "helpers/QorvARGateway/gateway.h"
#include <filesystem>

using namespace vc::argateway;
using namespace std::string_view_literals;

namespace {

constexpr const char* program = "Mirthwell";
constexpr std::uint32_t resizeCommand = 12;
constexpr unsigned maxFrameSize = 3840 * 2160 * 4;

bool isIn(int value, int least, int most)
{
    return value >= least && value <= most;
}

int utf16Length(const wchar_t* text)
{
    return int(vc::text::toUtf16(text).size() * sizeof(char16_t));
}

int launch(GatewayContext* gateway, const char* path, const Command& size)
{
    if (!gateway) return AR_INVALID_ARGUMENT;
    if (!gateway->start({path}) || !gateway->waitForStart()) return AR_FAILED;
    return gateway->send(size);
}

int launchEmbedded(GatewayContext* gateway, const wchar_t* path, unsigned long parent, int deviceIndex,
                   std::vector<std::string> look)
{
    if (!gateway || !path) return AR_INVALID_ARGUMENT;
    std::vector<std::string> command{vc::text::toUtf8(path)};
    const auto add = [&](const std::vector<std::string>& words) {
        command.insert(command.end(), words.begin(), words.end());
    };
    if (parent) add({"-parentHWND", std::to_string(parent), "delayed"});
    add({"-hide-uis", parent ? "true" : "false"});
    if (deviceIndex >= 0) add({"-force-device-index", std::to_string(deviceIndex)});
    if (parent) add(look);
    add({"-force-d3d11"});
    return gateway->start(std::move(command)) ? AR_OK : AR_FAILED;
}

std::vector<std::string> background(int color, int disableImage)
{
    char hexadecimal[9];
    std::snprintf(hexadecimal, sizeof hexadecimal, "%08x", unsigned(color));
    return {"-bg-color", hexadecimal, "-disable-background-image", std::to_string(disableImage & 0xff)};
}

int setCallback(GatewayContext* gateway, GatewayContext::Event event, const GatewayCallback* callback)
{
    if (!gateway || !callback) return AR_INVALID_ARGUMENT;
    if (event != GatewayContext::Mouse && !gateway->waitUntilReady()) return AR_FAILED;
    gateway->setCallback(event, *callback);
    return AR_OK;
}

// Copies reported values, each given by its index.
int get(GatewayContext* gateway, int* to, std::initializer_list<int> indices)
{
    if (!gateway || !to) return AR_INVALID_ARGUMENT;
    for (const int index : indices) *to++ = gateway->value(index);
    return AR_OK;
}

int getWhenReady(GatewayContext* gateway, int* to, int index)
{
    if (!gateway || !to) return AR_INVALID_ARGUMENT;
    return gateway->waitUntilReady() ? get(gateway, to, {index}) : AR_FAILED;
}

int loadAvatar(GatewayContext* gateway, const wchar_t* path, const Requests::Callback& callback)
{
    if (!gateway) return AR_INVALID_ARGUMENT;
    if (!gateway->avatar.beginLoad(path, callback)) return AR_OK;
    const ArResult result = gateway->send(Command(9).utf16(path));
    if (result) gateway->avatar.onLoadResult(AR_REQUEST_FAILED);
    return result;
}

// Sends a request whose end Mirthwell reports later.
int request(GatewayContext* gateway, ArRequest kind, const Requests::Callback& callback, bool isValid,
            const std::function<void(Command&)>& build, std::uint32_t code)
{
    if (!gateway) return AR_INVALID_ARGUMENT;
    if (!isValid) {
        gateway->requests.refuse(kind, callback, AR_BAD_REQUEST);
        return AR_OK;
    }
    if (!gateway->requests.begin(kind, callback)) return AR_OK;
    Command command(code);
    build(command);
    const ArResult result = gateway->send(command);
    if (result) gateway->requests.end(kind, AR_REQUEST_FAILED);
    return result;
}

} // namespace

#define COMMAND(name, code, parameters, condition, ...)                                                      \
    int name(GatewayContext* gateway AR_PARAMETERS parameters)                                               \
    {                                                                                                        \
        if (!gateway || !(condition)) return AR_INVALID_ARGUMENT;                                            \
        return gateway->send(Command(code).__VA_ARGS__);                                                     \
    }
#include "helpers/QorvARGateway/commands.def"

// ---- Life cycle

int CreateGateway(GatewayContext** gateway)
{
    if (!gateway || *gateway) return AR_INVALID_ARGUMENT;
    *gateway = new GatewayContext;
    return AR_OK;
}

int InitialAR(GatewayContext* gateway, int64_t size)
{
    return launch(gateway, program, Command(resizeCommand).wide(size));
}

int InitialAREx(GatewayContext* gateway, int64_t size, const char* path)
{
    if (gateway && path && !std::filesystem::exists(path)) return AR_FAILED;
    return launch(gateway, path ? path : program,
                  Command(resizeCommand).arguments(int(size), int(size >> 32), 60));
}

int InitialAREmbedW(GatewayContext* gateway, const wchar_t* path, unsigned long parent, int backgroundColor,
                    int deviceIndex, int disableBackgroundImage)
{
    return launchEmbedded(gateway, path, parent, deviceIndex,
                          background(backgroundColor, disableBackgroundImage));
}

int InitialAREmbedWithWindowParam(GatewayContext* gateway, const wchar_t* path, unsigned long parent,
                                  int screenWidth, int screenHeight, int backgroundColor, int,
                                  int deviceIndex, int disableBackgroundImage)
{
    std::vector<std::string> look{"-screen-width", std::to_string(screenWidth), "-screen-height",
                                  std::to_string(screenHeight)};
    for (std::string& word : background(backgroundColor, disableBackgroundImage))
        look.push_back(std::move(word));
    return launchEmbedded(gateway, path, parent, deviceIndex, std::move(look));
}

int ReleaseGateway(GatewayContext* gateway)
{
    if (!gateway) return AR_INVALID_ARGUMENT;
    delete gateway;
    return AR_OK;
}

int ReleaseGatewayEmbed(GatewayContext* gateway)
{
    return ReleaseGateway(gateway);
}

// ---- Callbacks

#define CALLBACK(name, event)                                                                                \
    int name(GatewayContext* gateway, const GatewayCallback* callback)                                       \
    {                                                                                                        \
        return setCallback(gateway, GatewayContext::event, callback);                                        \
    }
CALLBACK(SetDataArriveCallback, Frame)
CALLBACK(SetD3D11TexArriveCallback, Texture)
CALLBACK(SetLandmarkCallback, Landmarks)
CALLBACK(SetBodyCallback, Body)
CALLBACK(SetHandsCallback, Hands)
CALLBACK(SetMouseEventCallback, Mouse)

// ---- Other commands

int FeedVideoData(GatewayContext* gateway, const void* frame, unsigned length, int64_t value, int a, int b)
{
    if (!gateway || !frame) return AR_INVALID_ARGUMENT;
    if (!gateway->waitUntilReady()) return AR_FAILED;
    if (gateway->value(VideoSource) != 0) return AR_INVALID_STATE;
    if (length > maxFrameSize) return AR_TOO_LARGE;
    Command command(2);
    command.wide(value).u8(a).u8(b).frame = {static_cast<const std::byte*>(frame), length};
    gateway->sendFrame(command);
    return AR_OK;
}

int FeedExternalLandmarks(GatewayContext* gateway)
{
    if (!gateway) return AR_INVALID_ARGUMENT;
    if (!gateway->waitUntilReady()) return AR_FAILED;
    return gateway->value(ArModel) == 2 ? AR_OK : AR_INVALID_STATE;
}

int ResizeEmbededWindow(GatewayContext* gateway, int width, int height, int p3)
{
    if (!gateway) return AR_INVALID_ARGUMENT;
    if (width <= 0 || height <= 0) return AR_OK;
    return gateway->send(Command(resizeCommand).arguments(width, height, std::max(p3, 0)));
}

int SetAvatarSupportedExpressionValue(GatewayContext* gateway, const char* name, int value)
{
    if (!gateway || !name) return AR_INVALID_ARGUMENT;
    if (!gateway->avatar.hasExpressions()) return AR_INVALID_STATE;
    char padded[32] = {};
    std::string_view(name).copy(padded, sizeof padded - 1);
    return gateway->send(Command(31).copy(padded).le32(value));
}

int SetAvatarAccessoriesInfo(GatewayContext* gateway, const wchar_t* name, const ArAccessoryInfo* info)
{
    if (!gateway || !name || !info) return AR_INVALID_ARGUMENT;
    const int index = gateway->avatar.accessoryIndex(name);
    const ArResult result = gateway->send(Command(55).le32(index).copy(*info));
    if (!result) gateway->avatar.changeAccessory(index, *info);
    return result;
}

int SetFilterParam(const void* parameters)
{
    return parameters ? AR_NOT_IMPLEMENTED : AR_INVALID_ARGUMENT;
}

int SetVRMFileW(GatewayContext* gateway, const wchar_t* path, CompletionFunction* function, uint64_t user)
{
    return loadAvatar(gateway, path, {function, user});
}

int SetVRMFileWithSnapshot(GatewayContext* gateway, const wchar_t* path, CompletionFunction* function,
                           uint64_t user)
{
    return loadAvatar(gateway, path, {function, user, true});
}

int LoadBVHFileW(GatewayContext* gateway, const wchar_t* path, CompletionFunction* function, uint64_t user)
{
    return request(
        gateway, AR_MOTION_LOAD, {function, user}, path, [&](Command& command) { command.utf16(path); }, 14);
}

int GenerateThumbnailW(GatewayContext* gateway, const wchar_t* path, int width, int height, int mode,
                       CompletionFunction* function, uint64_t user)
{
    return request(
        gateway, AR_THUMBNAIL, {function, user, true}, path && width && height && isIn(mode, 0, 1),
        [&](Command& command) { command.arguments(width, height).u8(mode).utf16(path); }, 24);
}

int SnapshotRGBA32(GatewayContext* gateway, CompletionFunction* function, uint64_t user)
{
    return request(
        gateway, AR_SNAPSHOT, {function, user, true}, true, [](Command&) {}, 48);
}

// ---- Values

#define VALUE(name, index)                                                                                   \
    int name(GatewayContext* gateway, int* value)                                                            \
    {                                                                                                        \
        return getWhenReady(gateway, value, index);                                                          \
    }
VALUE(GetCurrVideoSource, VideoSource)
VALUE(GetCurrARModel, ArModel)
VALUE(GetCurrentAvatarPoseSrc, PoseSource)

int GetCurrentCameraParam(GatewayContext* gateway, ArVector* first, ArVector* second)
{
    if (!gateway || !first || !second) return AR_INVALID_ARGUMENT;
    return gateway->getCamera(*first, *second);
}

int GetAvatarExpression(GatewayContext* gateway, int type, int* value)
{
    if (!gateway || !value) return AR_INVALID_ARGUMENT;
    if (isIn(type, 0, 17)) return getWhenReady(gateway, value, type);
    *value = 0;
    return AR_FAILED;
}

int GetAvatarMotionRange(GatewayContext* gateway, int kind, int* value)
{
    if (!isIn(kind, 0, 4)) return AR_INVALID_ARGUMENT;
    return getWhenReady(gateway, value, MotionRange + kind);
}

int GetEyeLook(GatewayContext* gateway, int* mode, ArVector* target)
{
    if (const int result = get(gateway, mode, {EyeLook}); result || !target) return result;
    return get(gateway, target->fields, {EyeTarget + 1, EyeTarget, EyeTarget + 2});
}

int GetEyeBrowsMode(GatewayContext* gateway, int* mode, int values[2])
{
    if (const int result = get(gateway, mode, {EyeBrows}); result || !values) return result;
    return get(gateway, values, {EyeBrows + 2, EyeBrows + 1});
}

int GetAvatarPosition(GatewayContext* gateway, ArVector* position)
{
    return get(gateway, position ? position->fields : nullptr, {Position, Position + 1, Position + 2});
}

int GetAvatarPoseCtrl(GatewayContext* gateway, int* control)
{
    const int result = get(gateway, control, {PoseControl});
    if (!result) *control = *control == 0;
    return result;
}

int GetPoseBodyParam(GatewayContext* gateway, unsigned values[2])
{
    return get(gateway, reinterpret_cast<int*>(values), {PoseBody + 1, PoseBody});
}

int GetVMCParam(GatewayContext* gateway, ArVmc* parameters)
{
    return get(gateway, parameters ? &parameters->fields[1] : nullptr,
               {Vmc, Vmc + 1, Vmc + 2, Vmc + 3, Vmc + 4});
}

int GetPerfectSyncBlendShapeStatus(GatewayContext* gateway, ArPerfectSync* status)
{
    if (!gateway || !status) return AR_INVALID_ARGUMENT;
    status->isOn = gateway->value(SyncOn) != 0;
    status->status = gateway->value(SyncStatus);
    for (int i = 0; i < SyncLast - SyncBlocks; ++i)
        status->blocks[i / 4][i % 4] = gateway->value(SyncBlocks + i);
    status->last = gateway->value(SyncLast);
    return AR_OK;
}

int GetAvatarSupportedExpressionCount(GatewayContext* gateway)
{
    return gateway ? gateway->avatar.expressionCount() : 0;
}

int GetAvatarSupportedExpressionList(GatewayContext* gateway, const char** names)
{
    return gateway && names && gateway->avatar.getExpressionNames(names) ? AR_OK : AR_INVALID_ARGUMENT;
}

int GetAvatarSupportedExpressionValue(GatewayContext* gateway, const char* name, int* value)
{
    if (!gateway || !name || !value) return AR_INVALID_ARGUMENT;
    if (!gateway->avatar.hasExpressions()) return AR_FAILED;
    *value = gateway->avatar.expressionValue(name).value_or(*value);
    return AR_OK;
}

int GetAvatarAccessoriesInfos(GatewayContext* gateway, const ArAccessoryTable** table)
{
    if (!gateway) return AR_BAD_REQUEST;
    const ArAccessoryTable* const known = table && !*table ? gateway->avatar.accessories() : nullptr;
    if (!known) return AR_NO_TABLE;
    *table = known;
    return AR_OK;
}
