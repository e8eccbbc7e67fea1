#include "platform/texture/kernels/blur.h"

namespace vc::texture::VC_KERNEL_SET {
namespace {

void unpack(const BlurJob& job, const uint32_t* in, float* out)
{
    if (job.ten)
        for (int x = 0; x < job.width; ++x) {
            out[4 * x] = float(in[x] & 1023);
            out[4 * x + 1] = float(in[x] >> 10 & 1023);
            out[4 * x + 2] = float(in[x] >> 20 & 1023);
            out[4 * x + 3] = float(in[x] >> 30);
        }
    else
        for (int i = 0; i < job.width * 4; ++i) out[i] = float(reinterpret_cast<const uint8_t*>(in)[i]);
}

void pack(const BlurJob& job, const float* in, uint32_t* out)
{
    if (job.ten)
        for (int x = 0; x < job.width; ++x)
            out[x] = uint32_t(in[4 * x] + .5f) | uint32_t(in[4 * x + 1] + .5f) << 10 |
                     uint32_t(in[4 * x + 2] + .5f) << 20 | uint32_t(in[4 * x + 3] + .5f) << 30;
    else
        for (int i = 0; i < job.width * 4; ++i)
            reinterpret_cast<uint8_t*>(out)[i] = uint8_t(int(in[i] + .5f));
}

// out = a * weight + ...: one more pair of neighbours.
void add(const float* __restrict a, const float* __restrict b, float weight, float* __restrict out, int count)
{
    for (int i = 0; i < count; ++i) out[i] += (a[i] + b[i]) * weight;
}

void start(const float* __restrict in, float weight, float* __restrict out, int count)
{
    for (int i = 0; i < count; ++i) out[i] = in[i] * weight;
}

} // namespace

void blurAcross(const BlurJob& job, int first, int end, float* line)
{
    const int count = job.width * 4, border = job.radius * 4;
    float* const middle = line + border;
    for (int y = first; y < end; ++y) {
        unpack(job, reinterpret_cast<const uint32_t*>(job.data + y * job.stride), middle);
        for (int i = 0; i < border; ++i) { // clamp to the edge
            line[i] = middle[i & 3];
            middle[count + i] = middle[count - 4 + (i & 3)];
        }
        float* const out = job.between + long(y) * count;
        start(middle, job.weights[0], out, count);
        for (int i = 1; i <= job.radius; ++i) add(middle - i * 4, middle + i * 4, job.weights[i], out, count);
    }
}

void blurDown(const BlurJob& job, int first, int end, float* line)
{
    const int count = job.width * 4, last = job.height - 1;
    for (int y = first; y < end; ++y) {
        start(job.between + long(y) * count, job.weights[0], line, count);
        for (int i = 1; i <= job.radius; ++i)
            add(job.between + long(y - i < 0 ? 0 : y - i) * count,
                job.between + long(y + i > last ? last : y + i) * count, job.weights[i], line, count);
        pack(job, line, reinterpret_cast<uint32_t*>(job.data + y * job.stride));
    }
}

} // namespace vc::texture::VC_KERNEL_SET
