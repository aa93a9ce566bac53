// The access rights of a file: its mode, owner, group and extended attributes, which include the access list.
#pragma once

#include <optional>
#include <string>
#include <vector>

namespace varnock {

class FileRights {
public:
    // Reads the rights of the file at a native path. None if they can't be read.
    static std::optional<FileRights> of(const std::string& path);

    // Applies the rights to another file, so that the same people can use it and nobody else. Returns 0, or
    // an errno value if the mode or the access list can't be set. Ignores other rights that can't be set.
    int giveTo(int descriptor) const;

private:
    struct Attribute {
        std::string name;
        std::vector<char> value;
    };

    unsigned mode_ = 0;
    unsigned owner_ = 0;
    unsigned group_ = 0;
    std::vector<Attribute> attributes_;
};

}  // namespace varnock
