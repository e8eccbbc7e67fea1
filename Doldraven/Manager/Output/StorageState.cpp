#include "Doldraven/Manager/Output/StorageState.h"
#include <QtGlobal>
#include <limits>

namespace {

constexpr qint64 minimumFreeMb = 200;
constexpr qint64 kilobitsPerMb = 8 * 1024;

} // namespace

StorageState judgeStorage(double freeMb, int bitrate)
{
    if (freeMb < 0) return {StorageState::Missing};
    if (freeMb < minimumFreeMb) return {StorageState::Full};
    if (bitrate <= 0) return {StorageState::Enough};
    const qint64 seconds = qint64(freeMb) * kilobitsPerMb / bitrate;
    return {seconds <= StorageState::LowSeconds ? StorageState::Low : StorageState::Enough,
            int(qMin<qint64>(seconds, std::numeric_limits<int>::max()))};
}
