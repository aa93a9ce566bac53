// Page settings: the paper, and how a printer prints on it.
#pragma once

#include "platform/base/types.h"

namespace varnock {

// Bits of `dmFields`, which say what settings are present.
namespace pageField {
inline constexpr DWORD orientation = 0x1;
inline constexpr DWORD paperSize = 0x2;
inline constexpr DWORD paperLength = 0x4;
inline constexpr DWORD paperWidth = 0x8;
inline constexpr DWORD scale = 0x10;
inline constexpr DWORD copies = 0x100;
inline constexpr DWORD defaultSource = 0x200;
inline constexpr DWORD printQuality = 0x400;
inline constexpr DWORD colour = 0x800;
inline constexpr DWORD duplex = 0x1000;
inline constexpr DWORD yResolution = 0x2000;
inline constexpr DWORD trueTypeOption = 0x4000;
inline constexpr DWORD collate = 0x8000;
inline constexpr DWORD formName = 0x10000;
// Settings of the driver, which reports don't store.
inline constexpr DWORD colourMethod = 0x800000;
inline constexpr DWORD colourIntent = 0x1000000;
inline constexpr DWORD mediaType = 0x2000000;
inline constexpr DWORD ditherType = 0x4000000;
}  // namespace pageField

// Page settings in the form that hosts and reports store, hence the member names. Paper lengths are in tenths
// of a millimetre.
struct DEVMODEW {
    static constexpr std::size_t nameSize = 32;
    static constexpr std::int16_t portrait = 1;
    static constexpr std::int16_t landscape = 2;

    char16_t dmDeviceName[nameSize] = {};
    WORD dmSpecVersion = 0x0401;
    WORD dmDriverVersion = 0;
    WORD dmSize = 212;
    WORD dmDriverExtra = 0;
    DWORD dmFields = 0;
    std::int16_t dmOrientation = 0;
    std::int16_t dmPaperSize = 0;
    std::int16_t dmPaperLength = 0;
    std::int16_t dmPaperWidth = 0;
    std::int16_t dmScale = 0;
    std::int16_t dmCopies = 0;
    std::int16_t dmDefaultSource = 0;
    std::int16_t dmPrintQuality = 0;
    std::int16_t dmColor = 0;
    std::int16_t dmDuplex = 0;
    std::int16_t dmYResolution = 0;
    std::int16_t dmTTOption = 0;
    std::int16_t dmCollate = 0;
    char16_t dmFormName[nameSize] = {};
    WORD dmLogPixels = 0;
    DWORD dmBitsPerPel = 0;
    DWORD dmPelsWidth = 0;
    DWORD dmPelsHeight = 0;
    DWORD dmDisplayFlags = 0;
    DWORD dmDisplayFrequency = 0;
    DWORD dmICMMethod = 0;
    DWORD dmICMIntent = 0;
    DWORD dmMediaType = 0;
    DWORD dmDitherType = 0;
    DWORD dmReserved1 = 0;
    DWORD dmReserved2 = 0;
};
static_assert(sizeof(DEVMODEW) == 212);

// Returns the width and height in twips for a code of `dmPaperSize`, or 0 by 0 for an unknown one.
SIZE paperSizeInTwips(int paperCode);
// Returns the size of the paper in the settings, in twips, with its sides swapped for landscape. Missing
// values are those of `defaultSize`, or of letter paper if it is empty.
SIZE paperSizeInTwips(const DEVMODEW* settings, SIZE defaultSize = {});

}  // namespace varnock
