// Extracts and runs the example command line in an element's header.
#pragma once
#include "dsp/common/tests/measure.h"
#include <cstring>
#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>
#include <unistd.h>

inline std::string exampleOf(const std::string& factory)
{
    std::ifstream source(std::filesystem::path(VC_ELEMENTS) / factory / (factory + ".cpp"));
    const std::string text(std::istreambuf_iterator<char>(source), {});
    const size_t from = text.find("gst-launch-1.0");
    if (from == text.npos) return {};
    size_t end = text.find('\n', from);
    while (text[end - 1] == '\\') end = text.find('\n', end + 1);
    return text.substr(from, end - from);
}

/// Runs the line in a temporary folder and reads the audio file that it writes.
inline measure::Sound soundOf(const std::string& line)
{
    const std::filesystem::path folder =
        std::filesystem::temp_directory_path() / ("vc-audio-" + std::to_string(getpid()));
    std::filesystem::create_directories(folder);
    const std::string run = "cd " + folder.string() + " && " + line + " >log 2>&1";
    EXPECT_EQ(system(run.c_str()), 0) << line << "\n" << std::ifstream(folder / "log").rdbuf();
    measure::Sound sound;
    for (const auto& file : std::filesystem::directory_iterator(folder)) {
        if (file.path().extension() != ".wav") continue;
        std::ifstream wave(file.path(), std::ios::binary);
        const std::string bytes(std::istreambuf_iterator<char>(wave), {});
        const size_t data = bytes.find("data") + 8;
        uint32_t size;
        memcpy(&size, &bytes.at(data - 4), 4);
        sound.resize(size / sizeof(float));
        memcpy(sound.data(), &bytes.at(data), sound.size() * sizeof(float));
    }
    std::filesystem::remove_all(folder);
    return sound;
}
