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
    // The object takes the size that results.
    void setCropAndScale(const PictureCrop& crop);
    // The scale follows: the part shown fills the object.
    void setSize(const SIZE& size) override;
    void releaseTemporaryState() override;
    // For pictures that don't know their size.
    virtual void setNaturalSize(const SIZE&) {}
    // For readers of older files.
    void setPictureGeometry(const SIZE& natural, const RECT& crop, const RECT& rect);

    ErrorNumber loadArchive(CArchive& archive) override;
    ErrorNumber writeGeometry(TslvStream& stream) const override;

    HRESULT exportToExchange(IOutsideReportObject* target) override;
    HRESULT importFromExchange(IOutsideReportObject* source, bool direct) override;

protected:
    // Record 174, inside the kind's own.
    void graphicFields(RecordFields& record);
    // The formats that every report object has, then the crop.
    ErrorNumber saveFormats(TslvStream& stream) const;
    ErrorNumber loadFormats(TslvStream& stream, RDSection& section);

    PictureCrop crop_;

private:
    HRESULT exportCrop(IOutsidePicture* picture) const;
    HRESULT importCrop(IOutsidePicture* picture);

    // The stored crop, while the section is formatted and a host stretches the picture.
    std::optional<PictureCrop> cropBeforeFormat_;
    // Saved, but not used.
    LONG graphicReserved_ = 0;
};

}  // namespace varnock
