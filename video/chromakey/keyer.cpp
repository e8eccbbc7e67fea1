#include "video/chromakey/keyer.h"
#include "platform/rows/rows.h"
#include "video/warp/warp.h"
#include <algorithm>
#include <cmath>
#include <mutex>

namespace vc::video {

constexpr int copyBand = 64, passBand = 8;

Frame frameOf(const Texels& plane)
{
    return {reinterpret_cast<uint8_t*>(plane.origin), plane.stride * 4, plane.width, plane.height,
            Format::bgra};
}

void copy(const Frame& from, const Texels& to)
{
    rows::run(to.height, copyBand, [&](int first, int end) {
        VC_PICK_KERNEL(bestKernelSet(), importRows)(from, to, first, end);
    });
}

void copy(const Texels& from, const Frame& to)
{
    rows::run(to.height, copyBand, [&](int first, int end) {
        VC_PICK_KERNEL(bestKernelSet(), exportRows)(from, to, first, end);
    });
}

Image imageOf(const Frame& picture, int width, int height)
{
    Image image(width, height);
    if (picture.width == width && picture.height == height) {
        copy(picture, image.view());
    } else {
        std::vector<uint8_t> pixels(size_t(width) * height * 4);
        const Frame scaled{pixels.data(), width * 4L, width, height, picture.format};
        stretch(picture, scaled);
        copy(scaled, image.view());
    }
    return image;
}

Plate::Plate(const Frame& picture, int width, int height)
    : colour_(imageOf(picture, width, height)), lab_{{width, height}, {width, height}, {width, height}},
      luminance_(width, height)
{
    rows::run(height, passBand, [&](int first, int end) {
        VC_PICK_KERNEL(bestKernelSet(), measurePlate)(planes(), first, end);
    });
}

// The rounds run over a fine histogram, so the frame is read only once.
std::array<float, hueClusters> findHueClusters(const Texels& frame)
{
    std::vector<uint32_t> histogram(hueBins);
    std::mutex merging;
    rows::run(frame.height, copyBand, [&](int first, int end) {
        std::vector<uint32_t> part(hueBins);
        VC_PICK_KERNEL(bestKernelSet(), countHues)(frame, first, end, part.data());
        const std::lock_guard lock(merging);
        std::ranges::transform(histogram, part, histogram.begin(), std::plus());
    });

    std::array<float, hueClusters> centres;
    for (int i = 0; i < hueClusters; ++i) centres[i] = 0.07f * float(i + 1);
    int found = 0;
    for (int round = 0; round < 3; ++round) {
        uint64_t percents[hueClusters] = {}, counts[hueClusters] = {};
        for (int bin = 0; bin < hueBins; ++bin) {
            if (!histogram[bin]) continue;
            const auto distance = [hue = (float(bin) + 0.5f) / hueBins](float centre) {
                return std::abs(hue - centre);
            };
            const auto nearest = std::ranges::min_element(centres, {}, distance) - centres.begin();
            percents[nearest] += uint64_t(histogram[bin]) * (bin * 100 / hueBins);
            counts[nearest] += histogram[bin];
        }
        found = 0;
        for (int i = 0; i < hueClusters; ++i)
            if (counts[i]) centres[found++] = float(double(percents[i]) / double(counts[i]) / 100);
    }
    std::fill(centres.begin() + found, centres.end(), 0);
    return centres;
}

Keyer::Keyer(int width, int height, KernelSet set)
    : set_(set), frames_{{width, height}, {width, height}}, outputs_{{width, height}, {width, height}}
{
}

KeyJob Keyer::prepare(const KeySetup& setup)
{
    KeyJob job{setup.config, input().width >= 3840 ? 2 : 1};
    job.frame = input();
    job.previousFrame = frames_[1 - next_].view();
    job.output = outputs_[next_].view();
    job.previousOutput = outputs_[1 - next_].view();

    const auto viewOf = [](const std::shared_ptr<const Image>& image) {
        return image ? image->view() : Texels();
    };
    job.plate = setup.plate->planes();
    if (setup.adjustedPlate) job.adjustedPlate = setup.adjustedPlate->planes();
    job.staticRegion = viewOf(setup.staticRegion);
    job.dynamicRegion = viewOf(setup.dynamicRegion);
    std::ranges::transform(setup.colourRegions, job.colourRegions, viewOf);

    const auto need = [&](auto& plane) {
        if (!plane.view().origin) plane = {job.frame.width, job.frame.height};
        return plane.view();
    };
    job.keyed = need(keyed_);
    if (job.config.highPerformanceMode == 1) return job;
    job.lightness = need(lightness_);
    job.holes = need(holes_);
    job.eroded = need(eroded_);
    job.main = need(main_);
    job.hair = need(hair_);
    job.edges = need(edges_);
    if (job.config.enableDynamicProtection != 1) return job;
    job.restored = need(restored_);
    std::ranges::copy(findHueClusters(job.frame), job.hues);
    return job;
}

KeyJob Keyer::key(const KeySetup& setup)
{
    const KeyJob job = prepare(setup);
    const auto run = [&](KeyPass* pass) {
        rows::run(job.frame.height, passBand, [&](int first, int end) { pass(job, first, end); });
    };
    run(VC_PICK_KERNEL(set_, keyAgainstPlate));
    if (job.config.highPerformanceMode == 1) {
        run(VC_PICK_KERNEL(set_, mainPass));
    } else {
        run(VC_PICK_KERNEL(set_, findHoles));
        run(VC_PICK_KERNEL(set_, erodeMatte));
        run(VC_PICK_KERNEL(set_, mainPass));
        run(VC_PICK_KERNEL(set_, recoverHair));
        run(VC_PICK_KERNEL(set_, correctEdges));
        if (job.config.enableDynamicProtection == 1) run(VC_PICK_KERNEL(set_, restoreColours));
        run(VC_PICK_KERNEL(set_, finishOutput));
    }
    next_ = 1 - next_;
    return job;
}

} // namespace vc::video
