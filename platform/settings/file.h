// The file of one store, which other processes may write too. Inside of the settings service; one
// thread at a time.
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
    // Lays the changes on what the file holds now and replaces it as a whole. With no changes it only
    // looks for those of others.
    Saved save(const Changes& changes);
    const Tree& tree() const { return tree_; }

private:
    struct Lock;
    bool reload(bool& foreign);
    bool replace(const std::string& text);

    std::filesystem::path path_;
    Tree tree_; // what the file holds, as long as it is the one that seen_ describes
    struct stat seen_ {};
};

} // namespace vc::settings
