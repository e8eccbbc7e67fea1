#include "video/denoise/denoise.h"
#include "platform/rows/rows.h"
#include "video/warp/warp.h"
#include <algorithm>
#include <vector>

namespace vc::video {

void denoise(const Frame& in, const Frame& out, const SpatialSettings& settings, KernelSet set)
{
    SpatialJob job{in, out, settings};
    // As the weight approaches 0, only identical pixels count, so the mean changes nothing.
    job.settings.radius =
        settings.weight < 1e-4f ? 0 : std::clamp(settings.radius, 0, SpatialTile::maxRadius);
    const int across = (in.width + SpatialTile::width - 1) / SpatialTile::width;
    const int down = (in.height + SpatialTile::height - 1) / SpatialTile::height;
    rows::run(across * down, 1, [&](int tile, int) {
        thread_local const auto scratch = std::make_unique<SpatialTile>();
        VC_PICK_KERNEL(set, denoiseTile)
        (job, tile % across * SpatialTile::width, tile / across * SpatialTile::height, *scratch);
    });
}

void TemporalDenoiser::adaptHistory(const Frame& in)
{
    if (!history_.empty() && history_.front().frame.format != in.format) history_.clear();
    for (Entry& entry : history_) {
        if (entry.frame.width == in.width && entry.frame.height == in.height) continue;
        const auto pixels = std::make_shared<std::vector<uint8_t>>(size_t(in.width) * in.height * 4);
        const Frame scaled{pixels->data(), in.width * 4L, in.width, in.height, in.format};
        stretch(entry.frame, scaled);
        entry = {scaled, pixels};
    }
}

void TemporalDenoiser::process(const Frame& in, std::shared_ptr<const void> owner, const Frame& out,
                               KernelSet set)
{
    adaptHistory(in);
    history_.push_front({in, std::move(owner)});
    TemporalJob job{.out = out};
    // While the history is short, its oldest frame fills the remaining slots.
    for (size_t i = 0; i < std::size(job.frames); ++i)
        job.frames[i] = history_[std::min(i, history_.size() - 1)].frame;
    rows::run(in.height, 8, [&](int first, int end) { VC_PICK_KERNEL(set, temporalRows)(job, first, end); });
    if (history_.size() == std::size(job.frames)) history_.pop_back();
}

} // namespace vc::video
