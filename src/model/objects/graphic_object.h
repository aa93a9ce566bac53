// Report objects that show a picture, or a part of one.
#pragma once

#include "model/objects/picture_crop.h"
#include "model/objects/report_object.h"

namespace varnock {

class IOutsidePicture;

class RDGraphicObject : public RDReportObject {
    VARNOCK_RUNTIME_CLASS(RDGraphicObject)

    RDGraphicObject() = default;
    explicit RDGraphicObject(RDSection* section);

    const PictureCrop& crop() const noexcept { return crop_; }
    // Sets the part shown and its scale, and gives the object the resulting size.
    void setCropAndScale(const PictureCrop& crop);
    // Sets the size, and the scale so that the part shown fills the object.
    void setSize(const SIZE& size) override;
    void releaseTemporaryState() override;
    // Sets the picture's natural size. Does nothing for objects that read this size from the picture.
    virtual void setNaturalSize(const SIZE&) {}
    // Sets the natural size, the cuts at the sides and the object's rectangle, as read from an older file.
    void setPictureGeometry(const SIZE& natural, const RECT& crop, const RECT& rect);

    ErrorNumber loadArchive(CArchive& archive) override;
    ErrorNumber writeGeometry(TslvStream& stream) const override;

    HRESULT exportToExchange(IOutsideReportObject* target) override;
    HRESULT importFromExchange(IOutsideReportObject* source, bool direct) override;

protected:
    // Reads or writes record 174, inside the record of the object's kind.
    void graphicFields(RecordFields& record);
    // Saves the formats that every report object has, and then the crop.
    ErrorNumber saveFormats(TslvStream& stream) const;
    ErrorNumber loadFormats(TslvStream& stream, RDSection& section);

    PictureCrop crop_;

private:
    HRESULT exportCrop(IOutsidePicture* picture) const;
    HRESULT importCrop(IOutsidePicture* picture);

    // The stored crop, restored after a host has stretched the picture for the current record.
    std::optional<PictureCrop> cropBeforeFormat_;
    // Saved, but not used.
    LONG graphicReserved_ = 0;
};

}  // namespace varnock
