// Who may use a file: its mode, owner and group, and its extended attributes with the access list among them.
#pragma once

#include <optional>
#include <string>
#include <vector>

namespace varnock {

class FileRights {
public:
    // Of a native path; none when they can't be read.
    static std::optional<FileRights> of(const std::string& path);

    // For another file, which then may be used by the same people and by nobody else. An errno value when its
    // mode or its access list can't be set; what else can't be kept is left out.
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
