// A chart or map.
#pragma once

#include "model/objects/graphic_object.h"

namespace varnock {

class RDGroupOptions;

class RDAnalysisObject : public RDGraphicObject {
    VARNOCK_RUNTIME_CLASS(RDAnalysisObject)

    using RDGraphicObject::RDGraphicObject;

    bool isAnalysisObject() const override { return true; }
    virtual bool isChart() const = 0;
    // Groups of the values shown; empty unless the object shows details.
    virtual std::vector<RDGroupOptions*> detailGroupOptions() { return {}; }
    // Summaries of values that the object draws as numbers; empty for other kinds of values.
    virtual std::vector<RDFieldDefinition*> drawnSummaries() const { return {}; }
};

}  // namespace varnock
