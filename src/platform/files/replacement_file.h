// Replacement of a file by a new one in a single step, so that other programs always find the complete old or
// the complete new file, even after a crash. All code that replaces files uses this class. Targets that can't
// be replaced are overwritten with the finished bytes: devices, pipes, individually mounted files and files
// in write-protected folders. This fails while somebody reads the file. A name such as /dev/stdout means the
// open stream of the process, whatever is behind it.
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
    // Deletes the file if it hasn't replaced the target.
    ~ReplacementFile();

    // Creates an empty file for reading and writing, if possible in the target's folder, because the
    // temporary folder may be on another disk. The target is a native path; if it is a link, it stays a link.
    // An existing target must be writable, though replacing it requires only the folder's permission. Returns
    // 0 or an errno value.
    int create(const std::string& target);
    // Takes over a finished file in the target's folder, which `replaceTarget` renames to the target.
    int adopt(std::string name, const std::string& target);
    // Creates a file that never gets a name.
    int createTemporary();

    int descriptor() const noexcept { return descriptor_; }
    // Returns the descriptor, which the caller must close. The file never gets a name.
    int takeDescriptor() noexcept { return std::exchange(descriptor_, -1); }
    const std::string& target() const noexcept { return target_; }

    // Writes all bytes at the file's current position. Returns 0 or an errno value.
    int write(const void* bytes, std::size_t count) const;

    // When `replaceTarget` waits until the new file is on the disk. `ofContent`: always. `ofOlderFile`: only
    // if it replaces an older file, which is enough for output that can be produced again.
    enum class Safety { ofOlderFile, ofContent };
    // Puts the file in the target's place, with the target's permissions, owner and extended attributes.
    // `former` is the target's descriptor if the caller has opened it for writing; its rights are used if
    // somebody has deleted the target since. Returns 0 or an errno value. After an error the target is
    // unchanged, unless it is a device or a pipe.
    int replaceTarget(Safety safety = Safety::ofOlderFile, int former = -1);
    // Whether `replaceTarget` put this file in the target's place, instead of copying its bytes into the
    // target.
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
    int stream_ = -1;                        // the descriptor that a target such as /dev/stdout names, or -1
    std::string name_;                       // the temporary name, if the file has one
    std::optional<FileRights> olderRights_;  // the target's rights, in case somebody deletes it
    bool isBeside_ = false;
    bool isInPlace_ = false;
};

}  // namespace varnock
