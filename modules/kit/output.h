// The bytes of one file of an export, written 64 KB at a time.
#pragma once

#include <string>
#include <vector>

#include "kit/failure.h"
#include "platform/files/replacement_file.h"
#include "platform/memory/kept_blocks.h"

namespace varnock::kit {

// Appends the text as UTF-8; a lone surrogate becomes U+FFFD.
void appendUtf8(std::string& bytes, TextView text);

// Reads the file at a native path.
KeptBytes readWholeFile(const std::string& path);

class Output {
public:
    // Collects the bytes until `take` returns them.
    Output() = default;
    // Writes the job's first file, which the system delivers.
    explicit Output(const ExportCallbacks& system) : system_(&system) {}
    // Writes a file of the module's own. The file gets its name only when it is committed.
    explicit Output(const CString& path);

    Output& operator<<(std::string_view bytes) {
        buffer_ += bytes;
        return flushWhenFull();
    }
    Output& operator<<(TextView text) {
        appendUtf8(buffer_, text);
        return flushWhenFull();
    }
    std::string take() { return std::exchange(buffer_, {}); }
    // Copies an open file from its beginning.
    void copyFrom(int descriptor);
    void commit();

private:
    static constexpr std::size_t bufferSize = 64 << 10;

    Output& flushWhenFull() {
        if (buffer_.size() >= bufferSize && (system_ || !path_.empty())) flush();
        return *this;
    }
    void flush();
    void write(std::string_view bytes);

    const ExportCallbacks* system_ = nullptr;
    CString path_;
    ReplacementFile file_;
    std::string buffer_;
};

}  // namespace varnock::kit
