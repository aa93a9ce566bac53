// The published layout of compound files: a header, sectors of one size, and tables that chain them.
// Specified in [MS-CFB].
#pragma once

#include <bit>

#include "platform/base/types.h"

namespace varnock::compound {

static_assert(std::endian::native == std::endian::little,
              "the structures below are read and written as they are");

// The highest number of a sector, and the special values that an allocation table has in place of the next
// sector's number.
inline constexpr DWORD lastRegularSector = 0xFFFFFFFA;
inline constexpr DWORD masterTableSector = 0xFFFFFFFC;
inline constexpr DWORD tableSector = 0xFFFFFFFD;
inline constexpr DWORD endOfChain = 0xFFFFFFFE;
inline constexpr DWORD freeSector = 0xFFFFFFFF;

inline constexpr DWORD noEntry = 0xFFFFFFFF;

// Streams that are shorter than the limit are stored in small sectors inside one common stream.
inline constexpr DWORD smallStreamLimit = 4096;
inline constexpr DWORD smallSectorSize = 64;

inline constexpr BYTE signature[8] = {0xD0, 0xCF, 0x11, 0xE0, 0xA1, 0xB1, 0x1A, 0xE1};
inline constexpr DWORD headerTableSectors = 109;

struct Header {
    BYTE signature[8];
    CLSID classId;
    WORD minorVersion;
    WORD majorVersion;  // 3 with sectors of 512 bytes, 4 with sectors of 4096
    WORD byteOrder;
    WORD sectorShift;
    WORD smallSectorShift;
    BYTE reserved[6];
    DWORD directorySectors;  // always 0 in version 3
    DWORD tableSectors;
    DWORD firstDirectorySector;
    DWORD transactionNumber;
    DWORD smallStreamLimit;
    DWORD firstSmallTableSector;
    DWORD smallTableSectors;
    DWORD firstMasterSector;  // the first sector that continues the list in `tableSector`
    DWORD masterSectors;
    DWORD tableSector[headerTableSectors];
};
static_assert(sizeof(Header) == 512);

enum class EntryKind : BYTE { unused = 0, storage = 1, stream = 2, root = 5 };
enum class Colour : BYTE { red = 0, black = 1 };

inline constexpr std::size_t maxNameLength = 31;

struct DirectoryEntry {
    char16_t name[maxNameLength + 1];
    WORD nameBytes;  // including the terminating zero
    EntryKind kind;
    Colour colour;
    DWORD left;
    DWORD right;
    DWORD child;
    CLSID classId;
    DWORD stateBits;
    DWORD created[2];
    DWORD modified[2];
    DWORD firstSector;
    DWORD size[2];
};
static_assert(sizeof(DirectoryEntry) == 128);

// Convert between a 64-bit value and its lower and upper halves. The directory stores halves, because its
// 64-bit values aren't all aligned.
constexpr std::uint64_t joined(const DWORD (&halves)[2]) {
    return halves[0] | static_cast<std::uint64_t>(halves[1]) << 32;
}
constexpr void split(std::uint64_t value, DWORD (&halves)[2]) {
    halves[0] = static_cast<DWORD>(value);
    halves[1] = static_cast<DWORD>(value >> 32);
}

}  // namespace varnock::compound
