// Folders of this computer that others see as shares, as its file server's settings tell.
#pragma once

#include <iosfwd>
#include <string>
#include <vector>

namespace varnock {

class OwnShares {
public:
    // Settings in the form of smb.conf; one share for each section with a folder.
    OwnShares(std::istream& settings, std::string computer);
    // From the settings of this computer's file server.
    static OwnShares present();

    // The share's name and the way from there on, such as "docs/a.rpt"; empty for a file that nobody else
    // sees.
    std::string findShareForPath(const std::string& path) const;
    // "//computer/docs/a.rpt", or the path itself.
    std::string makeSharePath(const std::string& path) const;
    // The path of "//computer/docs/a.rpt"; empty for names of other computers.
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
