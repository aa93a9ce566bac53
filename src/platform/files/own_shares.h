// Folders that this computer shares with others, as read from the settings of its file server.
#pragma once

#include <iosfwd>
#include <string>
#include <vector>

namespace varnock {

class OwnShares {
public:
    // Reads settings in the format of smb.conf, with one share for each section that names a folder.
    OwnShares(std::istream& settings, std::string computer);
    // Reads the settings of this computer's file server.
    static OwnShares present();

    // Returns the share's name and the path within it, such as "docs/a.rpt". Empty if the file isn't shared.
    std::string findShareForPath(const std::string& path) const;
    // Returns "//computer/docs/a.rpt", or `path` itself if the file isn't shared.
    std::string makeSharePath(const std::string& path) const;
    // Returns the local path of "//computer/docs/a.rpt". Empty if `name` isn't in a share of this computer.
    std::string localPath(const std::string& name) const;

private:
    struct Share {
        std::string name;
        std::string folder;
    };

    void read(std::istream& settings, std::string section);

    std::string computer_;
    std::vector<Share> shares_;
};

}  // namespace varnock
