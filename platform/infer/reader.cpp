#include "platform/infer/reader.h"
#include <algorithm>

namespace vc::infer {
namespace {

constexpr size_t maxItems = 1 << 14;      // of a list of tables or indices
constexpr size_t maxTensorSize = 1 << 24; // values
constexpr size_t maxRank = 6;

// Custom options are a FlexBuffer: a map whose values have a type and a byte width of their own.
class FlexReader {
public:
    explicit FlexReader(Bytes bytes) : bytes_(bytes) {}

    CustomOptions readMap() const
    {
        const size_t rootWidth = natural(bytes_.size() - 1, 1), packed = natural(bytes_.size() - 2, 1);
        require(packed >> 2 == map, "custom options are not a map");
        const size_t values = follow(bytes_.size() - 2 - rootWidth, rootWidth), width = widthOf(packed);
        const size_t count = lengthOf(values, width);
        const size_t keys = follow(values - 3 * width, width), keyWidth = natural(values - 2 * width, width);
        CustomOptions result;
        for (size_t i = 0; i < count; ++i)
            result[key(follow(keys + i * keyWidth, keyWidth))] =
                numbers(values + i * width, width, natural(values + count * width + i, 1));
        return result;
    }

private:
    enum : size_t { integer = 1, unsignedInteger, real, map = 9, vector, integers, unsignedIntegers, reals };

    static size_t widthOf(size_t packedType) { return size_t(1) << (packedType & 3); }

    uint64_t natural(size_t at, size_t width) const
    {
        require(width <= 8, "custom options have an invalid width");
        uint64_t value = 0;
        for (size_t i = 0; i < width; ++i) value |= uint64_t(readAt<uint8_t>(bytes_, at + i)) << 8 * i;
        return value;
    }
    size_t follow(size_t at, size_t width) const { return at - natural(at, width); }
    size_t lengthOf(size_t list, size_t width) const
    {
        const size_t count = natural(list - width, width);
        require(count <= 1024, "custom options are too long");
        return count;
    }
    std::string key(size_t at) const
    {
        std::string text;
        while (const char letter = readAt<char>(bytes_, at++)) text += letter;
        return text;
    }
    double number(size_t at, size_t width, size_t type) const
    {
        if (type == real) return width == 8 ? readAt<double>(bytes_, at) : readAt<float>(bytes_, at);
        const uint64_t bits = natural(at, width);
        const size_t unused = 64 - 8 * width;
        return type == integer ? double(int64_t(bits << unused) >> unused) : double(bits);
    }
    std::vector<double> numbers(size_t at, size_t width, size_t packed) const
    {
        const size_t type = packed >> 2;
        if (type <= real) return {number(at, width, type)};
        if (type < vector || type > reals) return {};
        const size_t list = follow(at, width), itemWidth = widthOf(packed);
        std::vector<double> result(lengthOf(list, itemWidth));
        for (size_t i = 0; i < result.size(); ++i) {
            const size_t itemType =
                type == vector ? natural(list + result.size() * itemWidth + i, 1) >> 2 : type - vector;
            result[i] = number(list + i * itemWidth, itemWidth, itemType);
        }
        return result;
    }

    Bytes bytes_;
};

template <class T>
const T& item(const std::vector<T>& list, size_t index)
{
    require(index < list.size(), "an index lies outside its list");
    return list[index];
}

TensorInfo readTensor(const Table& table, const std::vector<Table>& buffers)
{
    enum { shape, type, buffer };
    TensorInfo tensor{.shape = table.integers(shape),
                      .type = Type(table.scalar<int8_t>(type)),
                      .constant = item(buffers, table.scalar<uint32_t>(buffer)).array(0)};
    require(tensor.shape.size() <= maxRank, "a tensor has too many dimensions");
    for (const int size : tensor.shape)
        require(size > 0 && (tensor.count *= size_t(size)) <= maxTensorSize, "a tensor has an invalid size");
    require(tensor.type >= Type::float32 && tensor.type <= Type::int32, "unsupported tensor type");
    require(tensor.constant.empty() ||
                tensor.constant.size() == tensor.count * (tensor.type == Type::float16 ? 2 : 4),
            "a constant does not match its shape");
    return tensor;
}

OperatorInfo readOperator(const Table& table, const std::vector<Table>& codes)
{
    enum { codeIndex, inputs, outputs, options = 4, customOptions };
    enum { shortCode, customName, longCode = 3 };
    const Table& code = item(codes, table.scalar<uint32_t>(codeIndex));
    const Bytes name = code.array(customName), custom = table.array(customOptions);
    require(name.size() <= 256 && custom.size() <= 4096, "a custom operator is too large");
    OperatorInfo result{.code = std::max<int>(code.scalar<int8_t>(shortCode), code.scalar<int>(longCode)),
                        .customName = {name.begin(), name.end()},
                        .inputs = table.integers(inputs),
                        .output = item(table.integers(outputs), 0),
                        .options = table.table(options)};
    if (!custom.empty()) result.custom = FlexReader(custom).readMap();
    return result;
}

} // namespace

size_t Table::find(int field) const
{
    if (file_.empty()) return 0;
    const size_t fields = at_ - size_t(readAt<int32_t>(file_, at_)), entry = 4 + 2 * size_t(field);
    if (entry >= readAt<uint16_t>(file_, fields)) return 0;
    const size_t offset = readAt<uint16_t>(file_, fields + entry);
    return offset ? at_ + offset : 0;
}

Table Table::table(int field) const
{
    const size_t at = find(field);
    return at ? Table(file_, at) : Table();
}

Bytes Table::array(int field, size_t itemSize) const
{
    const size_t at = find(field);
    if (!at) return {};
    const size_t header = at + readAt<uint32_t>(file_, at), size = readAt<uint32_t>(file_, header) * itemSize;
    require(size <= file_.size() - header - 4, "a list lies outside the model");
    return file_.subspan(header + 4, size);
}

std::vector<int> Table::integers(int field) const
{
    const Bytes bytes = array(field, 4);
    require(bytes.size() / 4 <= 64, "a list of indices is too long");
    std::vector<int> result(bytes.size() / 4);
    for (size_t i = 0; i < result.size(); ++i) result[i] = readAt<int32_t>(bytes, 4 * i);
    return result;
}

std::vector<Table> Table::tables(int field) const
{
    const Bytes bytes = array(field, 4);
    require(bytes.size() / 4 <= maxItems, "a list of tables is too long");
    std::vector<Table> result;
    for (size_t at = 0; at < bytes.size(); at += 4) result.emplace_back(file_, &bytes[at] - file_.data());
    return result;
}

ModelFile readModel(Bytes file)
{
    enum { operatorCodes = 1, subgraphs, buffers = 4 };
    enum { tensors, inputs, outputs, operators };
    require(file.size() >= 8 && std::memcmp(&file[4], "TFL3", 4) == 0, "not a .tflite model");
    const Table root(file, 0), graph = item(root.tables(subgraphs), 0);
    const std::vector<Table> codes = root.tables(operatorCodes), constants = root.tables(buffers);

    ModelFile model{.input = item(graph.integers(inputs), 0), .outputs = graph.integers(outputs)};
    for (const Table& table : graph.tables(tensors)) model.tensors.push_back(readTensor(table, constants));
    for (const Table& table : graph.tables(operators)) model.operators.push_back(readOperator(table, codes));

    const auto check = [&](int index) { item(model.tensors, size_t(index)); };
    check(model.input);
    std::ranges::for_each(model.outputs, check);
    for (const OperatorInfo& info : model.operators) {
        check(info.output);
        std::ranges::for_each(info.inputs, check);
    }
    return model;
}

} // namespace vc::infer
