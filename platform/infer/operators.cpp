#include "platform/infer/operators.h"
#include <algorithm>
#include <cmath>
#include <xnnpack.h>

// Later versions of XNNPACK deprecate some of these functions, but the first ones lack the replacements.
#pragma GCC diagnostic ignored "-Wdeprecated-declarations"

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

// A step that owns an XNNPACK graph of a single node. The library's other interface, single operators,
// changes with its versions.
class Native {
public:
    /// Calls `define` with the graph, the ids of the first `inputs` tensors of the node, and that of its
    /// output.
    template <class Define>
    Native(const Node& node, size_t inputs, Define define)
    {
        xnn_subgraph_t graph = nullptr;
        check(xnn_create_subgraph(uint32_t(inputs) + 1, 0, &graph));
        const std::unique_ptr<xnn_subgraph, decltype(&xnn_delete_subgraph)> owner(graph, xnn_delete_subgraph);
        std::vector<xnn_external_value> buffers;
        const auto add = [&](const Operand& operand, uint32_t direction) {
            const std::vector<size_t> shape(operand.shape().begin(), operand.shape().end());
            uint32_t id = operand.constant ? XNN_INVALID_VALUE_ID : uint32_t(buffers.size());
            if (!operand.constant) buffers.push_back({id, operand.data});
            check(xnn_define_tensor_value(graph, xnn_datatype_fp32, shape.size(), shape.data(),
                                          operand.constant ? operand.data : nullptr, id,
                                          operand.constant ? 0 : direction, &id));
            return id;
        };
        std::vector<uint32_t> ids;
        for (size_t i = 0; i < inputs; ++i)
            ids.push_back(add(floats(node, i), XNN_VALUE_FLAG_EXTERNAL_INPUT));
        check(define(graph, ids, add(node.output, XNN_VALUE_FLAG_EXTERNAL_OUTPUT)));

        xnn_runtime_t runtime = nullptr;
        check(xnn_create_runtime(graph, &runtime));
        runtime_.reset(runtime, xnn_delete_runtime);
        check(xnn_setup_runtime(runtime, buffers.size(), buffers.data()));
    }
    void operator()() const { check(xnn_invoke_runtime(runtime_.get())); }

private:
    std::shared_ptr<xnn_runtime> runtime_;
};

using Ids = std::vector<uint32_t>;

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
    const Range range = activation(node, fused);
    return Native(node, 3, [&](xnn_subgraph_t graph, const Ids& ids, uint32_t result) {
        if constexpr (depthwise)
            return xnn_define_depthwise_convolution_2d(graph, y.before, x.after, y.after, x.before, y.size,
                                                       x.size, y.stride, x.stride, y.dilation, x.dilation,
                                                       out.channels / in.channels, in.channels, range.low,
                                                       range.high, ids[0], ids[1], ids[2], result, 0);
        else
            return xnn_define_convolution_2d(graph, y.before, x.after, y.after, x.before, y.size, x.size,
                                             y.stride, x.stride, y.dilation, x.dilation, 1, in.channels,
                                             out.channels, range.low, range.high, ids[0], ids[1], ids[2],
                                             result, 0);
    });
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
    return Native(node, 1, [&](xnn_subgraph_t graph, const Ids& ids, uint32_t result) {
        return xnn_define_max_pooling_2d(graph, y.before, x.after, y.after, x.before, y.size, x.size,
                                         y.stride, x.stride, 1, 1, range.low, range.high, ids[0], result, 0);
    });
}

// The second operand has the shape of the first, or is a scalar.
template <auto define>
Step elementwise(const Node& node)
{
    const Operand &a = floats(node, 0), &b = floats(node, 1);
    requireFit(a.shape() == node.output.shape() && (b.shape() == a.shape() || b.count() == 1));
    const Range range = activation(node, 0);
    return Native(node, 2, [&](xnn_subgraph_t graph, const Ids& ids, uint32_t result) {
        return define(graph, range.low, range.high, ids[0], ids[1], result, 0);
    });
}

Step relu(const Node& node)
{
    requireFit(floats(node, 0).shape() == node.output.shape());
    return Native(node, 1, [&](xnn_subgraph_t graph, const Ids& ids, uint32_t result) {
        return xnn_define_clamp(graph, 0, INFINITY, ids[0], result, 0);
    });
}

Step parametricRelu(const Node& node)
{
    const Operand &in = floats(node, 0), &slopes = weights(node, 1);
    requireFit(in.shape() == node.output.shape() && slopes.count() == size_t(Image(in).channels));
    return Native(node, 2, [&](xnn_subgraph_t graph, const Ids& ids, uint32_t result) {
        return xnn_define_prelu(graph, ids[0], ids[1], result, 0);
    });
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
    return Native(node, 1, [&](xnn_subgraph_t graph, const Ids& ids, uint32_t result) {
        return xnn_define_static_resize_bilinear_2d(graph, out.height, out.width, ids[0], result, flags);
    });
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
    {0, elementwise<xnn_define_add2>},
    {2, concatenate},
    {3, convolution<false>},
    {4, convolution<true>},
    {17, maxPool},
    {18, elementwise<xnn_define_multiply2>},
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
