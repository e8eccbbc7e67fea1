// The file of one store, which other processes may write too. Internal to the settings service; use it from
// one thread at a time.
//
// A copy beside it replaces a file that a failing disk or a careless tool has cut off, emptied or zeroed. Its
// first and last line tell whether it is whole. Without the first one, another program has written it.
#pragma once
#include "platform/settings/tree.h"
#include <filesystem>
#include <sys/stat.h>

namespace vc::settings {

class File {
public:
    explicit File(const std::filesystem::path& path);

    struct Loaded {
        Tree tree; // empty when there is no file
        bool restored = false;
    };
    Loaded read() const;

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

    std::filesystem::path copy() const { return path_.string() + ".copy"; }

    std::filesystem::path path_;
    Tree tree_; // the file's content, valid while the file matches seen_
    struct stat seen_ {};
};

} // namespace vc::settings
