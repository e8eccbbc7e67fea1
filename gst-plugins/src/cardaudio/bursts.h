// Extracts AC-3 frames from a byte stream of IEC 61937 bursts, however the stream is cut into pieces.
//
// A burst is four little-endian 16-bit words (two sync words, the data type, the payload's length in bits)
// followed by the payload with the bytes of each word swapped. What lies between bursts is padding.
#pragma once
#include <algorithm>
#include <cstdint>
#include <span>
#include <vector>

namespace vc::cardaudio {

class BurstReader {
public:
    using Bytes = std::vector<std::uint8_t>;

    // Returns the frames that `piece` completes. It keeps at most one burst, of 8 KiB, between calls.
    std::vector<Bytes> read(std::span<const std::uint8_t> piece)
    {
        pending_.insert(pending_.end(), piece.begin(), piece.end());
        std::vector<Bytes> frames;
        auto rest = std::span<const std::uint8_t>(pending_);
        while (true) {
            const auto found = std::ranges::search(rest, syncWords);
            // The last three bytes may be the start of the sync words.
            rest = found.empty() ? rest.last(std::min(rest.size(), sizeof syncWords - 1))
                                 : rest.subspan(std::size_t(found.begin() - rest.begin()));
            if (rest.size() < headerSize) break;
            const unsigned type = rest[4] | rest[5] << 8;
            const std::size_t size = unsigned(rest[6] | rest[7] << 8) / 16 * 2; // whole words
            if (rest.size() < headerSize + size) break;
            if (type == ac3 && size > 0) frames.push_back(swapped(rest.subspan(headerSize, size)));
            rest = rest.subspan(headerSize + size);
        }
        pending_.erase(pending_.begin(), pending_.end() - std::ptrdiff_t(rest.size()));
        return frames;
    }

private:
    static constexpr std::uint8_t syncWords[] = {0x72, 0xF8, 0x1F, 0x4E};
    static constexpr std::size_t headerSize = 8;
    static constexpr unsigned ac3 = 1;

    static Bytes swapped(std::span<const std::uint8_t> payload)
    {
        Bytes frame(payload.size());
        for (std::size_t i = 0; i < frame.size(); ++i) frame[i] = payload[i ^ 1];
        return frame;
    }

    Bytes pending_;
};

} // namespace vc::cardaudio
