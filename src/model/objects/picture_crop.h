// Which part of a picture an object shows, and how much enlarged.
#pragma once

#include "foundation/archives/archive_fields.h"
#include "foundation/records/record_fields.h"

namespace varnock {

struct PictureCrop {
    static constexpr LONG naturalScale = 1000;

    // Twips cut off at each side of the picture at its natural size; a negative value adds an empty margin.
    LONG left = 0;
    LONG top = 0;
    LONG right = 0;
    LONG bottom = 0;
    // In thousandths.
    LONG horizontalScale = naturalScale;
    LONG verticalScale = naturalScale;

    // Neither cut nor with a margin.
    bool isWhole() const noexcept { return left == 0 && top == 0 && right == 0 && bottom == 0; }

    // The size at which a picture of that natural size is shown.
    SIZE mapPointToPicture(const SIZE& natural) const;
    // From the size at which a picture is shown to its natural one. A scale of 0 counts as the natural scale.
    SIZE mapPointFromPicture(const SIZE& displayed) const;
    // Where the whole picture would lie when the part shown fills the rectangle.
    RECT getFullRect(const RECT& shown, const SIZE& natural) const;

    // Cuts are taken back so far that a bit of the picture stays visible.
    void clampCrop(const SIZE& natural);
    // From now on, the part shown fills `displayed`.
    void computeScales(const SIZE& natural, const SIZE& displayed);

    void fields(RecordFields& record);  // record 9
    ErrorNumber loadArchive(CArchive& archive);
};

}  // namespace varnock
