// A shared library of one of NVIDIA's effects SDKs, which the user installs into a folder of their choice.
//
//   Library library(folder / "libNVVideoEffects.so");
//   int (*load)(void*) = nullptr;
//   if (library.isLoaded() && library.resolve(load, "NvVFX_Load")) …
//
// Resolved functions are valid while the object exists.
#pragma once
#include "platform/api.h"
#include <filesystem>
#include <memory>
#include <string>
#include <vector>

namespace vc::nvidia {

class VC_API Library {
public:
    enum class Lifetime { object, process };

    /// Dependencies that the system lacks are taken from the folder of `file`.
    explicit Library(const std::filesystem::path& file, Lifetime lifetime = Lifetime::object);

    bool isLoaded() const { return handle_ != nullptr; }
    /// Why it is not loaded.
    const std::string& error() const { return error_; }

    /// Sets `function` to the entry point, or to null and adds the name to missing().
    template <class Function>
    bool resolve(Function*& function, const char* name)
    {
        function = reinterpret_cast<Function*>(find(name));
        return function != nullptr;
    }
    const std::vector<std::string>& missing() const { return missing_; }

private:
    void* find(const char* name);

    std::shared_ptr<void> handle_;
    std::string error_;
    std::vector<std::string> missing_;
};

} // namespace vc::nvidia
