// The guidelines of a section or of the whole report.
#pragma once

#include "foundation/records/record_fields.h"
#include "model/areas/guideline.h"

namespace varnock {

class ArchiveFields;

class RDRulerDefinition : public CZObject {
    VARNOCK_RUNTIME_CLASS(RDRulerDefinition)

    virtual RDReportDefinition* getReportDefinition() const = 0;
};

// A ruler with its guidelines. `Self` is the derived class.
template <class Self, class Guideline>
class RulerOf : public RDRulerDefinition {
public:
    // In the order in which they were created, and in which they are saved.
    const std::vector<std::unique_ptr<Guideline>>& guidelines() const noexcept { return guidelines_; }
    // Adds a guideline at the end of the list, or at `index`.
    Guideline* createGuideline(LONG index = -1);
    void deleteGuideline(Guideline& guideline);

    // The functions below search by position. Of guidelines at the same position, they return the first in
    // the list. They return null if no guideline fits.
    Guideline* getFirst() const;
    // Ignores guidelines at position 0.
    Guideline* getLast() const;
    Guideline* findPrevious(LONG position) const;
    Guideline* findNext(LONG position) const;
    // Returns the guideline with this rank by position, from 0. Beyond the end, returns the last one.
    Guideline* getByRank(LONG rank) const;

    ErrorNumber save(TslvStream& stream) const override;
    ErrorNumber load(TslvStream& stream);

protected:
    void guidelineArchiveFields(ArchiveFields& archive);

private:
    void fields(RecordFields& record);

    std::vector<std::unique_ptr<Guideline>> guidelines_;
};

class RDHorizontalRulerDefinition : public RulerOf<RDHorizontalRulerDefinition, RDVerticalGuideline> {
    VARNOCK_RUNTIME_CLASS(RDHorizontalRulerDefinition)

    explicit RDHorizontalRulerDefinition(RDReportDefinition* report = nullptr) : report_(report) {}
    RDReportDefinition* getReportDefinition() const override { return report_; }
    ErrorNumber loadArchive(CArchive& archive) override;

    static constexpr WORD recordTag = 264;  // in files, an empty record with the next tag ends the ruler

private:
    RDReportDefinition* report_;
};

class RDVerticalRulerDefinition : public RulerOf<RDVerticalRulerDefinition, RDHorizontalGuideline> {
    VARNOCK_RUNTIME_CLASS(RDVerticalRulerDefinition)

    RDVerticalRulerDefinition() = default;
    explicit RDVerticalRulerDefinition(RDSection& section) : section_(&section) {}
    RDSection* getSection() const noexcept { return section_; }
    RDReportDefinition* getReportDefinition() const override;

    // With `resize`, sets the distance from the guideline above to what the objects on both need.
    RDHorizontalGuideline* addGuideline(LONG position, bool resize);
    // Adds a guideline one line below the one before it, and moves everything below down. A negative index
    // adds it below the last guideline.
    RDHorizontalGuideline* insertGuidelineAt(LONG index);
    // Calls `RDHorizontalGuideline::alignAttachedObjects` for all guidelines.
    ErrorNumber alignAttachedObjects();
    ErrorNumber loadArchive(CArchive& archive) override;

    static constexpr WORD recordTag = 266;

private:
    RDSection* section_ = nullptr;
};

}  // namespace varnock
