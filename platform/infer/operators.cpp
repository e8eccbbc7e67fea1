#include "platform/infer/operators.h"
#include <algorithm>
#include <cmath>
#include <xnnpack.h>

namespace vc::infer {
namespace {

void requireFit(bool condition)
{
    require(condition, "an operator does not fit its tensors");
}

void check(xnn_status status)
{
    require(status == xnn_status_success, "XNNPACK rejected an operator");
}

const Operand& floats(const Node& node, size_t index)
{
    requireFit(index < node.inputs.size() && node.inputs[index].data);
    return node.inputs[index];
}

// XNNPACK packs weights when the operator is created.
const Operand& weights(const Node& node, size_t index)
{
    requireFit(floats(node, index).constant);
    return node.inputs[index];
}

struct Image {
    int height, width, channels;
    float* data;

    explicit Image(const Operand& operand) : data(operand.data)
    {
        const Shape& shape = operand.shape();
        requireFit(shape.size() == 4 && shape[0] == 1);
        height = shape[1], width = shape[2], channels = shape[3];
    }
    float* at(int x, int y) const { return data + (size_t(y) * width + x) * channels; }
};

// A step that owns an XNNPACK operator.
class Native {
public:
    xnn_operator_t* address() { return handle_.get(); }
    operator xnn_operator_t() const { return *handle_; }
    void operator()() const { check(xnn_run_operator(*handle_, nullptr)); }

private:
    static void destroy(xnn_operator_t* handle)
    {
        const std::unique_ptr<xnn_operator_t> owner(handle);
        if (*handle) xnn_delete_operator(*handle);
    }
    std::shared_ptr<xnn_operator_t> handle_{new xnn_operator_t(), destroy};
};

struct Range {
    float low, high;
};

// The clamp of a fused activation: none, ReLU, ReLU -1 to 1, ReLU6.
Range activation(const Node& node, int field)
{
    constexpr Range ranges[] = {{-INFINITY, INFINITY}, {0, INFINITY}, {-1, 1}, {0, 6}};
    const size_t index = node.info.options.scalar<uint8_t>(field);
    require(index < std::size(ranges), "unsupported activation");
    return ranges[index];
}

// One axis of a sliding window.
struct Window {
    int size, stride, dilation, before = 0, after = 0;

    Window(const Node& node, int in, int out, int size, int stride, int dilation = 1)
        : size(size), stride(stride), dilation(dilation)
    {
        for (const int value : {size, stride, dilation}) requireFit(value >= 1 && value <= 16);
        const int reach = (size - 1) * dilation + 1;
        const bool padded = node.info.options.scalar<int8_t>(0) == 0;
        requireFit(padded ? out == (in + stride - 1) / stride
                          : in >= reach && out == (in - reach) / stride + 1);
        const int padding = padded ? std::max(0, (out - 1) * stride + reach - in) : 0;
        before = padding / 2;
        after = padding - before;
    }
};

template <bool depthwise>
Step convolution(const Node& node)
{
    enum { strideX = 1, strideY, fused = depthwise ? 4 : 3, dilationX, dilationY };
    const Table& options = node.info.options;
    const Image in(floats(node, 0)), out(node.output);
    const Operand &kernel = weights(node, 1), &bias = weights(node, 2);
    const Shape& shape = kernel.shape();
    requireFit(shape.size() == 4 && bias.count() == size_t(out.channels));
    requireFit(depthwise ? shape[0] == 1 && shape[3] == out.channels && out.channels % in.channels == 0
                         : shape[0] == out.channels && shape[3] == in.channels);
    const Window y(node, in.height, out.height, shape[1], options.scalar<int>(strideY),
                   options.scalar(dilationY, 1));
    const Window x(node, in.width, out.width, shape[2], options.scalar<int>(strideX),
                   options.scalar(dilationX, 1));
    const int groups = depthwise ? in.channels : 1;
    const Range range = activation(node, fused);
    Native step;
    check(xnn_create_convolution2d_nhwc_f32(
        y.before, x.after, y.after, x.before, y.size, x.size, y.stride, x.stride, y.dilation, x.dilation,
        groups, in.channels / groups, out.channels / groups, in.channels, out.channels, kernel.data,
        bias.data, range.low, range.high, depthwise ? XNN_FLAG_DEPTHWISE_CONVOLUTION : 0, step.address()));
    check(xnn_setup_convolution2d_nhwc_f32(step, 1, in.height, in.width, in.data, out.data, nullptr));
    return step;
}

Step maxPool(const Node& node)
{
    enum { strideX = 1, strideY, width, height, fused };
    const Table& options = node.info.options;
    const Image in(floats(node, 0)), out(node.output);
    requireFit(in.channels == out.channels);
    const Window y(node, in.height, out.height, options.scalar<int>(height), options.scalar<int>(strideY));
    const Window x(node, in.width, out.width, options.scalar<int>(width), options.scalar<int>(strideX));
    const Range range = activation(node, fused);
    Native step;
    check(xnn_create_max_pooling2d_nhwc_f32(y.before, x.after, y.after, x.before, y.size, x.size, y.stride,
                                            x.stride, 1, 1, in.channels, in.channels, in.channels, range.low,
                                            range.high, 0, step.address()));
    check(xnn_setup_max_pooling2d_nhwc_f32(step, 1, in.height, in.width, in.data, out.data, nullptr));
    return step;
}

// The second operand has the shape of the first, or is a scalar.
template <auto create, auto setup>
Step elementwise(const Node& node)
{
    const Operand &a = floats(node, 0), &b = floats(node, 1);
    requireFit(a.shape() == node.output.shape() && (b.shape() == a.shape() || b.count() == 1));
    const size_t countA = a.count(), countB = b.count();
    const Range range = activation(node, 0);
    Native step;
    check(create(range.low, range.high, 0, step.address()));
    check(setup(step, 1, &countA, 1, &countB, a.data, b.data, node.output.data, nullptr));
    return step;
}

Step relu(const Node& node)
{
    const Operand& in = floats(node, 0);
    requireFit(in.count() == node.output.count());
    Native step;
    check(xnn_create_clamp_nc_f32(1, 1, 1, 0, INFINITY, 0, step.address()));
    check(xnn_setup_clamp_nc_f32(step, in.count(), in.data, node.output.data, nullptr));
    return step;
}

Step parametricRelu(const Node& node)
{
    const Operand &in = floats(node, 0), &slopes = weights(node, 1);
    const size_t channels = Image(in).channels;
    requireFit(in.shape() == node.output.shape() && slopes.count() == channels);
    Native step;
    check(xnn_create_prelu_nc_f32(channels, channels, channels, slopes.data, 0, step.address()));
    check(xnn_setup_prelu_nc_f32(step, in.count() / channels, in.data, node.output.data, nullptr));
    return step;
}

Step resizeBilinear(const Node& node)
{
    enum { alignCorners = 2, halfPixelCentres };
    const Image in(floats(node, 0)), out(node.output);
    requireFit(in.channels == out.channels);
    const uint32_t flags = node.info.options.scalar<uint8_t>(alignCorners) ? XNN_FLAG_ALIGN_CORNERS
                           : node.info.options.scalar<uint8_t>(halfPixelCentres)
                               ? 0
                               : XNN_FLAG_TENSORFLOW_LEGACY_MODE;
    Native step;
    check(
        xnn_create_resize_bilinear2d_nhwc_f32(in.channels, in.channels, in.channels, flags, step.address()));
    check(xnn_setup_resize_bilinear2d_nhwc_f32(step, 1, in.height, in.width, out.height, out.width, in.data,
                                               out.data, nullptr));
    return step;
}

Step pad(const Node& node)
{
    const Image in(floats(node, 0)), out(node.output);
    requireFit(node.inputs.size() == 2 && node.inputs[1].info->type == Type::int32);
    // Two amounts for each dimension: before and after.
    const auto before = [&](size_t dimension, int room) {
        const int amount = readAt<int32_t>(node.inputs[1].info->constant, 8 * dimension);
        requireFit(amount >= 0 && amount <= room);
        return amount;
    };
    const int top = before(1, out.height - in.height), left = before(2, out.width - in.width),
              channel = before(3, out.channels - in.channels);
    return [=, count = node.output.count()] {
        std::fill_n(out.data, count, 0.f);
        for (int y = 0; y < in.height; ++y)
            for (int x = 0; x < in.width; ++x)
                std::copy_n(in.at(x, y), in.channels, out.at(x + left, y + top) + channel);
    };
}

// A reshape, or a slice that takes everything.
Step copy(const Node& node)
{
    const Operand& in = floats(node, 0);
    requireFit(in.count() == node.output.count());
    return [from = in.data, count = in.count(), to = node.output.data] { std::copy_n(from, count, to); };
}

Step concatenate(const Node& node)
{
    const Shape& shape = node.output.shape();
    int axis = node.info.options.scalar<int>(0);
    if (axis < 0) axis += int(shape.size());
    requireFit(size_t(axis) < shape.size());
    size_t rows = 1, total = 0;
    for (int i = 0; i < axis; ++i) rows *= shape[i];
    std::vector<std::pair<const float*, size_t>> parts; // with the length of one row
    for (size_t i = 0; i < node.inputs.size(); ++i) {
        const Operand& in = floats(node, i);
        requireFit(in.count() % rows == 0);
        parts.emplace_back(in.data, in.count() / rows);
        total += in.count();
    }
    requireFit(total == node.output.count());
    return [parts, rows, out = node.output.data] {
        float* to = out;
        for (size_t row = 0; row < rows; ++row)
            for (const auto& [from, length] : parts) to = std::copy_n(from + row * length, length, to);
    };
}

// --- Custom operators with which the face mesh refines lips and eyes. Their matrices are 4 x 4, by rows. ---

float option(const Node& node, const char* name)
{
    const auto found = node.info.custom.find(name);
    return found == node.info.custom.end() || found->second.empty() ? 0 : float(found->second[0]);
}

// The transform from an upright crop to the rotated bounding box of some 3D landmarks.
Step landmarksToMatrix(const Node& node)
{
    const Operand& in = floats(node, 0);
    const auto subset = node.info.custom.find("subset_idxs");
    requireFit(node.output.count() == 16 && subset != node.info.custom.end());
    const auto landmark = [&](double index) -> const float* {
        requireFit(index >= 0 && index < double(in.count() / 3));
        return in.data + 3 * size_t(index);
    };
    std::vector<const float*> points;
    for (const double index : subset->second) points.push_back(landmark(index));
    const float *left = landmark(option(node, "left_rotation_idx")),
                *right = landmark(option(node, "right_rotation_idx"));
    const float width = option(node, "output_width"), height = option(node, "output_height"),
                scaleX = option(node, "scale_x"), scaleY = option(node, "scale_y"),
                target = option(node, "target_rotation_radians");
    return [=, m = node.output.data] {
        const float angle = target - std::atan2(right[1] - left[1], right[0] - left[0]);
        const float cos = std::cos(angle), sin = std::sin(angle);
        float minX = INFINITY, minY = INFINITY, maxX = -INFINITY, maxY = -INFINITY;
        for (const float* point : points) {
            const float x = cos * point[0] - sin * point[1], y = sin * point[0] + cos * point[1];
            minX = std::min(minX, x), maxX = std::max(maxX, x);
            minY = std::min(minY, y), maxY = std::max(maxY, y);
        }
        const float midX = (minX + maxX) / 2, midY = (minY + maxY) / 2;
        const float stepX = scaleX * (maxX - minX) / width, stepY = scaleY * (maxY - minY) / height;
        std::fill_n(m, 16, 0.f);
        m[0] = cos * stepX, m[1] = sin * stepY;
        m[4] = -sin * stepX, m[5] = cos * stepY;
        m[3] = cos * midX + sin * midY - (m[0] * width + m[1] * height) / 2;
        m[7] = cos * midY - sin * midX - (m[4] * width + m[5] * height) / 2;
        m[10] = m[15] = 1;
    };
}

void sampleBilinear(const Image& in, float x, float y, float* to)
{
    // Written so that NaN counts as outside.
    if (!(x >= 0 && y >= 0 && x <= float(in.width - 1) && y <= float(in.height - 1))) {
        std::fill_n(to, in.channels, 0.f);
        return;
    }
    const int x0 = int(x), y0 = int(y), x1 = std::min(x0 + 1, in.width - 1),
              y1 = std::min(y0 + 1, in.height - 1);
    const float fx = x - float(x0), fy = y - float(y0);
    const float *a = in.at(x0, y0), *b = in.at(x1, y0), *c = in.at(x0, y1), *d = in.at(x1, y1);
    for (int i = 0; i < in.channels; ++i)
        to[i] = (1 - fy) * (a[i] + fx * (b[i] - a[i])) + fy * (c[i] + fx * (d[i] - c[i]));
}

Step transformImage(const Node& node)
{
    const Image in(floats(node, 0)), out(node.output);
    requireFit(in.channels == out.channels && floats(node, 1).count() == 16);
    return [in, out, m = node.inputs[1].data] {
        for (int row = 0; row < out.height; ++row)
            for (int column = 0; column < out.width; ++column) {
                const float x = float(column) + .5f, y = float(row) + .5f;
                sampleBilinear(in, m[0] * x + m[1] * y + m[3] - .5f, m[4] * x + m[5] * y + m[7] - .5f,
                               out.at(column, row));
            }
    };
}

Step transformLandmarks(const Node& node)
{
    const Operand& in = floats(node, 0);
    requireFit(in.shape() == node.output.shape() && !in.shape().empty() && in.shape().back() == 2 &&
               floats(node, 1).count() == 16);
    return [from = in.data, count = in.count(), m = node.inputs[1].data, to = node.output.data] {
        for (size_t i = 0; i < count; i += 2) {
            to[i] = m[0] * from[i] + m[1] * from[i + 1] + m[3];
            to[i + 1] = m[4] * from[i] + m[5] * from[i + 1] + m[7];
        }
    };
}

constexpr int custom = 32;
constexpr struct {
    int code; // BuiltinOperator of the format's schema
    Step (*make)(const Node&);
    std::string_view name = {};
} operators[] = {
    {0, elementwise<xnn_create_add_nd_f32, xnn_setup_add_nd_f32>},
    {2, concatenate},
    {3, convolution<false>},
    {4, convolution<true>},
    {17, maxPool},
    {18, elementwise<xnn_create_multiply_nd_f32, xnn_setup_multiply_nd_f32>},
    {19, relu},
    {22, copy},
    {23, resizeBilinear},
    {34, pad},
    {45, copy},
    {54, parametricRelu},
    {custom, landmarksToMatrix, "Landmarks2TransformMatrix"},
    {custom, transformImage, "TransformTensorBilinear"},
    {custom, transformLandmarks, "TransformLandmarks"},
};

} // namespace

Step makeStep(const Node& node)
{
    static const xnn_status initialised = xnn_initialize(nullptr);
    require(initialised == xnn_status_success, "XNNPACK does not support this processor");
    for (const auto& row : operators)
        if (row.code == node.info.code && (row.code != custom || row.name == node.info.customName))
            return row.make(node);
    throw Error("unsupported operator " + std::to_string(node.info.code));
}

} // namespace vc::infer
