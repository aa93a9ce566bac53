// What the next page must know of an object that the end of a page has divided.
#pragma once

#include <memory>

#include "platform/base/types.h"

namespace varnock {

struct FieldPlan;
class RDReportObject;

// This class itself serves objects that go on as a picture does: the same again, moved up by the offset.
class PFFormattedReportObjectState {
public:
    PFFormattedReportObjectState(const RDReportObject& object, LONG offset)
        : object_(&object), offset_(offset) {}
    virtual ~PFFormattedReportObjectState() = default;

    const RDReportObject& reportObject() const noexcept { return *object_; }
    // How much of the object's height stands on earlier pages.
    LONG offset() const noexcept { return offset_; }

    // Whether the object has come nearer to its end since an earlier state of the same object. Pages on which
    // nothing does would follow each other for ever.
    virtual bool isBeyond(const PFFormattedReportObjectState& earlier) const {
        return offset_ > earlier.offset_;
    }
    // All pages are counted. The object's state on the page after this one is given, if it has one.
    virtual void finalise(const PFFormattedReportObjectState* /*following*/) {}
    // Lets go of what can be made again: all pages keep their states, but only a few are needed soon.
    virtual void releaseCaches() {}

    // Those that the object began with: their formulas aren't asked again. None where a host has changed it.
    std::shared_ptr<const FieldPlan> formats;

private:
    const RDReportObject* object_;
    LONG offset_;
};

}  // namespace varnock
