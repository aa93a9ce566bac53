// The records of which a binary workbook (BIFF8) consists.
// Specified in [MS-XLS].
#pragma once

#include <bit>
#include <string>

#include "platform/base/byte_order.h"
#include "platform/text/string.h"

namespace varnock::kit {

// Appends one record to the bytes. The destructor writes its length.
class BiffRecord {
public:
    static constexpr std::size_t maxBodyLength = 8224;

    BiffRecord(std::string& bytes, WORD type) : bytes_(bytes), start_(bytes.size()) { word(type).word(0); }
    ~BiffRecord() {
        bytes_[start_ + 2] = static_cast<char>(size());
        bytes_[start_ + 3] = static_cast<char>(size() >> 8);
    }
    BiffRecord(const BiffRecord&) = delete;
    BiffRecord& operator=(const BiffRecord&) = delete;

    std::size_t size() const noexcept { return bytes_.size() - start_ - 4; }

    BiffRecord& byte(std::uint64_t value) { return add(value, 1); }
    BiffRecord& word(std::uint64_t value) { return add(value, 2); }
    BiffRecord& dword(std::uint64_t value) { return add(value, 4); }
    BiffRecord& real(double value) { return add(std::bit_cast<std::uint64_t>(value), 8); }
    // Appends the flag for wide characters and the characters. The caller writes the length before.
    BiffRecord& characters(TextView text) {
        byte(1);
        for (const char16_t unit : text) word(unit);
        return *this;
    }

private:
    BiffRecord& add(std::uint64_t value, std::size_t count) {
        value = littleEndian(value);
        bytes_.append(reinterpret_cast<const char*>(&value), count);
        return *this;
    }

    std::string& bytes_;
    const std::size_t start_;
};

namespace biff {
inline constexpr WORD endOfStream = 0x000A;
inline constexpr WORD leftMargin = 0x0026;
inline constexpr WORD rightMargin = 0x0027;
inline constexpr WORD topMargin = 0x0028;
inline constexpr WORD bottomMargin = 0x0029;
inline constexpr WORD font = 0x0031;
inline constexpr WORD continuation = 0x003C;
inline constexpr WORD workbookWindow = 0x003D;
inline constexpr WORD codePage = 0x0042;
inline constexpr WORD columnInfo = 0x007D;
inline constexpr WORD sheetOptions = 0x0081;
inline constexpr WORD sheetEntry = 0x0085;
inline constexpr WORD palette = 0x0092;
inline constexpr WORD pageSetup = 0x00A1;
inline constexpr WORD cellFormat = 0x00E0;
inline constexpr WORD mergedCells = 0x00E5;
inline constexpr WORD sharedStrings = 0x00FC;
inline constexpr WORD sharedStringCell = 0x00FD;
inline constexpr WORD dimensions = 0x0200;
inline constexpr WORD blankCell = 0x0201;
inline constexpr WORD numberCell = 0x0203;
inline constexpr WORD textCell = 0x0204;
inline constexpr WORD row = 0x0208;
inline constexpr WORD sheetWindow = 0x023E;
inline constexpr WORD style = 0x0293;
inline constexpr WORD numberFormat = 0x041E;
inline constexpr WORD beginOfStream = 0x0809;
}  // namespace biff

}  // namespace varnock::kit
