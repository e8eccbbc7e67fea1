#include "apo/microphone/ring.h"

namespace vc::microphone {
namespace {

Ring* ringIn(const Channel& channel)
{
    return channel.bytes().size() >= sizeof(Ring) ? reinterpret_cast<Ring*>(channel.bytes().data()) : nullptr;
}

} // namespace

std::string ringName(std::string_view device)
{
    return "Global\\QuorvaneAPOAudioData_" + std::string(device);
}

bool hasConsumer(std::string_view device)
{
    const Channel channel = Channel::join(ringName(device));
    const Ring* const ring = ringIn(channel);
    return ring && channel.hasOwner() && ring->header.consumerFlag;
}

RingWriter::~RingWriter()
{
    std::int32_t expected = id_;
    if (Ring* const ring = ringIn(channel_)) ring->header.writerId.compare_exchange_strong(expected, 0);
}

bool RingWriter::open()
{
    if (ringIn(channel_) && channel_.hasOwner()) return true;
    channel_ = Channel::join(name_);
    Ring* const ring = ringIn(channel_);
    if (!ring || !channel_.hasOwner()) return false;
    ring->header.slotCount = Ring::slotCount;
    ring->header.slotSize = sizeof(Block);
    ring->header.writerId = id_;
    return true;
}

bool RingWriter::write(const Block& block)
{
    Ring* const ring = ringIn(channel_);
    if (!ring || !ring->header.consumerFlag) return false;
    ApoAudioRingHeader& header = ring->header;
    std::int32_t writer = 0;
    if (!header.writerId.compare_exchange_strong(writer, id_) && writer != id_) return false;

    const std::uint32_t counter = header.writeCounter;
    for (int reader = 0; reader < header.maxReaders; ++reader)
        if (header.readerActive[reader] && counter - header.readerCounter[reader] >= Ring::slotCount)
            return false;
    ring->slots[counter % Ring::slotCount] = block;
    header.writeCounter = counter + 1;
    return true;
}

void RingReader::start()
{
    ApoAudioRingHeader& header = ringIn(channel_)->header;
    header.readerCounter[0] = next_ = header.writeCounter;
    for (int reader = 0; reader < header.maxReaders; ++reader) header.readerActive[reader] = reader == 0;
    header.consumerFlag = 1;
}

void RingReader::stop()
{
    ApoAudioRingHeader& header = ringIn(channel_)->header;
    header.consumerFlag = 0;
    header.readerActive[0] = 0;
}

bool RingReader::read(Block& block)
{
    Ring& ring = *ringIn(channel_);
    const std::uint32_t available = ring.header.writeCounter - next_;
    if (available == 0) return false;
    if (available > Ring::slotCount) { // only a damaged header says so
        start();
        return false;
    }
    block = ring.slots[next_ % Ring::slotCount];
    ring.header.readerCounter[0] = ++next_;
    return true;
}

int RingReader::waitingFrames() const
{
    return int(std::min(ringIn(channel_)->header.writeCounter - next_, Ring::slotCount)) * blockFrames;
}

} // namespace vc::microphone
