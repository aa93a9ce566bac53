// The section in which a report object is placed, and its position there.
#pragma once

#include <memory>

#include "foundation/objects/object_root.h"
#include "platform/base/types.h"

namespace varnock {

class RDReportObject;
class RDSection;

class RDContainerRef : public CZObject {
    VARNOCK_RUNTIME_CLASS(RDContainerRef)

    virtual RDSection* getSection() const { return nullptr; }
    virtual POINT getPosition() const { return {}; }
    virtual void setPosition(const POINT&) {}
    virtual void setOwner(RDSection*) {}
    // Returns the object that places this one, or null.
    virtual RDReportObject* getAnchor() const { return nullptr; }
    virtual bool isGridObjectRef() const { return false; }
    virtual bool isGridSectionHeadingRef() const { return false; }

    // Reads a reference of any kind, as `save` wrote it.
    static ErrorNumber read(TslvStream& stream, std::unique_ptr<RDContainerRef>& reference);
    ErrorNumber loadArchive(CArchive& archive) override;
};

// The usual kind: an object directly in its section.
class RDSectionContainerRef : public RDContainerRef {
    VARNOCK_RUNTIME_CLASS(RDSectionContainerRef)

    explicit RDSectionContainerRef(RDSection* section = nullptr, POINT position = {})
        : section_(section), position_(position) {}
    RDSection* getSection() const override { return section_; }
    POINT getPosition() const override { return position_; }
    void setPosition(const POINT& position) override { position_ = position; }
    void setOwner(RDSection* section) override { section_ = section; }
    ErrorNumber save(TslvStream& stream) const override;
    ErrorNumber loadArchive(CArchive& archive) override;

protected:
    RDSection* section_;
    POINT position_;
};

// The position of an object relative to another one, the anchor, whose moves it follows. Without an anchor,
// it is relative to the section's corner.
class RDAnchoredContainerRef : public RDContainerRef {
    VARNOCK_RUNTIME_CLASS(RDAnchoredContainerRef)

    explicit RDAnchoredContainerRef(RDReportObject* anchor = nullptr, POINT offset = {});
    RDReportObject* getAnchor() const override { return anchor_; }
    POINT getPosition() const override;
    void update(CZObject* sender, DWORD hint1, WordParam hint2) override;

protected:
    void setAnchor(RDReportObject* anchor);

    RDReportObject* anchor_ = nullptr;
    POINT offset_;
};

// The place of an element of a cross-tab or OLAP grid.
class RDGridObjectContainerRef : public RDAnchoredContainerRef {
    VARNOCK_RUNTIME_CLASS(RDGridObjectContainerRef)

    explicit RDGridObjectContainerRef(RDReportObject* grid = nullptr, POINT offset = {});
    RDSection* getSection() const override { return section_; }
    void setPosition(const POINT& offset) override { offset_ = offset; }
    void setOwner(RDSection* section) override { section_ = section; }
    bool isGridObjectRef() const override { return true; }
    ErrorNumber save(TslvStream& stream) const override;
    ErrorNumber loadArchive(CArchive& archive) override;

private:
    RDSection* section_;
};

// The place of a label in a grid's section heading. The grid positions it.
class RDGridSectionHeadingContainerRef : public RDGridObjectContainerRef {
    VARNOCK_RUNTIME_CLASS(RDGridSectionHeadingContainerRef)

    explicit RDGridSectionHeadingContainerRef(RDReportObject* heading = nullptr, POINT offset = {});
    bool isGridObjectRef() const override { return false; }
    bool isGridSectionHeadingRef() const override { return true; }
    ErrorNumber save(TslvStream& stream) const override;
    ErrorNumber loadArchive(CArchive& archive) override;
};

// --- Only in the oldest files. These can't be saved.

class RDTextContainerRef : public RDAnchoredContainerRef {
    VARNOCK_RUNTIME_CLASS(RDTextContainerRef)

    RDSection* getSection() const override;
    ErrorNumber save(TslvStream& stream) const override;
    ErrorNumber loadArchive(CArchive& archive) override;
};

class RDReportContainerRef : public RDSectionContainerRef {
    VARNOCK_RUNTIME_CLASS(RDReportContainerRef)

    ErrorNumber save(TslvStream& stream) const override;
    ErrorNumber loadArchive(CArchive& archive) override;
};

}  // namespace varnock
