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

// `Self` is the ruler's class.
template <class Self, class Guideline>
class RulerOf : public RDRulerDefinition {
public:
    // In the order in which they were made, and in which files have them.
    const std::vector<std::unique_ptr<Guideline>>& guidelines() const noexcept { return guidelines_; }
    // At the end, or at an index of the list.
    Guideline* createGuideline(LONG index = -1);
    void deleteGuideline(Guideline& guideline);

    // By position; of equal ones the first in the list. None when no guideline fits.
    Guideline* getFirst() const;
    // Guidelines at position 0 don't count.
    Guideline* getLast() const;
    Guideline* findPrevious(LONG position) const;
    Guideline* findNext(LONG position) const;
    // By position, from 0; beyond the end the last one.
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

    static constexpr WORD recordTag = 264;  // the next number marks its end

private:
    RDReportDefinition* report_;
};

class RDVerticalRulerDefinition : public RulerOf<RDVerticalRulerDefinition, RDHorizontalGuideline> {
    VARNOCK_RUNTIME_CLASS(RDVerticalRulerDefinition)

    RDVerticalRulerDefinition() = default;
    explicit RDVerticalRulerDefinition(RDSection& section) : section_(&section) {}
    RDSection* getSection() const noexcept { return section_; }
    RDReportDefinition* getReportDefinition() const override;

    // `resize`: the guideline moves as far below the one above it as their objects need.
    RDHorizontalGuideline* addGuideline(LONG position, bool resize);
    // One line below the guideline before it; everything below moves down. Negative: below the last one.
    RDHorizontalGuideline* insertGuidelineAt(LONG index);
    // As `RDHorizontalGuideline::alignAttachedObjects`, for all guidelines.
    ErrorNumber alignAttachedObjects();
    ErrorNumber loadArchive(CArchive& archive) override;

    static constexpr WORD recordTag = 266;

private:
    RDSection* section_ = nullptr;
};

}  // namespace varnock
