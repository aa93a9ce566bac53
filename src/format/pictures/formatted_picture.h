// Pictures on a page: those of the report, and those in the fields of records.
#pragma once

#include "format/objects/formatted_object.h"
#include "format/pictures/picture_blob.h"
#include "format/records/page_request.h"
#include "model/objects/picture_crop.h"

namespace varnock {

class Printer;
class RDBlobFieldObject;
class RDGraphicObject;
class RDOleObject;

// The base class of pictures, charts and maps. Used directly, it is the frame of a picture field without a
// picture.
class PFFormattedPictureObject : public PFFormattedReportObject {
public:
    explicit PFFormattedPictureObject(RDGraphicObject& object) noexcept;

    ErrorNumber format(const FormatArguments& arguments) override;
    // Whether the object is hidden or is a picture field without a picture. Like an empty text field, such a
    // field doesn't keep its section from being suppressed as blank, even if it has a frame.
    bool isBlank() const final;
    bool isShownOnPage() const override { return isVisible(); }
    void drawContent(CZDrawContext& context, POINT origin) const override;
    ErrorNumber writePageRecord(FormatRegistry& registry) const override;

    // Whether there is anything to show.
    virtual bool hasImage() const { return static_cast<bool>(shown_); }
    // Returns the packed bitmap if the object shows all of it and nothing else; otherwise null.
    virtual GlobalBlockPtr getImageHandle() const;
    virtual bool hasMetafileForm() const { return static_cast<bool>(shown_.picture.metafile); }
    // Returns the page option that decides whether images of this kind of object are written as bitmaps or
    // metafiles.
    virtual DWORD imageKind() const { return pageOption::pictureImages; }
    // Returns a key for an image that is the same on all pages; null for other images.
    virtual const void* imageKey() const { return nullptr; }
    bool wantsMetafile(const FormatRegistry& registry) const;
    bool wantsBitmap(const FormatRegistry& registry) const;
    // Draw the content without the border, with the object's corner at the origin; `recordPicture` does so in
    // a metafile, and measures text on the printer, if there is one.
    void drawFromCorner(CZDrawContext& context) const;
    MetafilePtr recordPicture(Printer* printer) const;

protected:
    // Sets the picture to show. Call `format` first. The picture fills the frame unless the object can grow:
    // then it keeps its own size and, with `takesPictureSize`, the object is resized to it.
    void show(PictureObject picture, bool takesPictureSize);
    // Drops pixels that can't be seen in print, after `show`. Some pages have dozens of photographs, and one
    // takes 36 MB with all its pixels.
    void keepPrintedPixels();
    PageRecord& writeImagePart(PageRecord& record, FormatRegistry& registry) const;

private:
    // Returns the rectangle of the whole picture if the part that is shown fills `shown`.
    RECT wholeRect(const RECT& shown) const;

    PictureObject shown_;
    PictureCrop crop_;
    // The size of the object, including its parts on other pages.
    SIZE wholeSize_;
    bool fillsFrame_ = true;
};

class PFFormattedOleObject final : public PFFormattedPictureObject {
public:
    explicit PFFormattedOleObject(RDOleObject& object) noexcept;

    ErrorNumber format(const FormatArguments& arguments) override;
    const void* imageKey() const override { return isOfHost_ ? nullptr : &reportObject(); }
    void recordFormatUse(FormatRegistry& registry) const override;
    ErrorNumber writePageRecord(FormatRegistry& registry) const override;

private:
    // Whether a host has changed the object for this record.
    bool isOfHost_ = false;
    bool hasHostsPicture_ = false;
};

class PFFormattedBlobFieldObject final : public PFFormattedPictureObject {
public:
    // Creates the object, or a plain picture object if the current record has no picture.
    static ErrorNumber create(RDBlobFieldObject& object, RecordCursor& cursor,
                              std::unique_ptr<PFFormattedReportObject>& formatted);
    PFFormattedBlobFieldObject(RDBlobFieldObject& object, PictureObject picture) noexcept;

    ErrorNumber format(const FormatArguments& arguments) override;
    DWORD imageKind() const override { return pageOption::blobImages; }
    void recordFormatUse(FormatRegistry& registry) const override;
    ErrorNumber writePageRecord(FormatRegistry& registry) const override;

private:
    PictureObject value_;  // the field's picture, until `format` passes it to the base class
};

}  // namespace varnock
