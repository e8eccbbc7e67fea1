#include "helpers/Relaybrook/Relaybrook.h"
#include "apo/microphone/ring.h"
#include "platform/text/text.h"

namespace {

class CopyAudioLib {
public:
    CopyAudioLib(std::int32_t id, const wchar_t* deviceName) : ring_(vc::text::toUtf8(deviceName), id)
    {
        ring_.open();
    }

    // Bytes are counted without a ring too, or a later block could begin in the middle of a sample.
    bool copy(std::span<const std::byte> bytes)
    {
        const bool open = ring_.open();
        const std::span<std::byte> pending = std::as_writable_bytes(std::span(pending_));
        while (!bytes.empty()) {
            const size_t count = std::min(bytes.size(), pending.size() - filled_);
            std::memcpy(pending.data() + filled_, bytes.data(), count);
            bytes = bytes.subspan(count);
            filled_ = (filled_ + count) % pending.size();
            if (filled_ == 0) ring_.write(pending_);
        }
        return open;
    }

private:
    vc::microphone::RingWriter ring_;
    vc::microphone::Block pending_{};
    size_t filled_ = 0;
};

} // namespace

void* CreateCopyAudioLibInstance(std::int32_t id, const wchar_t* deviceName)
{
    return id && deviceName ? new CopyAudioLib(id, deviceName) : nullptr;
}

void DestroyCopyAudioLibInstance(void* instance)
{
    delete static_cast<CopyAudioLib*>(instance);
}

bool CopyAudioData(void* instance, const void* data, std::int64_t, std::int32_t length)
{
    return instance && data && length > 0 &&
           static_cast<CopyAudioLib*>(instance)->copy({static_cast<const std::byte*>(data), size_t(length)});
}
