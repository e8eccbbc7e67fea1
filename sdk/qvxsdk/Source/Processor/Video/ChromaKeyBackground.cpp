#include "qvxsdk/Source/Processor/Video/ChromaKeyBackground.h"
#include "platform/paths/paths.h"
#include "platform/text/text.h"
#include "qvxsdk/Log/Logger.h"
#include <dlfcn.h>
#include <filesystem>
#include <fstream>
#include <qvxsdk/QvxResult.h>

namespace QVXSDK::Source::Processor::Video {
namespace {

namespace fs = std::filesystem;
const char logTag[] = "ChromaKeyBackground";

fs::path toPath(const wchar_t* path)
{
    return path ? vc::text::toUtf8(path) : "";
}

bool readFile(const fs::path& path, std::vector<std::uint8_t>& bytes)
{
    std::error_code error;
    const auto size = fs::file_size(path, error);
    if (error) return false;
    bytes.resize(size);
    return bool(std::ifstream(path, std::ios::binary)
                    .read(reinterpret_cast<char*>(bytes.data()), std::streamsize(size)));
}

// Written beside its destination, and removed unless it is committed.
class PendingFile {
public:
    PendingFile(const fs::path& path, const char* suffix) : mPath(path), mBeside(path.string() + suffix) {}
    ~PendingFile() { fs::remove(mBeside, mError); }

    bool write(const std::vector<std::uint8_t>& bytes)
    {
        if (mPath.empty() || fs::is_directory(mPath, mError)) return false;
        std::ofstream file(mBeside, std::ios::binary);
        file.write(reinterpret_cast<const char*>(bytes.data()), std::streamsize(bytes.size()));
        file.close();
        return bool(file);
    }
    bool commit()
    {
        fs::rename(mBeside, mPath, mError);
        return !mError;
    }

private:
    const fs::path mPath, mBeside;
    std::error_code mError;
};

decltype(&vcEstimateKeyPlates) loadEstimator()
{
    void* const library = dlopen((vc::paths::program() / "libvckeyplate.so").c_str(), RTLD_LAZY | RTLD_LOCAL);
    if (!library) QVX_LOG(WARNING, "%s", dlerror());
    return library ? reinterpret_cast<decltype(&vcEstimateKeyPlates)>(dlsym(library, "vcEstimateKeyPlates"))
                   : nullptr;
}

} // namespace

QvxResult estimateChromaKeyBackground(const wchar_t* background, const wchar_t* plate1, const wchar_t* plate2,
                                      vc::video::KeyPlates& result)
{
    std::vector<std::uint8_t> picture;
    if (!readFile(toPath(background), picture)) {
        QVX_LOG(WARNING, "Invalid bg path.");
        return INVALID_FILE;
    }
    if (const auto estimate = loadEstimator(); !estimate || !estimate(picture, result)) {
        QVX_LOG(WARNING, "Failed to save video matting background");
        return OPERATION_FAILED;
    }
    PendingFile first(toPath(plate1), ".1.part"), second(toPath(plate2), ".2.part");
    if (first.write(result.files[0]) && second.write(result.files[1]) && first.commit() && second.commit())
        return SUCCESS;
    QVX_LOG(WARNING, "Invalid output path.");
    return INVALID_FILE;
}

} // namespace QVXSDK::Source::Processor::Video
