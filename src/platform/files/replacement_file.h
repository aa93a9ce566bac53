// The one way to put a new file in an old one's place: in one step, so that whoever looks there finds the
// whole old or the whole new file, also after a crash. What can't be replaced gets the finished bytes
// instead: devices and pipes, and files whose folder is closed or that are mounted one by one, unless
// somebody is reading them. A name such as /dev/stdout is the open stream that the process has, whatever is
// behind it.
#pragma once

#include <optional>
#include <string>
#include <utility>

#include "platform/files/file_rights.h"

namespace varnock {

class ReplacementFile {
public:
    ReplacementFile() = default;
    ReplacementFile(ReplacementFile&& other) noexcept { *this = std::move(other); }
    ReplacementFile& operator=(ReplacementFile&& other) noexcept;
    // A file that hasn't taken the target's place is removed.
    ~ReplacementFile();

    // An empty file for reading and writing, where possible in the target's folder, which may be on another
    // disk than the temporary folder. The target is a native path, and a link to it stays one. An older file
    // there must be writable, though replacing it takes only the folder's permission. 0 or an errno value.
    int create(const std::string& target);
    // Takes a finished file in the target's folder, to be renamed to the target.
    int adopt(std::string name, const std::string& target);
    // A file that never gets a name.
    int createTemporary();

    int descriptor() const noexcept { return descriptor_; }
    // The caller closes the file, which gets no name.
    int takeDescriptor() noexcept { return std::exchange(descriptor_, -1); }
    const std::string& target() const noexcept { return target_; }

    // All of the bytes, at the file's position; 0 or an errno value.
    int write(const void* bytes, std::size_t count) const;

    // When the new file must be on the disk before `replaceTarget` returns: if it replaces an older file, or
    // always. Outputs can be made again, as long as no older file was lost.
    enum class Safety { ofOlderFile, ofContent };
    // Puts the file in the target's place, with the target's permissions, owner and extended
    // attributes. `former` is the target as the caller has opened it for writing; when somebody has removed
    // it since, its rights still count. 0 or an errno value, the target being untouched then, unless it is a
    // device or a pipe.
    int replaceTarget(Safety safety = Safety::ofOlderFile, int former = -1);
    // After `replaceTarget`: false when the target is another file, with the same bytes.
    bool isInPlace() const noexcept { return isInPlace_; }

private:
    int aimAt(const std::string& target);
    int createIn(const std::string& folder, unsigned permissions);
    int createNamed(const std::string& folder, unsigned permissions);
    int createUnnamed();
    int takeName();
    int putCopy() const;
    int writeInto(int former) const;
    void discard() noexcept;

    int descriptor_ = -1;
    std::string target_;
    int stream_ = -1;                        // the descriptor that the target's name stands for
    std::string name_;                       // the temporary name, when the file has one
    std::optional<FileRights> olderRights_;  // should somebody remove the target meanwhile
    bool isBeside_ = false;
    bool isInPlace_ = false;
};

}  // namespace varnock
