// Which part of a picture an object shows, and at which scale.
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

    // Whether the picture has no cuts and no margins.
    bool isWhole() const noexcept { return left == 0 && top == 0 && right == 0 && bottom == 0; }

    // Returns the size at which a picture of this natural size is shown.
    SIZE mapPointToPicture(const SIZE& natural) const;
    // Returns the natural size of a picture that is shown at this size. A scale of 0 counts as the natural
    // scale.
    SIZE mapPointFromPicture(const SIZE& displayed) const;
    // Returns where the whole picture would be if the part shown filled the rectangle.
    RECT getFullRect(const RECT& shown, const SIZE& natural) const;

    // Reduces the cuts so far that a bit of the picture stays visible.
    void clampCrop(const SIZE& natural);
    // Sets the scales so that the part shown fills `displayed`.
    void computeScales(const SIZE& natural, const SIZE& displayed);

    void fields(RecordFields& record);  // reads or writes record 9
    ErrorNumber loadArchive(CArchive& archive);
};

}  // namespace varnock
