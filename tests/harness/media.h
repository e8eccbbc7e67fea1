// Reads a media file as a player would: streams, times, pictures, tones.
//
//   const Media media("recording.mp4");            // throws when ffprobe finds the file damaged
//   media.video().frames;  media.longestGap(media.video());
//   media.picture(1.5).colour(100, 50);            // at 1.5 s, 0xRRGGBB
//   media.level(440);                              // peak of the tone in dB of full scale
//
// From the shell: `media FILE [HZ…]` prints the same.
#pragma once
#include <cstdint>
#include <filesystem>
#include <map>
#include <string>
#include <vector>

namespace vc::harness {

struct Picture {
    unsigned width = 0, height = 0;
    std::vector<std::uint8_t> bgra;
    std::uint32_t colour(unsigned x, unsigned y) const; // 0xRRGGBB
    // How noisy an even surface is: the standard deviation of green in the middle half.
    double grain() const;
};

// Whether no channel differs by more than the tolerance: encoders change colours a little.
bool near(std::uint32_t colour, std::uint32_t expected, int tolerance = 12);

class Media {
public:
    struct Stream {
        int index = 0;
        std::string kind, codec;                       // "video", "h264"
        unsigned width = 0, height = 0;                // pixels
        unsigned rate = 0, channels = 0;               // samples a second
        double duration = 0;                           // seconds, of the packets
        unsigned frames = 0;                           // packets with video or audio
        std::vector<double> times;                     // when each is shown, in order
        std::vector<double> decodeTimes;               // as they stand in the file
        std::map<std::string, std::string> properties; // all that ffprobe says: "pix_fmt", "color_space", …
    };

    explicit Media(std::filesystem::path file);

    const std::vector<Stream>& streams() const { return m_streams; }
    const Stream& video(unsigned number = 0) const { return find("video", number); } // throws without one
    const Stream& audio(unsigned number = 0) const { return find("audio", number); }
    double longestGap(const Stream& stream) const; // seconds between two neighbours of `times`
    // The longest stretch in seconds for which the audio track has no packet. samples() closes such holes.
    double longestAudioHole(unsigned audio = 0) const;

    Picture picture(double seconds, unsigned video = 0) const;
    // Of every frame, the mean colour (0xRRGGBB) of the 32 by 32 pixels around a point.
    std::vector<std::uint32_t> colours(unsigned x, unsigned y) const;
    std::vector<float> samples(unsigned audio = 0, int channel = -1) const; // -1: the channels' mean
    // Of one frequency, or with 0 Hz of everything; of the whole file or a part of it.
    double level(double hz = 0, double from = 0, double seconds = 1e9, unsigned audio = 0) const;

private:
    const Stream& find(const std::string& kind, unsigned number) const;

    std::filesystem::path m_file;
    std::vector<Stream> m_streams;
};

} // namespace vc::harness
