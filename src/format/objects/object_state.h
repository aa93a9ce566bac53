// The state with which the next page continues an object that a page break has divided.
#pragma once

#include <memory>

#include "platform/base/types.h"

namespace varnock {

struct FieldPlan;
class RDReportObject;

// The state of a divided object. This class is enough for objects like pictures, which are drawn again, but
// moved up by the offset.
class PFFormattedReportObjectState {
public:
    PFFormattedReportObjectState(const RDReportObject& object, LONG offset)
        : object_(&object), offset_(offset) {}
    virtual ~PFFormattedReportObjectState() = default;

    const RDReportObject& reportObject() const noexcept { return *object_; }
    // Returns how much of the object's height is on earlier pages.
    LONG offset() const noexcept { return offset_; }

    // Whether the object is nearer to its end than in an earlier state. If this is false for everything on a
    // page, the same page would follow forever.
    virtual bool isBeyond(const PFFormattedReportObjectState& earlier) const {
        return offset_ > earlier.offset_;
    }
    // Called once all pages are counted, with the object's state on the next page, or null if it has none.
    virtual void finalise(const PFFormattedReportObjectState* /*following*/) {}
    // Releases what can be made again, because all pages keep their states, but only a few are needed soon.
    virtual void releaseCaches() {}

    // The formats with which the object began, so that their formulas don't run again. Null if a host has
    // changed the object.
    std::shared_ptr<const FieldPlan> formats;

private:
    const RDReportObject* object_;
    LONG offset_;
};

}  // namespace varnock
