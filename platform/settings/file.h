// The file of one store, which other processes may write too. Internal to the settings service; use it from
// one thread at a time.
#pragma once
#include "platform/settings/tree.h"
#include <filesystem>
#include <sys/stat.h>

namespace vc::settings {

class File {
public:
    explicit File(const std::filesystem::path& path);

    Tree read() const; // empty when there is no file

    struct Saved {
        bool written = false; // false: the file is as it was
        bool foreign = false; // tree() holds what another process wrote
    };
    // Applies the changes to the file's current content and replaces it atomically. Without changes it only
    // reloads those of other processes.
    Saved save(const Changes& changes);
    const Tree& tree() const { return tree_; }

private:
    bool reload(bool& foreign);

    std::filesystem::path path_;
    Tree tree_; // the file's content, valid while the file matches seen_
    struct stat seen_ {};
};

} // namespace vc::settings
