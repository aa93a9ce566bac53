// What viewers ask for, and what page data tells them of it.
#pragma once

#include <limits>
#include <optional>
#include <vector>

#include "platform/text/string.h"

namespace varnock {

// The view that a page belongs to, or the one that drilling down leads to.
struct PageRequestContext {
    static constexpr LONG noCoordinate = std::numeric_limits<LONG>::min();

    std::vector<LONG> groupPath;
    CString groupName;
    // Tell the group from others that may have its path after changes. Empty where a host gives only the
    // path.
    std::vector<BYTE> groupKeys;
    WORD drillDownLevel = 1;
    // Of a subreport that is shown by itself.
    CString reportName;
    // Where the object stands that was drilled into.
    DWORD drillPageNumber = 0;
    std::vector<LONG> containingGroupPath;
    CString containingGroupName;
    POINT drillPoint{noCoordinate, noCoordinate};
    // What its links took from the record there, as another record may have that place after changes. None
    // where a viewer gives only the place.
    std::optional<CString> linkedValues;
    // A viewer's formula. It selects among the report's records, for this request alone; an empty one selects
    // them all.
    CString selection;

    bool isOfSubreport() const noexcept {
        return drillPageNumber > 0 && drillPoint.x != noCoordinate && drillPoint.y != noCoordinate;
    }
};

// Who asked; it comes back in the data.
struct RequestOrigin {
    enum class Kind : WORD { page = 94, groupTree = 404 };

    Kind kind = Kind::page;
    WORD number = 0;
    CString text;
    // Only written for a group tree.
    PageRequestContext context;
};

// The keys of the options that page data is written with (CZMapDWordToDWord), and their bits.
namespace pageOption {

inline constexpr DWORD image = 1;
inline constexpr DWORD bitmapImages = 0x0101;  // the only kind there is

inline constexpr DWORD values = 2;
inline constexpr DWORD rawValues = 0x01;
inline constexpr DWORD invisibleFields = 0x02;
inline constexpr DWORD richStrings = 0x04;
inline constexpr DWORD markedObjectsOnly = 0x08;
inline constexpr DWORD uncountedStrings = 0x20;
inline constexpr DWORD textsOnly = 0x40;  // without what their readers don't need, such as images
// The texts and the fields, those with pictures included, that aren't hidden in every record, too; and of
// fields the whole texts, however few lines they show.
inline constexpr DWORD emptyCells = 0x80;

inline constexpr DWORD placeholders = 3;
inline constexpr DWORD delayPageCount = 0x01;
inline constexpr DWORD allowPlaceholders = 0x02;

// Each has an ImageMode.
inline constexpr DWORD chartImages = 4;
inline constexpr DWORD mapImages = 5;
inline constexpr DWORD pictureImages = 6;
inline constexpr DWORD blobImages = 7;

inline constexpr DWORD styles = 1004;
inline constexpr DWORD styleNames = 0x02;

}  // namespace pageOption

enum class ImageMode : DWORD { bitmap = 1, metafile = 2, both = 3, metafileIfAny = 4 };

}  // namespace varnock
