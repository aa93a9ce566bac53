// The GUIDs by which hosts identify the parts of a report.
#pragma once

#include "platform/base/types.h"

namespace varnock::host_id {

// Puts the number into the low half of the first part, so 0x6800 gives 0xAF376800. A WORD can't
// reach the upper half. The rest is the same for all, so two ids differ only if their numbers do.
constexpr GUID numbered(WORD number) {
    return {0xAF370000u | number, 0x6120, 0x4E28, {0x96, 0xDD, 0x63, 0xFD, 0x2D, 0xC2, 0x7B, 0x7A}};
}

// The type library, interfaces and classes draw on the same numbers, so a new one must be unused
// in all three groups.
inline constexpr GUID typeLibrary = numbered(0x68BF);

// Interfaces.
inline constexpr IID report = numbered(0x6800);
inline constexpr IID section = numbered(0x6806);
inline constexpr IID reportObject = numbered(0x6808);
inline constexpr IID fieldObject = numbered(0x6809);
inline constexpr IID textObject = numbered(0x680C);

// Classes.
inline constexpr CLSID sectionClass = numbered(0x68D4);
inline constexpr CLSID fieldObjectClass = numbered(0x68D6);
inline constexpr CLSID textObjectClass = numbered(0x68D7);
inline constexpr CLSID subreportObjectClass = numbered(0x68D8);
inline constexpr CLSID mapObjectClass = numbered(0x68EC);
inline constexpr CLSID oleObjectClass = numbered(0x68ED);
inline constexpr CLSID blobFieldObjectClass = numbered(0x68EE);
inline constexpr CLSID lineObjectClass = numbered(0x68EF);
inline constexpr CLSID boxObjectClass = numbered(0x68F0);
// These numbers don't follow the order of the list, so a new id can't be found by counting on from
// the line above.
inline constexpr CLSID crossTabObjectClass = numbered(0x6A80);
inline constexpr CLSID graphObjectClass = numbered(0x6A81);
inline constexpr CLSID olapGridObjectClass = numbered(0x68F1);

}  // namespace varnock::host_id
