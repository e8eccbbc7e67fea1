// media FILE [HZ…]: what is in a media file, and how loud these tones are in it.
#include "media.h"
#include <cstdio>
#include <cstdlib>
#include <exception>

int main(int count, char** arguments)
{
    if (count < 2) return std::fprintf(stderr, "usage: media FILE [HZ…]\n"), 2;
    try {
        const vc::harness::Media media(arguments[1]);
        for (const auto& stream : media.streams()) {
            std::printf("%s %s", stream.kind.c_str(), stream.codec.c_str());
            if (stream.width) std::printf(" %ux%u", stream.width, stream.height);
            if (stream.rate)
                std::printf(" %u Hz %u channels level %.1f dB", stream.rate, stream.channels, media.level());
            std::printf(" frames %u duration %.3f s longest gap %.3f s\n", stream.frames, stream.duration,
                        media.longestGap(stream));
        }
        for (int i = 2; i < count; ++i)
            std::printf("%s Hz: %.2f dB\n", arguments[i], media.level(std::atof(arguments[i])));
    } catch (const std::exception& error) {
        return std::fprintf(stderr, "media: %s\n", error.what()), 1;
    }
}
