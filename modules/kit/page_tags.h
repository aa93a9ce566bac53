// The tags of the records in page data that describe what a page shows (docs/page-data.md).
#pragma once

#include "platform/base/types.h"

namespace varnock::kit {

enum PageTag : WORD {
    mainReportTag = 3,
    subreportTag = 5,
    pageTag = 9,
    subreportPageTag = 11,
    fontTag = 13,
    objectFormatTag = 14,
    borderTag = 15,
    fieldDescriptionTag = 26,
    textDescriptionTag = 27,
    fixedTextDescriptionTag = 28,
    paragraphTag = 30,
    lineTag = 32,
    runTag = 35,
    tabTag = 36,
    firstOtherDescriptionTag = 38,
    subreportDescriptionTag = 42,
    lastOtherDescriptionTag = 45,
    sectionTag = 46,
    fieldTag = 48,
    wrappedTag = 49,
    fixedTextTag = 51,
    gridTag = 52,
    gridEndTag = 53,
    gridRowTag = 54,
    gridColumnTag = 55,
    gridHeadingTag = 56,
    gridFieldTag = 58,
    gridWrappedTag = 59,
    gridFixedTextTag = 61,
    frameTag = 62,
    chartTag = 63,
    blobTag = 64,
    subreportObjectTag = 66,
    ruleTag = 67,
    boxTag = 68,
    pictureTag = 69,
    imagesTag = 70,
    bitmapTag = 72,
    groupTag = 76,
    mapDescriptionTag = 78,
    mapTag = 79,
    captionEndTag = 80,
    gridLabelsDescriptionTag = 84,
    gridLineStyleTag = 87,
    gridLineTag = 88,
    styleNameTag = 93,
    pieceTag = 95,
    captionTag = 96,
};

// Returns the default tag of a record, because captions of subreports have other tags for the same records.
constexpr WORD defaultTagOf(WORD tag) {
    switch (tag) {
        case 97:
            return paragraphTag;
        case 99:
            return lineTag;
        case 101:
            return pieceTag;
        case 103:
            return runTag;
        case 104:
            return tabTag;
        default:
            return tag;
    }
}

constexpr bool isDescription(WORD tag) {
    return (tag >= fieldDescriptionTag && tag <= fixedTextDescriptionTag) ||
           (tag >= firstOtherDescriptionTag && tag <= lastOtherDescriptionTag) || tag == mapDescriptionTag ||
           tag == gridLabelsDescriptionTag;
}

constexpr bool isObject(WORD tag) {
    switch (tag) {
        case fieldTag:
        case gridFieldTag:
        case wrappedTag:
        case gridWrappedTag:
        case fixedTextTag:
        case gridFixedTextTag:
        case frameTag:
        case blobTag:
        case pictureTag:
        case chartTag:
        case mapTag:
        case subreportObjectTag:
        case captionEndTag:
            return true;
        default:
            return false;
    }
}

}  // namespace varnock::kit
