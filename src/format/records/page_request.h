// Requests of viewers for pages, and the options with which page data is written.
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
    // Keys that identify the group. The request fails if `groupPath` now leads to a group with other keys.
    // Empty if a host gives only the path.
    std::vector<BYTE> groupKeys;
    WORD drillDownLevel = 1;
    // The name of a subreport that is shown by itself.
    CString reportName;
    // The page with the object that was drilled into; `drillPoint` is its position there.
    DWORD drillPageNumber = 0;
    std::vector<LONG> containingGroupPath;
    CString containingGroupName;
    POINT drillPoint{noCoordinate, noCoordinate};
    // The record's values by which its subreport is linked. The request fails if they differ, because another
    // record is then at this position. Empty if a viewer gives only the position.
    std::optional<CString> linkedValues;
    // A viewer's formula that selects among the report's records, for this request only. An empty one selects
    // all of them.
    CString selection;

    bool isOfSubreport() const noexcept {
        return drillPageNumber > 0 && drillPoint.x != noCoordinate && drillPoint.y != noCoordinate;
    }
};

// The sender of a request, as it is written into the page data.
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
inline constexpr DWORD bitmapImages = 0x0101;  // the only kind of images that is supported

inline constexpr DWORD values = 2;
inline constexpr DWORD rawValues = 0x01;
inline constexpr DWORD invisibleFields = 0x02;
inline constexpr DWORD richStrings = 0x04;
inline constexpr DWORD markedObjectsOnly = 0x08;
inline constexpr DWORD uncountedStrings = 0x20;
inline constexpr DWORD textsOnly = 0x40;  // omits images and other data that readers of texts don't need
// Includes texts and fields that are invisible here but may be visible for other records, so that a table can
// have empty cells for them. Also writes the whole texts of fields that show only some of their lines.
inline constexpr DWORD emptyCells = 0x80;

inline constexpr DWORD placeholders = 3;
inline constexpr DWORD delayPageCount = 0x01;
inline constexpr DWORD allowPlaceholders = 0x02;

// The values of these options are of type `ImageMode`.
inline constexpr DWORD chartImages = 4;
inline constexpr DWORD mapImages = 5;
inline constexpr DWORD pictureImages = 6;
inline constexpr DWORD blobImages = 7;

inline constexpr DWORD styles = 1004;
inline constexpr DWORD styleNames = 0x02;

}  // namespace pageOption

enum class ImageMode : DWORD { bitmap = 1, metafile = 2, both = 3, metafileIfAny = 4 };

}  // namespace varnock
