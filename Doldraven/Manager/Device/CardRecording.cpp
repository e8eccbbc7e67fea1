#include "Doldraven/Manager/Device/CardRecording.h"
#include <algorithm>
#include <array>

int CardRecording::bitrate(int width, int height, int fps, int quality)
{
    struct Row {
        int width, height;
        std::array<int, 4> rates;
        std::array<int, 3> bitrates;
    };
    static constexpr Row rows[] = {
        {640, 480, {59, 60}, {4, 8, 20}},
        {720, 480, {59}, {4, 8, 20}},
        {720, 480, {60}, {8, 15, 35}},
        {720, 576, {50}, {8, 15, 35}},
        {1280, 720, {50, 59, 60}, {8, 15, 35}},
        {1280, 800, {59, 60}, {8, 15, 35}},
        {1920, 1080, {24, 29}, {8, 15, 35}},
        {1920, 1080, {30, 50, 59}, {12, 20, 50}},
        {1920, 1080, {60, 120}, {20, 40, 60}},
        {2560, 1440, {59, 60}, {20, 40, 60}},
        {3840, 2160, {24, 25, 29, 30}, {20, 40, 60}},
    };
    for (const Row& row : rows)
        if (row.width == width && row.height == height && fps > 0 && std::ranges::count(row.rates, fps) > 0)
            return row.bitrates[quality == 1 || quality == 2 ? quality - 1 : 2];
    return 60;
}
