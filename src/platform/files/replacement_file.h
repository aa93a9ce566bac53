// A new file that takes a name, and the place of the file that had it, in one step: whoever looks there finds
// the whole old or the whole new file, also after a crash.
#pragma once

#include <string>
#include <utility>

namespace varnock {

class ReplacementFile {
public:
    ReplacementFile() = default;
    ReplacementFile(ReplacementFile&& other) noexcept
        : descriptor_(std::exchange(other.descriptor_, -1)),
          target_(std::move(other.target_)),
          name_(std::exchange(other.name_, {})) {}
    ReplacementFile& operator=(ReplacementFile&& other) noexcept;
    // A file that took no name is gone.
    ~ReplacementFile();

    // An empty file for reading and writing in the target's folder, which may be on another disk than the
    // temporary folder. Native path; 0 or an errno value.
    int create(const std::string& target);
    // One that never gets a name.
    int createTemporary();

    int descriptor() const noexcept { return descriptor_; }
    const std::string& target() const noexcept { return target_; }

    // All of the bytes, at the file's position; 0 or an errno value.
    int write(const void* bytes, std::size_t count) const;

    // Syncs the file and puts it in the target's place, with the target's permissions, owner and extended
    // attributes. When somebody has removed the target, they are those of `former`, the target as it was once
    // opened. 0 or an errno value, the target being untouched then.
    int replaceTarget(int former = -1);

private:
    int createIn(const std::string& folder, unsigned permissions);
    void discard() noexcept;

    int descriptor_ = -1;
    std::string target_;
    std::string name_;  // the temporary name, when the file has one
};

}  // namespace varnock
