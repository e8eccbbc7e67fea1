#include "helpers/QorvARGateway/gateway.h"
#include "platform/log/log.h"
#include <cstring>
#include <utility>

using namespace vc::argateway;
using namespace std::chrono_literals;

namespace {

constexpr auto patience = 30s; // with everything that Mirthwell has to do
constexpr std::chrono::milliseconds pollInterval(1), idlePollInterval(10);
constexpr auto channelInterval = 20ms; // while a channel does not exist
constexpr auto quitPatience = 2s;
constexpr std::uint32_t maxHeaderSize = 4096;
constexpr std::uint32_t quitCommand = 7;
constexpr std::size_t bytesPerPixel = 4;

// Copies the picture at the start of a body, last row first. Returns nothing if the body is too short for it.
std::optional<std::size_t> copyFlipped(const Record& record, std::vector<std::byte>& pixels)
{
    const auto width = std::uint32_t(record.header.arguments[0]);
    const auto height = std::uint32_t(record.header.arguments[1]);
    const std::uint64_t pitch = std::uint64_t(width) * bytesPerPixel;
    if (!width || !height || height > record.body.size() / pitch) return std::nullopt;
    pixels.resize(pitch * height);
    for (std::size_t y = 0; y < height; ++y)
        std::memcpy(&pixels[(height - 1 - y) * pitch], &record.body[y * pitch], pitch);
    return pixels.size();
}

std::shared_ptr<Image> imageOf(const Record& record)
{
    auto image = std::make_shared<Image>();
    if (!copyFlipped(record, image->pixels)) return nullptr;
    image->width = std::uint32_t(record.header.arguments[0]);
    image->height = std::uint32_t(record.header.arguments[1]);
    return image;
}

} // namespace

struct GatewayContext::Source {
    const char* channel;
    std::uint32_t firstType, lastType; // others are taken and ignored
    void (GatewayContext::*handle)(const Record& record);
};

constexpr GatewayContext::Source GatewayContext::sources[] = {
    {"ARAvatar", 0, 1, &GatewayContext::onFrame},
    {"ARReady", 6, 6, &GatewayContext::onReady},
    {"ARStatusData", 8, 8, &GatewayContext::onStatus},
    {"ARLandmarksData", 23, 23, &GatewayContext::onPoints<Landmarks>},
    {"ARThumbnail", 25, 25, &GatewayContext::onImage<AR_THUMBNAIL>},
    {"ARCameraParam", 29, 29, &GatewayContext::onCamera},
    {"ARExpresTbl", 30, 30, &GatewayContext::onExpressions},
    {"ARBodyData", 40, 40, &GatewayContext::onPoints<Body>},
    {"ARHandsData", 39, 39, &GatewayContext::onPoints<Hands>},
    {"ARSnapshot", 49, 49, &GatewayContext::onImage<AR_SNAPSHOT>},
    {"ARMouseEvents", 54, 54, &GatewayContext::onMouse},
    {"ARAvatarSnapshot", 49, 49, &GatewayContext::onAvatarPicture},
    {"D3D11Tex", 58, 58, &GatewayContext::onTexture},
};

// ---- Life cycle

bool GatewayContext::start(std::vector<std::string> command)
{
    stop();
    setDefaults();
    program_.emplace(std::move(command));
    if (!program_->started()) return false;
    isReceiving_ = true;
    for (const Source& source : sources) receivers_.emplace_back([this, &source] { receive(source); });
    return true;
}

void GatewayContext::setDefaults()
{
    for (auto& value : values_) value = 0;
    for (int kind = MotionRange; kind < ValueCount; ++kind) value(kind) = 100;
    heartbeat_.reset();
    lastMouseEvent_ = 0;
    avatar.reset();
    const std::lock_guard lock(mutex_);
    announcedHeaderSize_ = 0;
    camera_.reset();
}

void GatewayContext::stop()
{
    isReceiving_ = false;
    receivers_.clear();
    endProgram();
    requests.abandon();
}

void GatewayContext::endProgram()
{
    if (!program_) return;
    if (!program_->exitStatus()) {
        (void)commands_.post(Command(quitCommand), headerSize(), quitPatience);
        for (const auto end = Clock::now() + quitPatience; !program_->exitStatus() && Clock::now() < end;)
            std::this_thread::sleep_for(20ms);
    }
    program_->kill();
    program_.reset();
}

bool GatewayContext::waitForStart()
{
    const auto deadline = Clock::now() + patience;
    std::unique_lock lock(mutex_);
    while (!changed_.wait_for(lock, 50ms, [this] { return announcedHeaderSize_ != 0; }))
        if (program_->exitStatus() || Clock::now() >= deadline) return false;
    return true;
}

bool GatewayContext::waitUntilReady()
{
    std::unique_lock lock(mutex_);
    return changed_.wait_for(lock, patience, [this] { return announcedHeaderSize_ != 0; });
}

std::uint32_t GatewayContext::headerSize()
{
    const std::lock_guard lock(mutex_);
    return std::max<std::uint32_t>(announcedHeaderSize_, sizeof(RecordHeader));
}

ArResult GatewayContext::send(const Command& command)
{
    if (command.needsReady && !waitUntilReady()) return AR_FAILED;
    if (!commands_.send(command, headerSize(), patience)) return AR_FAILED;
    if (command.rememberedValue != None) value(command.rememberedValue) = command.rememberedNumber;
    return AR_OK;
}

void GatewayContext::sendFrame(const Command& command)
{
    (void)frames_.post(command, headerSize(), Clock::duration::zero());
}

void GatewayContext::setCallback(Event event, const GatewayCallback& callback)
{
    const std::lock_guard lock(mutex_);
    callbacks_[event] = callback;
}

ArResult GatewayContext::getCamera(ArVector& first, ArVector& second)
{
    {
        const std::lock_guard lock(mutex_);
        camera_.reset();
    }
    if (const ArResult result = send(Command(26))) return result;
    std::unique_lock lock(mutex_);
    if (!changed_.wait_for(lock, patience, [this] { return camera_.has_value(); })) return AR_FAILED;
    first = (*camera_)[0];
    second = (*camera_)[1];
    return AR_OK;
}

// ---- Receiving

void GatewayContext::receive(const Source& source)
{
    Mapping mapping(source.channel);
    auto interval = pollInterval;
    while (isReceiving_) {
        if (!mapping.open()) {
            std::this_thread::sleep_for(channelInterval);
            continue;
        }
        mapping.set(Flag::Present, true);
        interval = std::min(interval * 2, idlePollInterval);
        if (mapping.take(Flag::Posted)) {
            interval = pollInterval;
            const std::optional<Record> record = mapping.read();
            if (!record)
                VC_LOG(Warning, "Mirthwell sent a damaged record on %s", source.channel);
            else if (record->header.type >= source.firstType && record->header.type <= source.lastType)
                (this->*source.handle)(*record);
            mapping.set(Flag::Taken, true);
        }
        if (mapping.has(Flag::Closed)) {
            isReceiving_ = false;
            if (source.handle == &GatewayContext::onStatus) onClosed();
        }
        std::this_thread::sleep_for(interval);
    }
}

void GatewayContext::onClosed()
{
    commands_.withdraw();
    frames_.withdraw();
    (void)commands_.post(Command(quitCommand), headerSize(), quitPatience);
}

template <class... Arguments>
void GatewayContext::call(Event event, Arguments... arguments)
{
    std::unique_lock lock(mutex_);
    const GatewayCallback callback = callbacks_[event];
    lock.unlock();
    if (callback.function)
        reinterpret_cast<void (*)(Arguments..., std::uint64_t)>(callback.function)(arguments...,
                                                                                   callback.user);
}

void GatewayContext::onFrame(const Record& record)
{
    const auto size = copyFlipped(record, frame_);
    if (!size) return;
    const auto width = std::uint32_t(record.header.arguments[0]);
    const auto height = std::uint32_t(record.header.arguments[1]);
    call(Frame, static_cast<const void*>(frame_.data()), std::uint32_t(*size),
         std::uint64_t(height) << 32 | width, record.header.type);
}

void GatewayContext::onReady(const Record& record)
{
    if (record.header.headerSize > maxHeaderSize) return;
    const std::lock_guard lock(mutex_);
    announcedHeaderSize_ = record.header.headerSize;
    changed_.notify_all();
}

void GatewayContext::onStatus(const Record& record)
{
    std::array<std::int32_t, ReportedValues> reported;
    if (record.body.size() < sizeof reported) return;
    std::memcpy(reported.data(), record.body.data(), sizeof reported);
    for (std::size_t i = 0; i < reported.size(); ++i) values_[i] = reported[i];
    if (const int result = reported[AvatarLoaded]) avatar.onLoadResult(result);
    if (const int result = reported[MotionLoaded])
        requests.end(AR_MOTION_LOAD, result >= 1 ? AR_DONE : AR_REQUEST_FAILED);
}

void GatewayContext::onCamera(const Record& record)
{
    std::array<ArVector, 2> vectors;
    if (record.body.size() < sizeof vectors) return;
    std::memcpy(vectors.data(), record.body.data(), sizeof vectors);
    const std::lock_guard lock(mutex_);
    camera_ = vectors;
    changed_.notify_all();
}

void GatewayContext::onAvatarPicture(const Record& record)
{
    if (const std::shared_ptr<Image> image = imageOf(record))
        avatar.onPicture(image, record.body.subspan(image->pixels.size()));
}

// Only the handle is passed on: opening the texture needs Direct3D.
void GatewayContext::onTexture(const Record& record)
{
    std::uint64_t handle = 0;
    if (record.body.size() < sizeof handle) return;
    std::memcpy(&handle, record.body.data(), sizeof handle);
    call(Texture, std::uint32_t(handle));
}

void GatewayContext::onMouse(const Record& record)
{
    std::array<std::int32_t, 4> event;
    if (record.body.size() < sizeof event) return;
    std::memcpy(event.data(), record.body.data(), sizeof event);
    const int kind = event[0];
    if ((kind == 1 || kind == 3) && kind == std::exchange(lastMouseEvent_, kind)) return;
    lastMouseEvent_ = kind;
    call(Mouse, static_cast<const std::int32_t*>(event.data()));
}

template <GatewayContext::Event event>
void GatewayContext::onPoints(const Record& record)
{
    call(event, static_cast<const void*>(record.body.data()), std::uint32_t(record.body.size() / 8));
}

template <ArRequest kind>
void GatewayContext::onImage(const Record& record)
{
    const std::shared_ptr<Image> image = imageOf(record);
    requests.end(kind, image ? AR_DONE : AR_REQUEST_FAILED, image);
}
