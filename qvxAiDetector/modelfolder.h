// The encrypted files of a detector. They are decrypted into memory; every failure throws.
#pragma once
#include "helpers/datafile/datafile.h"
#include "platform/infer/infer.h"

namespace vc::detector {

class ModelFolder {
public:
    // `passphraseName` is a key of passphrases.ini.
    ModelFolder(std::string path, const char* passphraseName);

    datafile::Bytes bytes(const char* file) const;
    std::vector<std::string> lines(const char* file) const;
    // A number from a graph text, which has lines of the form "name=0.5".
    float setting(const char* file, const std::string& name) const;

private:
    std::string path_, passphrase_;
};

// Throws unless the tensor has this shape: a folder can hold any model.
void expectShape(const infer::Tensor& tensor, const infer::Shape& shape);

} // namespace vc::detector
