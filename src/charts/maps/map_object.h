// A map in a section of a report, and what it shows.
#pragma once

#include "charts/maps/map_style.h"
#include "fields/definitions/field_reference.h"
#include "model/analysis/analysis_object.h"

namespace varnock {

class DSMapJobDispatcher;

class RDMapDefinition final : public RDAnalysisObjectDefinition {
    VARNOCK_RUNTIME_CLASS(RDMapDefinition)

    static constexpr WORD firstTag = 281;

    using RDAnalysisObjectDefinition::RDAnalysisObjectDefinition;

    bool isMapDefinition() const override { return true; }
    // Saved, but not used to draw. Null if the field has been deleted.
    RDFieldDefinition* getMapField() const noexcept { return mapField_.get(); }
    void setMapField(RDFieldDefinition* field) { mapField_.set(field); }
    RDMapStyle& style() const noexcept { return *style_; }
    void setMapStyle(RDMapStyle& style) { style_ = &style; }

    ErrorNumber save(TslvStream& stream) const override;
    ErrorNumber load(TslvStream& stream) override;

private:
    FieldReference mapField_;
    CountedPtr<RDMapStyle> style_ = new RDMapStyle;
};

class RDMapObject final : public RDAnalysisObject {
    VARNOCK_RUNTIME_CLASS(RDMapObject)

    static constexpr WORD endTag = 183;

    // Creates an empty object for loading.
    RDMapObject() = default;
    RDMapObject(RDSection& section, CountedPtr<RDMapDefinition> definition);

    const ReportObjectKind& kind() const override;
    bool isChart() const override { return false; }
    CString getToolTipText() const override;
    // Returns null if the file contained no definition.
    RDMapDefinition* mapDefinition() const noexcept { return static_cast<RDMapDefinition*>(definition()); }

    // Returns the dispatcher for the map control, or null if there is no control. All reports share it until
    // the last one that has used it is closed.
    DSMapJobDispatcher* getMapWorker();

    ErrorNumber save(TslvStream& stream) const override;
    ErrorNumber loadBody(TslvStream& stream, RDSection& section) override;

private:
    std::shared_ptr<DSMapJobDispatcher> worker_;
};

}  // namespace varnock
