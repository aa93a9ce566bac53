// Types and constants that the library and the chart engine module share.
#pragma once

#include "platform/memory/handle_table.h"

namespace varnock::chart {

// The engine's own objects, which the library only stores and passes back.
struct Graph;
struct Environment;
struct Selection;
struct RamFile;

// The results of most functions. Functions that search for something return 1 or 0.
inline constexpr short done = 0;
inline constexpr short failed = 2;

// `none` means that an element has no series or no group. `allSeries` makes a SeriesValue apply to all
// series.
inline constexpr short none = -3;
inline constexpr short allSeries = -11;

// The largest number of series or groups, because their numbers have 16 bits.
inline constexpr int maximumCount = 32767;
// The largest number of values, which is more than any page can show.
inline constexpr int maximumCells = 1 << 22;
// The number of series or groups with different colours. After that, the colours repeat, darker and lighter
// in turn.
inline constexpr int paletteSize = 17;
// The length of the buffers for titles, with the closing zero.
inline constexpr int titleBufferLength = 300;
inline constexpr short graphFileNumber = 0x5647;

// Positions in a graph range from 0 to `virtualExtent` in both directions, whatever its size.
// `documentExtent`, the result of `GetGraphDocSize`, is chosen so that font sizes are in tenths of a point.
inline constexpr LONG virtualExtent = 14400;
inline constexpr double documentExtent = virtualExtent * 2540.0 / 720;

enum PortKind : short { screenOrPrinterPort = 1, metafilePort = 3 };

namespace object {
inline constexpr short background = 1;
inline constexpr short legendBox = 2;
inline constexpr short footnote = 3;
inline constexpr short subtitle = 4;
inline constexpr short title = 5;
inline constexpr short riserColour = 8;  // for the colour of series or group n: {riserColour, n, n}
inline constexpr short legendEntry = 9;
inline constexpr short riser = 256;
inline constexpr short dataLine = 258;
inline constexpr short marker = 259;
inline constexpr short valueLabel = 260;
inline constexpr short frame = 269;
inline constexpr short groupLabel = 272;
inline constexpr short xAxisLabel = 290;
inline constexpr short groupsTitle = 293;
inline constexpr short dataLabel = 296;
inline constexpr short dataTitle = 299;
inline constexpr short data2Label = 302;
inline constexpr short data2Title = 305;
inline constexpr short sliceLabel = 338;
inline constexpr short pieName = 339;
inline constexpr short slice = 341;
// Objects in three dimensions. Labels have three numbers: `...Font3D` to set their font, `...FontRead3D` to
// read it, and `...3D` for their elements.
inline constexpr short groupLabelFont3D = 512;
inline constexpr short groupLabel3D = 513;
inline constexpr short groupsTitle3D = 515;
inline constexpr short groupLabelFontRead3D = 516;
inline constexpr short valueLabel3D = 518;
inline constexpr short marker3D = 520;
inline constexpr short dataLabelFont3D = 531;
inline constexpr short dataLabel3D = 532;
inline constexpr short dataTitle3D = 534;
inline constexpr short dataLabelFontRead3D = 535;
inline constexpr short seriesLabelFont3D = 552;
inline constexpr short seriesLabel3D = 553;
inline constexpr short seriesTitle3D = 555;
inline constexpr short seriesLabelFontRead3D = 556;
inline constexpr short data2LabelFont3D = 558;
inline constexpr short data2Title3D = 561;
}  // namespace object

// An element of a graph. Series and groups are numbered as they are drawn, after swapping and reversing them.
struct Element {
    short object = object::background;
    short series = none;
    short group = none;

    friend auto operator<=>(const Element&, const Element&) = default;
};

// An element with its place in the last layout.
struct Node {
    WORD reserved[3] = {};
    Element element;
    RECT bounds;  // in coordinates from 0 to `virtualExtent`
};

// The eight handles of a selected element.
enum SelectionHandle : short {
    topLeftHandle,
    topRightHandle,
    bottomLeftHandle,
    bottomRightHandle,
    topHandle,
    rightHandle,
    leftHandle,
    bottomHandle
};

enum SelectionInfo : short { selectedCount = 0, removableCount = 1, selectionIsText = 11 };

// The elements that PlaceDefaultElements moves back to their default places.
inline constexpr WORD placeTitles = 112;
inline constexpr WORD placeEverything = 61439;

struct DataInfo {
    short mode = 0;
    short groupCount = 0;
    short seriesCount = 0;
    short secondMode = 0;
    void* owner = nullptr;  // for the caller's use
};

// An open file in memory, not a file's name.
struct Path {
    RamFile* file = nullptr;
    LONG position = 0;
};

// --- Values of attributes.

struct EngineType {
    short major = 0;
    short minor = 0;

    friend bool operator==(const EngineType&, const EngineType&) = default;
};

// Each channel is its eight-bit value times 256.
struct Colour {
    WORD red = 0;
    WORD green = 0;
    WORD blue = 0;

    static constexpr Colour from(COLORREF colour) {
        return {WORD((colour & 0xFF) << 8), WORD(colour & 0xFF00), WORD(colour >> 8 & 0xFF00)};
    }
    constexpr COLORREF packed() const { return COLORREF(red >> 8 | (green & 0xFF00) | (blue & 0xFF00) << 8); }
};

struct FontFace {
    char16_t name[32] = {};
    BYTE pitchAndFamily = 0;
    BYTE charSet = 1;
    short reserved = 0;
};
static_assert(sizeof(FontFace) == 68);

enum FontStyleBit : short { boldBit = 1, italicBit = 2, underlineBit = 4, strikeOutBit = 8 };

// A setting of one series. Applies to `series`, whatever element it is written to.
struct SeriesValue {
    short series = allSeries;
    short value = 0;
};

// A setting of one axis: 0 groups, 1 data, 2 series. Set `axis` before reading too.
struct AxisValue {
    short axis = 0;
    WORD value = 0;
};

struct AxisRange {
    short isManual = 0;
    short reserved[3] = {};
    double maximum = 0;
    double minimum = 0;
};

struct AxisTicks {
    short reserved = 0;
    short divisionMethod = 0;  // 1 to use `divisions`
    short reserved2 = 0;
    short majorGrid = 0;
    short minorGrid = 0;
    short divisions = 1;
};

struct Divisions {
    short method = 0;
    short number = 1;
};

struct FourWords {
    short words[4] = {};
};

struct NumericAxis {
    short isDate = 0;
    short reserved[3] = {};
    double limits[2] = {};
    short cleared[5] = {};
    short set[5] = {1, 1, 1, 1, 1};
    short hasPairs = 0;  // the groups are pairs of x and y
    short reserved2 = 0;
};

// The bits of valueLabelMode and sliceLabelMode.
enum LabelBit : short { showsValue = 1, showsName = 2, showsThirdValue = 16, showsShare = 32 };

enum class FormatKind : LONG { general = 0, number = 2, percent = 4, currency = 6, date = 7 };

struct NumberFormat {
    FormatKind kind = FormatKind::general;
    LONG reserved = 0;
    LONG decimals = 0;
    LONG reserved2[9] = {};
    LONG currencyDecimals = 0;
    LONG reserved3[3] = {};
    char16_t currencySymbol[47] = {};
    char16_t datePattern[52] = {};
    char16_t scaleSuffix[85] = {};
    double scaleDivisor = 0;  // 0 means the same as 1
};
static_assert(sizeof(NumberFormat) == 440);

}  // namespace varnock::chart
