// The parts of a .tflite file (a FlatBuffer) that inference needs. Every read is checked and throws Error.
#pragma once
#include "platform/infer/infer.h"
#include <cstring>

namespace vc::infer {

using Bytes = std::span<const uint8_t>;

inline void require(bool condition, const char* problem)
{
    if (!condition) throw Error(problem);
}

template <class T>
T readAt(Bytes bytes, size_t at)
{
    require(at <= bytes.size() && sizeof(T) <= bytes.size() - at, "an offset lies outside the model");
    T value;
    std::memcpy(&value, bytes.data() + at, sizeof value);
    return value;
}

// A FlatBuffer table; fields are addressed by their number in the schema. A default table has no fields.
class Table {
public:
    Table() = default;
    Table(Bytes file, size_t reference) : file_(file), at_(reference + readAt<uint32_t>(file, reference)) {}

    template <class T>
    T scalar(int field, T otherwise = 0) const
    {
        const size_t at = find(field);
        return at ? readAt<T>(file_, at) : otherwise;
    }
    Table table(int field) const;
    Bytes array(int field, size_t itemSize = 1) const;
    std::vector<int> integers(int field) const;
    std::vector<Table> tables(int field) const;

private:
    size_t find(int field) const; // 0 if absent

    Bytes file_;
    size_t at_ = 0;
};

enum class Type : int8_t { float32 = 0, float16 = 1, int32 = 2 };

struct TensorInfo {
    Shape shape;
    size_t count = 1;
    Type type = Type::float32;
    Bytes constant; // empty, or `count` items
};

struct OperatorInfo {
    int code = 0;
    std::string customName;
    std::vector<int> inputs; // valid tensor indices
    int output = 0;
    Table options;
    CustomOptions custom;
};

// Refers to the bytes that it was read from.
struct ModelFile {
    std::vector<TensorInfo> tensors;
    std::vector<OperatorInfo> operators;
    int input = 0;
    std::vector<int> outputs;
};

ModelFile readModel(Bytes file);

} // namespace vc::infer
