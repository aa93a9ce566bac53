// An object that shows pictures from a database field. The picture shown last is saved in the report file, so
// that the report can be shown without its database.
#pragma once

#include "model/objects/graphic_object.h"
#include "platform/memory/global_blocks.h"

namespace varnock {

class CZDoc;

class RDBlobFieldObject : public RDGraphicObject {
    VARNOCK_RUNTIME_CLASS(RDBlobFieldObject)

    // Creates an empty object for loading.
    RDBlobFieldObject() = default;
    RDBlobFieldObject(RDSection* section, RDFieldDefinition* field);

    const ReportObjectKind& kind() const override;
    bool isBlobFieldObject() const override { return true; }
    bool mayGrowWithContent() const override { return true; }
    RDFieldDefinition* getFieldDefinition() const override { return field_.get(); }
    void setField(RDFieldDefinition* field) { field_.set(field); }
    CString getNamePrefix() const override;
    CString getToolTipText() const override;
    bool getNaturalSize(SIZE& size) const override;
    void setNaturalSize(const SIZE& size) override { naturalSize_ = size; }
    void collectFields(FieldCollector& collector) const override;

    const GlobalBlockPtr& imageData() const noexcept { return imageData_; }
    void setImageData(GlobalBlockPtr image) { imageData_ = std::move(image); }
    // Returns the number of the stream that holds the picture in the report file.
    DWORD blobNumber() const noexcept { return blobNumber_; }

    // Deletes the object when its field is deleted or gets another type.
    void update(CZObject* sender, DWORD hint1, WordParam hint2) override;
    void releaseResources() override;

    ErrorNumber save(TslvStream& stream) const override;
    ErrorNumber loadBody(TslvStream& stream, RDSection& section) override;
    ErrorNumber loadArchive(CArchive& archive) override;
    ErrorNumber writeGeometry(TslvStream& stream) const override;

private:
    void fields(RecordFields& record, const RDFieldManager* manager);
    ErrorNumber saveImageData() const;
    ErrorNumber loadImageData(CZDoc& document);

    FieldReference field_{FieldClaim::use, this};
    SIZE naturalSize_{1440, 1440};
    GlobalBlockPtr imageData_;
    DWORD blobNumber_ = 0;
};

}  // namespace varnock
