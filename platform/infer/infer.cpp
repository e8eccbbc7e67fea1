#include "platform/infer/infer.h"
#include "platform/infer/operators.h"
#include <bit>

namespace vc::infer {
namespace {

constexpr int dequantize = 6; // the operator that widens float16 constants

// The memory of all tensors. Intermediate results share buffers, which keeps them in the cache.
class Arena {
public:
    float* allocate(size_t count)
    {
        require((total_ += count) <= maxValues, "the model needs too much memory");
        return buffers_.emplace_back(count + slack).data();
    }
    float* borrow(size_t count)
    {
        const auto found = unused_.find(count);
        return found == unused_.end() ? allocate(count) : unused_.extract(found).mapped();
    }
    void giveBack(float* buffer, size_t count) { unused_.emplace(count, buffer); }

private:
    static constexpr size_t slack = 16; // XNNPACK reads past the end of its inputs
    static constexpr size_t maxValues = 1 << 26;

    std::vector<std::vector<float>> buffers_;
    std::multimap<size_t, float*> unused_;
    size_t total_ = 0;
};

// Moves exponent and mantissa into place, then corrects the exponent's bias. Infinity becomes a large number.
float widen(uint16_t half)
{
    return std::bit_cast<float>(uint32_t(half & 0x8000) << 16 | uint32_t(half & 0x7fff) << 13) * 0x1p112f;
}

float* loadConstant(const TensorInfo& tensor, Arena& arena)
{
    float* const values = arena.allocate(tensor.count);
    for (size_t i = 0; i < tensor.count; ++i)
        values[i] = tensor.type == Type::float16 ? widen(readAt<uint16_t>(tensor.constant, 2 * i))
                                                 : readAt<float>(tensor.constant, 4 * i);
    return values;
}

// How often each tensor is read. The caller counts as a reader of the input and the outputs.
std::vector<int> countReaders(const ModelFile& file)
{
    std::vector<int> readers(file.tensors.size());
    ++readers[file.input];
    for (const int index : file.outputs) ++readers[index];
    for (const OperatorInfo& info : file.operators)
        for (const int index : info.inputs) ++readers[index];
    return readers;
}

} // namespace

struct Model::State {
    Arena arena;
    std::vector<Step> steps;
    Tensor input;
    std::vector<Tensor> outputs;
    std::multimap<std::string, CustomOptions> customOptions;

    explicit State(const ModelFile& file)
    {
        std::vector<Operand> operands;
        for (const TensorInfo& tensor : file.tensors) {
            const bool constant = !tensor.constant.empty();
            operands.push_back(
                {&tensor, constant && tensor.type != Type::int32 ? loadConstant(tensor, arena) : nullptr,
                 constant});
        }
        define(operands[file.input]);
        std::vector<int> readers = countReaders(file);
        for (const OperatorInfo& info : file.operators) add(info, operands, readers);

        const auto viewOf = [](const Operand& operand) {
            require(operand.data, "an output is never computed");
            return Tensor{operand.shape(), {operand.data, operand.count()}};
        };
        input = viewOf(operands[file.input]);
        for (const int index : file.outputs) outputs.push_back(viewOf(operands[index]));
    }

    void define(Operand& operand)
    {
        require(!operand.data && !operand.constant, "a tensor is written twice");
        operand.data = arena.borrow(operand.count());
    }

    void add(const OperatorInfo& info, std::vector<Operand>& operands, std::vector<int>& readers)
    {
        Node node{info};
        for (const int index : info.inputs) node.inputs.push_back(operands[index]);
        Operand& output = operands[info.output];
        if (info.code == dequantize) {
            require(node.inputs.size() == 1 && node.inputs[0].constant && !output.data &&
                        node.inputs[0].count() == output.count(),
                    "only constants can be dequantized");
            output = {output.info, node.inputs[0].data, true};
            return;
        }
        define(output);
        node.output = output;
        steps.push_back(makeStep(node));
        if (!info.customName.empty()) customOptions.emplace(info.customName, info.custom);
        for (const int index : info.inputs)
            if (const Operand& read = operands[index]; --readers[index] == 0 && read.data && !read.constant)
                arena.giveBack(read.data, read.count());
    }
};

Model::Model(std::span<const uint8_t> file) : state_(std::make_unique<State>(readModel(file))) {}

Model::~Model() = default;

const Tensor& Model::input() const
{
    return state_->input;
}

const Tensor& Model::output(size_t index) const
{
    require(index < state_->outputs.size(), "the model has too few outputs");
    return state_->outputs[index];
}

std::vector<CustomOptions> Model::customOptions(const std::string& name) const
{
    std::vector<CustomOptions> result;
    for (auto [found, end] = state_->customOptions.equal_range(name); found != end; ++found)
        result.push_back(found->second);
    return result;
}

void Model::run()
{
    for (const Step& step : state_->steps) step();
}

} // namespace vc::infer
