// Mounted shares of other computers: conversion between their local paths and their network names.
#pragma once

#include <iosfwd>
#include <string>
#include <vector>

namespace varnock {

class NetworkMounts {
public:
    // Reads lines in the format of /proc/self/mountinfo.
    explicit NetworkMounts(std::istream& table);
    static NetworkMounts present();

    // Returns "//server/share/file" for an absolute path. Empty for a file of this computer.
    std::string networkName(const std::string& path) const;
    // Returns the local path of "//server/share/file". Empty if the share isn't mounted.
    std::string mountedPath(const std::string& name) const;

private:
    struct Mount {
        std::string folder;
        std::string share;  // empty for disks of this computer
    };

    std::vector<Mount> mounts_;
};

}  // namespace varnock
