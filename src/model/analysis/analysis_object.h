// A chart or map: a picture of values that are computed from the records of the group that it stands in.
#pragma once

#include "model/analysis/analysis_definition.h"
#include "model/objects/graphic_object.h"

namespace varnock {

class GridRegistry;

// What charts and maps tell those who keep something for each of their groups.
namespace hint {
inline constexpr DWORD instancesRemoved = 2008;
// The values and pictures kept for the object don't hold any more. Detail: whether groups with a style of
// their own keep theirs.
inline constexpr DWORD instancesInvalid = 2009;
// Only the pictures don't hold any more. Detail: as for `instancesInvalid`.
inline constexpr DWORD instancePicturesInvalid = 2010;
}  // namespace hint

class RDAnalysisObject : public RDGraphicObject {
    VARNOCK_RUNTIME_CLASS(RDAnalysisObject)

    // For reading.
    RDAnalysisObject() = default;
    // Known to the report from now on.
    RDAnalysisObject(RDSection& section, CountedPtr<RDAnalysisObjectDefinition> definition);
    ~RDAnalysisObject() override;

    bool isAnalysisObject() const override { return true; }
    bool isCompoundObject() const override { return true; }
    bool isDataDependent() const override { return true; }
    // Otherwise it is a map.
    virtual bool isChart() const = 0;
    // Its axis is numeric: the groups stand at their values, which saved grids don't have.
    virtual bool usesXYData() const { return false; }
    // Its values are moments; all others show only numbers.
    virtual bool showsDates() const { return false; }

    // --- What it shows.
    RDAnalysisObjectDefinition* definition() const noexcept { return definition_.get(); }
    void setDefinition(CountedPtr<RDAnalysisObjectDefinition> definition);
    RDValueGridDefinitionBase* getValueGridDefinition() const noexcept;
    bool hasValueGridKind(ValueGridKind kind) const;
    bool isRecordLevel() const { return hasValueGridKind(ValueGridKind::detail); }
    bool isOlapBased() const { return hasValueGridKind(ValueGridKind::olap); }
    bool isComputableWhileReading() const { return definition_ && definition_->isComputableWhileReading(); }
    // Its values depend on running totals or variables as they stand when its group begins.
    bool needsValuesOfPrinting() const;
    // Leaves out groups that are on no page.
    bool showsPrintedRecords() const;
    // In a header always; in a footer when its values are known by then.
    bool isReadyInSection() const;
    // Groups of the values shown; empty unless the object shows details.
    std::vector<RDGroupOptions*> detailGroupOptions();
    // Empty when the values come from a cross-tab or an OLAP grid.
    std::vector<RDFieldDefinition*> drawnSummaries() const;
    void collectFields(FieldCollector& collector) const override;

    // --- Whose records it shows: the report's or a group's. Other area pairs change nothing.
    RDAreaPair* sourceAreaPair() const noexcept { return sourceAreaPair_; }
    void setSourceAreaPair(RDAreaPair* pair);
    // After a change of the report's groups, or of their numbers.
    void followGroups();
    void setContainerOwner(RDSection* section) override;
    void update(CZObject* sender, DWORD hint1, WordParam hint2) override;

    // --- What is kept for its groups. Its end removes all of that, too.
    void removeInstances() { notifyDependants(hint::instancesRemoved); }
    void invalidateInstances(bool keepOwnState) { notifyDependants(hint::instancesInvalid, keepOwnState); }
    void invalidateInstancesOnly(bool keepOwnState) {
        notifyDependants(hint::instancePicturesInvalid, keepOwnState);
    }

    ErrorNumber finishReading() override;
    ErrorNumber writeGeometry(TslvStream& stream) const override;

    // A map only keeps it.
    void setNaturalSize(const SIZE& size) override { naturalSize_ = size; }

    // A chart or map in a report file: a record of its own, the formats, the definition unless there is none,
    // and a mark.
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
