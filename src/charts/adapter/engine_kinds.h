// The types of graphs behind the major and minor numbers of an EngineType.
#pragma once

#include "charts/engine/engine_types.h"

namespace varnock::chart {

// The order matters: isTwoAxisType tests the range from areaMajor to lineMajor, so a new value
// between them would count as a type with two axes.
enum EngineMajor : short { solidMajor, areaMajor, barMajor, lineMajor, pieMajor, specialMajor };

constexpr bool is3DType(EngineType type) {
    return type.major == solidMajor;
}
constexpr bool isPieType(EngineType type) {
    return type.major == pieMajor;
}
constexpr bool isTwoAxisType(EngineType type) {
    return (type.major >= areaMajor && type.major <= lineMajor) || type.major == specialMajor;
}
// Solid types with a minor number up to 15 count as bars too. Code that needs flat bars must also
// ask isTwoAxisType, as the binding for the bar width does.
constexpr bool isBarType(EngineType type) {
    return type.major == barMajor || (is3DType(type) && type.minor < 16);
}
constexpr bool isBubbleType(EngineType type) {
    return type.major == specialMajor && (type.minor == 17 || type.minor == 18);
}
constexpr bool isScatterType(EngineType type) {
    return type.major == specialMajor && (type.minor == 3 || type.minor == 4);
}
// The odd minor numbers have the second axis: 1, 3, 5 and 7 for areas and lines, but 5, 7, 9 and
// 11 for bars.
constexpr bool hasSecondDataAxis(EngineType type) {
    const bool isOdd = type.minor % 2 == 1;
    if (type.major == areaMajor || type.major == lineMajor) return isOdd && type.minor <= 7;
    if (type.major == barMajor) return isOdd && type.minor >= 5 && type.minor <= 11;
    return type.major == specialMajor && (type.minor == 4 || type.minor == 6);
}

// Values of attribute::colourMode.
inline constexpr short coloursBySeries = 1;
inline constexpr short coloursByGroup = 2;
// A value of attribute::lineMarkers.
inline constexpr short lineAlone = 2;

}  // namespace varnock::chart
