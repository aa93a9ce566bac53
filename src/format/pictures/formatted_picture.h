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

// By itself the frame of a field that holds no picture. Charts and maps derive from it.
class PFFormattedPictureObject : public PFFormattedReportObject {
public:
    explicit PFFormattedPictureObject(RDGraphicObject& object) noexcept;

    ErrorNumber format(const FormatArguments& arguments) override;
    // As an empty text field is; its frame alone doesn't keep a section.
    bool isBlank() const final;
    bool isShownOnPage() const override { return isVisible(); }
    void drawContent(CZDrawContext& context, POINT origin) const override;
    ErrorNumber writePageRecord(FormatRegistry& registry) const override;

    // False when there is nothing to show.
    virtual bool hasImage() const { return static_cast<bool>(shown_); }
    // The packed bitmap, when that is all that the object shows, uncut; none otherwise.
    virtual GlobalBlockPtr getImageHandle() const;
    virtual bool hasMetafileForm() const { return static_cast<bool>(shown_.picture.metafile); }
    // The key of the option that has the ImageMode for this kind.
    virtual DWORD imageKind() const { return pageOption::pictureImages; }
    // Stands for an image that is the same on all pages; none for others.
    virtual const void* imageKey() const { return nullptr; }
    bool wantsMetafile(const FormatRegistry& registry) const;
    bool wantsBitmap(const FormatRegistry& registry) const;
    // Its content alone, with the object's corner at the origin. Text is measured on the printer, if any.
    void drawFromCorner(CZDrawContext& context) const;
    MetafilePtr recordPicture(Printer* printer) const;

protected:
    // After `format`. An object that can grow shows the picture at its own scale, any other one fills its
    // frame.
    void show(PictureObject picture, bool takesPictureSize);
    // After `show`. Some pages have dozens of photographs, and one takes 36 MB with all its pixels.
    void keepPrintedPixels();
    PageRecord& writeImagePart(PageRecord& record, FormatRegistry& registry) const;

private:
    // Where the whole picture would lie when the part shown fills the rectangle.
    RECT wholeRect(const RECT& shown) const;

    PictureObject shown_;
    PictureCrop crop_;
    // The object's size, its parts on other pages included.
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
    // A host has changed something for this record.
    bool isOfHost_ = false;
    bool hasHostsPicture_ = false;
};

class PFFormattedBlobFieldObject final : public PFFormattedPictureObject {
public:
    // A plain picture object when the current record has no picture.
    static ErrorNumber create(RDBlobFieldObject& object, RecordCursor& cursor,
                              std::unique_ptr<PFFormattedReportObject>& formatted);
    PFFormattedBlobFieldObject(RDBlobFieldObject& object, PictureObject picture) noexcept;

    ErrorNumber format(const FormatArguments& arguments) override;
    DWORD imageKind() const override { return pageOption::blobImages; }
    void recordFormatUse(FormatRegistry& registry) const override;
    ErrorNumber writePageRecord(FormatRegistry& registry) const override;

private:
    PictureObject value_;  // until it is formatted
};

}  // namespace varnock
