// Where a report object lives, and at which place there.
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
    virtual bool isGridObjectRef() const { return false; }
    virtual bool isGridSectionHeadingRef() const { return false; }

    static ErrorNumber read(TslvStream& stream, std::unique_ptr<RDContainerRef>& reference);
    ErrorNumber loadArchive(CArchive& archive) override;
};

// The usual kind: an object right in its section.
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

private:
    friend class RDContainerRef;
    RDSection* section_;
    POINT position_;
};

}  // namespace varnock
