#include "platform/nvidia/library.h"
#include <dlfcn.h>
#include <set>

namespace vc::nvidia {
namespace {

namespace fs = std::filesystem;

// dlopen() takes no search folder, but it reuses what is already loaded. Its error begins with the name of
// the dependency that it could not find, so that one is loaded from beside `file` before the next attempt.
std::shared_ptr<void> open(const fs::path& file, int flags, std::set<fs::path>& tried, std::string& error)
{
    std::vector<std::shared_ptr<void>> dependencies;
    while (true) {
        if (void* const handle = dlopen(file.c_str(), flags)) return {handle, dlclose};
        error = dlerror();
        const std::string name = error.substr(0, error.find(':'));
        const fs::path dependency = file.parent_path() / name;
        if (name.find('/') != name.npos || !tried.insert(dependency).second) return nullptr;
        dependencies.push_back(open(dependency, flags, tried, error));
        if (!dependencies.back()) return nullptr;
    }
}

} // namespace

Library::Library(const fs::path& file, Lifetime lifetime)
{
    std::set<fs::path> tried;
    const int flags = RTLD_NOW | RTLD_LOCAL | (lifetime == Lifetime::process ? RTLD_NODELETE : 0);
    handle_ = open(file, flags, tried, error_);
    if (handle_) error_.clear();
}

void* Library::find(const char* name)
{
    void* const address = handle_ ? dlsym(handle_.get(), name) : nullptr;
    if (!address) missing_.push_back(name);
    return address;
}

} // namespace vc::nvidia
