// How long a recording can go on in the space that is left.
#pragma once

struct StorageState {
    enum Level { Enough, Low, Full, Missing };
    static constexpr int LowSeconds = 15 * 60;

    Level level = Enough;
    int remainingSeconds = 0; // 0 when unknown
};

// `freeMb` is negative for a folder that does not exist. `bitrate` is the kbit/s of all files together.
StorageState judgeStorage(double freeMb, int bitrate);
