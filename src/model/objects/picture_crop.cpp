/*
 * Converts between the natural size of a picture and the size at which its visible part is shown.
 * Cuts are in natural twips, so they are subtracted before enlarging and added back after
 * reducing. Products are computed in 64 bits, and results are limited to `maxLength` in both
 * directions. The scales depend on the cuts, so cuts that change after `computeScales`, also
 * through `clampCrop`, need new scales to fill the same area.
 */
#include "model/objects/picture_crop.h"

#include <algorithm>

#include "model/objects/lengths.h"

namespace varnock {

namespace {

constexpr RecordKind cropRecord{.tag = 9, .width = LengthWidth::one};
constexpr LONG minVisibleLength = 180;

LONG toLong(std::int64_t value) {
    return static_cast<LONG>(std::clamp<std::int64_t>(value, -maxLength, maxLength));
}

// Adds half a unit before dividing, so that 1001 at scale 500 gives 501000 / 1000 = 501.
LONG enlarge(std::int64_t length, LONG scale) {
    return toLong((length * scale + PictureCrop::naturalScale / 2) / PictureCrop::naturalScale);
}

// Drops the fraction: 100 at scale 1500 gives 66, and enlarging that again gives 99.
LONG reduce(LONG length, LONG scale) {
    if (scale == PictureCrop::naturalScale || scale == 0) return length;
    return toLong(std::int64_t{length} * PictureCrop::naturalScale / scale);
}

// Limits the cuts at two opposite sides, so that a bit of the picture stays visible. Doesn't change negative
// cuts, which add an empty margin: this doesn't allow more cutting at the other side.
void clampCuts(LONG& start, LONG& end, LONG natural) {
    if (natural <= minVisibleLength) {
        start = std::min(start, LONG{0});
        end = std::min(end, LONG{0});
        return;
    }
    // The start cut goes first: cuts of 900 and 100 in a length of 1000 leave room for 820, so
    // they become 820 and 0.
    const LONG room = natural - minVisibleLength;
    start = std::min(start, room);
    end = std::min(end, room - std::max(start, LONG{0}));
}

void computeScale(LONG& scale, LONG start, LONG end, LONG natural, LONG displayed) {
    // A natural length of 0 is replaced by the displayed one, which gives scale 1000 if there are
    // no cuts.
    const std::int64_t visible = std::int64_t{natural ? natural : displayed} - start - end;
    if (visible == 0) return;
    scale = toLong((visible / 2 + std::int64_t{displayed} * PictureCrop::naturalScale) / visible);
}

}  // namespace

SIZE PictureCrop::mapPointToPicture(const SIZE& natural) const {
    return {enlarge(std::int64_t{natural.cx} - left - right, horizontalScale),
            enlarge(std::int64_t{natural.cy} - top - bottom, verticalScale)};
}

SIZE PictureCrop::mapPointFromPicture(const SIZE& displayed) const {
    return {toLong(std::int64_t{reduce(displayed.cx, horizontalScale)} + left + right),
            toLong(std::int64_t{reduce(displayed.cy, verticalScale)} + top + bottom)};
}

RECT PictureCrop::getFullRect(const RECT& shown, const SIZE& natural) const {
    // The whole picture begins before the part shown: with left edge 1000 and a cut of 200 at
    // scale 500, it begins at 900.
    const LONG x = toLong(std::int64_t{shown.left} - enlarge(left, horizontalScale));
    const LONG y = toLong(std::int64_t{shown.top} - enlarge(top, verticalScale));
    return {x, y, toLong(std::int64_t{x} + enlarge(natural.cx, horizontalScale)),
            toLong(std::int64_t{y} + enlarge(natural.cy, verticalScale))};
}

void PictureCrop::clampCrop(const SIZE& natural) {
    clampCuts(left, right, natural.cx);
    clampCuts(top, bottom, natural.cy);
}

void PictureCrop::computeScales(const SIZE& natural, const SIZE& displayed) {
    computeScale(horizontalScale, left, right, natural.cx, displayed.cx);
    computeScale(verticalScale, top, bottom, natural.cy, displayed.cy);
}

void PictureCrop::fields(RecordFields& outer) {
    outer.record(cropRecord, [this](RecordFields& record) {
        RECT cuts{left, top, right, bottom};
        record.packedRect(cuts);
        left = cuts.left;
        top = cuts.top;
        right = cuts.right;
        bottom = cuts.bottom;
        record.int32(horizontalScale);
        record.int32(verticalScale);
        // Stores the cuts again as plain integers, because `packedRect` above loses their signs.
        record.whileBytesRemain();
        // When reading, these replace the values taken from the packed rectangle, so they must
        // come after it.
        record.int32(left);
        record.int32(top);
        record.int32(right);
        record.int32(bottom);
    });
}

ErrorNumber PictureCrop::loadArchive(CArchive& archive) {
    ArchiveFields fields(archive);
    fields.version();
    RECT cuts{};
    fields.rect(cuts);
    fields.int32(horizontalScale);
    fields.int32(verticalScale);
    if (fields.error()) return fields.error();
    left = cuts.left;
    top = cuts.top;
    right = cuts.right;
    bottom = cuts.bottom;
    return errors::none;
}

}  // namespace varnock
