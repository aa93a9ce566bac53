#include "kit/output.h"

#include <unistd.h>

#include <algorithm>
#include <fstream>

#include "platform/files/native_path.h"
#include "platform/memory/kept_blocks.h"

namespace varnock::kit {

void appendUtf8(std::string& bytes, TextView text) {
    const std::size_t start = bytes.size();
    bytes.resize(start + text.size());
    std::size_t plainLength = 0;
    for (; plainLength < text.size() && text[plainLength] < 0x80; ++plainLength)
        bytes[start + plainLength] = static_cast<char>(text[plainLength]);
    bytes.resize(start + plainLength);
    for (std::size_t i = plainLength; i < text.size(); ++i) {
        char32_t code = text[i];
        if (code < 0x80) {
            bytes += static_cast<char>(code);
            continue;
        }
        if (code >= 0xD800 && code < 0xE000) {
            const bool isPair = code < 0xDC00 && i + 1 < text.size() && (text[i + 1] & 0xFC00) == 0xDC00;
            code = isPair ? 0x10000 + ((code & 0x3FF) << 10 | (text[++i] & 0x3FF)) : 0xFFFD;
        }
        const int following = code < 0x800 ? 1 : code < 0x10000 ? 2 : 3;
        bytes += static_cast<char>(0xFF80 >> following | code >> 6 * following);
        for (int shift = 6 * (following - 1); shift >= 0; shift -= 6)
            bytes += static_cast<char>(0x80 | (code >> shift & 0x3F));
    }
}

KeptBytes readWholeFile(const std::string& path) {
    std::ifstream file(path, std::ios::binary | std::ios::ate);
    KeptBytes bytes(file ? static_cast<std::size_t>(file.tellg()) : 0);
    if (!file.seekg(0).read(reinterpret_cast<char*>(bytes.data()),
                            static_cast<std::streamsize>(bytes.size()))) {
        throw Failure{exportMessage, u"A temporary file can't be read."};
    }
    return bytes;
}

Output::Output(const CString& path) : path_(path) {
    requireFile(file_.create(nativePath(path)), path);
}

void Output::flush() {
    write(buffer_);
    buffer_.clear();
}

void Output::write(std::string_view bytes) {
    if (system_) {
        std::uint32_t written = 0;
        require(system_->write(system_->context, 0, static_cast<std::uint32_t>(bytes.size()), &written,
                               bytes.data()));
    } else {
        requireFile(file_.write(bytes.data(), bytes.size()), path_);
    }
}

void Output::copyFrom(int descriptor) {
    flush();
    KeptVector<char> piece(bufferSize);
    for (off_t offset = 0;;) {
        const ssize_t count = ::pread(descriptor, piece.data(), piece.size(), offset);
        if (count < 0 && errno == EINTR) continue;
        if (count < 0) throw Failure{exportMessage, u"A temporary file can't be read."};
        if (count == 0) return;
        write({piece.data(), static_cast<std::size_t>(count)});
        offset += count;
    }
}

void Output::commit() {
    flush();
    if (!system_) requireFile(file_.replaceTarget(), path_);
}

}  // namespace varnock::kit
