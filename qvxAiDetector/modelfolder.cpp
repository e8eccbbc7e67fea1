#include "qvxAiDetector/modelfolder.h"
#include "platform/text/text.h"
#include <charconv>

namespace vc::detector {

ModelFolder::ModelFolder(std::string path, const char* passphraseName)
    : path_(std::move(path)), passphrase_(datafile::passphrase(passphraseName))
{
}

datafile::Bytes ModelFolder::bytes(const char* file) const
{
    const std::string path = path_ + '/' + file;
    const auto cipher = datafile::read(path);
    if (!cipher) throw std::runtime_error("cannot read " + path);
    auto plain = datafile::decrypt(*cipher, passphrase_);
    if (!plain) throw std::runtime_error("cannot decrypt " + path);
    return std::move(*plain);
}

std::vector<std::string> ModelFolder::lines(const char* file) const
{
    const datafile::Bytes content = bytes(file);
    return text::split(std::string(content.begin(), content.end()), "\n");
}

float ModelFolder::setting(const char* file, const std::string& name) const
{
    for (const std::string& line : lines(file)) {
        float value;
        if (line.starts_with(name + '=') &&
            std::from_chars(line.data() + name.size() + 1, line.data() + line.size(), value).ec ==
                std::errc())
            return value;
    }
    throw std::runtime_error(std::string(file) + " has no valid " + name);
}

void expectShape(const infer::Tensor& tensor, const infer::Shape& shape)
{
    if (tensor.shape != shape) throw std::runtime_error("a model has unexpected inputs or outputs");
}

} // namespace vc::detector
