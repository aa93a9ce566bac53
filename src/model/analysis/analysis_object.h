// A chart or map: a picture of values that are computed from the records of the group that contains it.
#pragma once

#include "model/analysis/analysis_definition.h"
#include "model/objects/graphic_object.h"

namespace varnock {

class GridRegistry;

// Notifications from a chart or map to the managers that store values and pictures for each of its groups.
namespace hint {
inline constexpr DWORD instancesRemoved = 2008;
// The stored values and pictures are out of date. The notification's `hint2` says whether pictures with a
// style of their own are kept.
inline constexpr DWORD instancesInvalid = 2009;
// The stored pictures are out of date, but the values aren't. If the notification's `hint2` isn't 0, pictures
// with a style of their own are kept.
inline constexpr DWORD instancePicturesInvalid = 2010;
}  // namespace hint

class RDAnalysisObject : public RDGraphicObject {
    VARNOCK_RUNTIME_CLASS(RDAnalysisObject)

    // Creates an empty object for loading.
    RDAnalysisObject() = default;
    // Registers the object with the report.
    RDAnalysisObject(RDSection& section, CountedPtr<RDAnalysisObjectDefinition> definition);
    ~RDAnalysisObject() override;

    bool isAnalysisObject() const override { return true; }
    bool isCompoundObject() const override { return true; }
    bool isDataDependent() const override { return true; }
    // Returns false for a map.
    virtual bool isChart() const = 0;
    // Whether the axis is numeric, so that groups are placed by their values. Files don't store these places,
    // so the values saved for such a chart aren't used.
    virtual bool usesXYData() const { return false; }
    // Whether the values are dates or times. All other charts and maps show only numbers.
    virtual bool showsDates() const { return false; }

    // --- What it shows.
    RDAnalysisObjectDefinition* definition() const noexcept { return definition_.get(); }
    void setDefinition(CountedPtr<RDAnalysisObjectDefinition> definition);
    RDValueGridDefinitionBase* getValueGridDefinition() const noexcept;
    bool hasValueGridKind(ValueGridKind kind) const;
    bool isRecordLevel() const { return hasValueGridKind(ValueGridKind::detail); }
    bool isOlapBased() const { return hasValueGridKind(ValueGridKind::olap); }
    bool isComputableWhileReading() const { return definition_ && definition_->isComputableWhileReading(); }
    // Whether the values depend on fields that are computed while printing, such as running totals.
    bool needsValuesOfPrinting() const;
    // Whether the values leave out groups that aren't printed.
    bool showsPrintedRecords() const;
    // Whether the values can be shown when the section is formatted: always in a header. They can't in a
    // footer if the object has its own groups or points, and these can't be computed while the records are
    // read.
    bool isReadyInSection() const;
    // Returns the object's own groups. Empty if it shows groups of the report or of a grid.
    std::vector<RDGroupOptions*> detailGroupOptions();
    // Returns the summaries shown. Empty if the values come from a cross-tab or an OLAP grid.
    std::vector<RDFieldDefinition*> drawnSummaries() const;
    void collectFields(FieldCollector& collector) const override;

    // --- The area pair whose records it shows: the report's or a group's. Others are ignored.
    RDAreaPair* sourceAreaPair() const noexcept { return sourceAreaPair_; }
    void setSourceAreaPair(RDAreaPair* pair);
    // Updates the values after the report's groups or their numbers have changed.
    void followGroups();
    void setContainerOwner(RDSection* section) override;
    void update(CZObject* sender, DWORD hint1, WordParam hint2) override;

    // --- The values and pictures stored for its groups. They are also removed when the object is deleted.
    void removeInstances() { notifyDependants(hint::instancesRemoved); }
    void invalidateInstances(bool keepOwnState) { notifyDependants(hint::instancesInvalid, keepOwnState); }
    void invalidateInstancesOnly(bool keepOwnState) {
        notifyDependants(hint::instancePicturesInvalid, keepOwnState);
    }

    ErrorNumber finishReading() override;
    ErrorNumber writeGeometry(TslvStream& stream) const override;

    // Maps save this size, but don't use it.
    void setNaturalSize(const SIZE& size) override { naturalSize_ = size; }

    // The records of a chart or map in a report file: its own record, the formats, the definition if there is
    // one, and an end mark.
    struct StoredForm {
        RecordKind record;
        WORD definitionTag;
        WORD endTag;
        CountedPtr<RDAnalysisObjectDefinition> (*makeDefinition)(RDReportDefinition& report);
    };

protected:
    ErrorNumber saveAs(const StoredForm& form, TslvStream& stream) const;
    ErrorNumber loadAs(const StoredForm& form, TslvStream& stream, RDSection& section);

    SIZE naturalSize_{1440, 1440};

private:
    void joinReport(RDSection* section);
    void fields(RecordFields& record);

    CountedPtr<RDAnalysisObjectDefinition> definition_;
    RDAreaPair* sourceAreaPair_ = nullptr;
    GridRegistry* registry_ = nullptr;
};

}  // namespace varnock
