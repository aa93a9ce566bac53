// Shared folders of other computers: where they are mounted here, and how everybody else calls them.
#pragma once

#include <iosfwd>
#include <string>
#include <vector>

namespace varnock {

class NetworkMounts {
public:
    // Lines of the form that /proc/self/mountinfo has.
    explicit NetworkMounts(std::istream& table);
    static NetworkMounts present();

    // "//server/share/file" for a whole path; empty for a file of this computer.
    std::string networkName(const std::string& path) const;
    // The path of "//server/share/file" here; empty when the share isn't mounted.
    std::string mountedPath(const std::string& name) const;

private:
    struct Mount {
        std::string folder;
        std::string share;  // empty for disks of this computer
    };

    std::vector<Mount> mounts_;
};

}  // namespace varnock
