#include "video/warp/warp.h"
#include "platform/rows/rows.h"
#include "video/warp/kernels/warp.h"

namespace vc::video {

void warp(const Frame& in, const Frame& out, const Perspective& perspective, KernelSet set)
{
    WarpJob job{in, out};
    if (perspective.width != 0 && perspective.height != 0) {
        const double fromOutput[] = {perspective.width / out.width, perspective.height / out.height, 1};
        const double toInput[] = {in.width / perspective.width, in.height / perspective.height, 1};
        for (int i = 0; i < 9; ++i)
            job.matrix[i] = float(toInput[i / 3] * perspective.matrix[i] * fromOutput[i % 3]);
    }
    rows::run(out.height, 16, [&](int first, int end) { VC_PICK_KERNEL(set, warpRows)(job, first, end); });
}

} // namespace vc::video
