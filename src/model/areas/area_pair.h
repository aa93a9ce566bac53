// Header and footer of the page, of the report or of a group; the details are a pair with an empty footer.
#pragma once

#include "model/areas/area.h"
#include "model/groups/group_options.h"

namespace varnock {

class RDAreaPair : public ReportAreaPair {
    VARNOCK_RUNTIME_CLASS(RDAreaPair)

    explicit RDAreaPair(AreaPairKind kind = AreaPairKind::none);
    // Creates one section on each side.
    RDAreaPair(const AreaKindCode& code, RDReportDefinition& report);
    ~RDAreaPair() override;

    const AreaKindCode& code() const noexcept { return code_; }
    RDReportDefinition* reportDefinition() const noexcept { return report_; }
    RDArea& headerArea() noexcept { return *header_; }
    const RDArea& headerArea() const noexcept { return *header_; }
    RDArea& footerArea() noexcept { return *footer_; }
    const RDArea& footerArea() const noexcept { return *footer_; }
    RDArea& area(bool header) noexcept { return header ? *header_ : *footer_; }
    RDXmlTag& tag() noexcept { return tag_; }
    // Deletes both areas, because the report is being deleted.
    void endAreas() noexcept {
        header_.reset();
        footer_.reset();
    }

    AreaPairKind areaPairKind() const override { return code_.kind; }
    LONG groupLevel() const override { return getLevel(); }
    RDFieldDefinition* groupField() const override { return nullptr; }
    LONG groupCondition() const override { return 0; }
    CString displayName() const override { return getDisplayName(); }

    // Returns -1 for page and details, 0 for the report, and numbers from 1 for the groups.
    virtual LONG getLevel() const { return -1; }
    // Creates a section for one side, but doesn't add it to the area.
    std::unique_ptr<RDSection> createSection(bool isHeader, WORD index);
    virtual CString getDisplayName() const = 0;
    virtual CString getLongName() const { return getDisplayName(); }
    virtual bool isGroupPair() const { return false; }
    virtual bool isInColumnLayout() const { return false; }
    virtual bool isHierarchical() const { return false; }
    virtual void collectFields(FieldCollector& collector, bool includeSections,
                               bool withNameFormula = true) const;
    // Collects the fields that decide the options of the pair's areas and sections, even of hidden ones.
    void collectConditionFields(FieldCollector& collector) const;

    bool isHiddenOrSuppressed() const;
    bool isNeverHidden() const;
    bool isHiddenWithDrillDown() const;
    bool getRestrictFlag() const;
    RDFieldObject* findFieldObject(const RDFieldDefinition& field) const;
    void appendSection(std::unique_ptr<RDSection> section);
    void insertSection(std::unique_ptr<RDSection> section);
    std::unique_ptr<RDSection> removeSection(RDSection& section);
    void registerTagName();

    // Reads a pair of any kind, as `save` wrote it.
    static ErrorNumber readAreaPair(TslvStream& stream, RDReportDefinition& report,
                                    std::unique_ptr<RDAreaPair>& pair);
    ErrorNumber save(TslvStream& stream) const override;
    ErrorNumber loadArchive(CArchive& archive) override;

protected:
    // Returns the tag of the record that begins the pair in a file. The mark at the pair's end has the next
    // tag.
    virtual WORD recordTag() const = 0;
    // `ownFields` reads or writes the fields that only the derived class has. `saveRest` and `loadRest` save
    // and load its records after the areas.
    virtual void ownFields(RecordFields&) {}
    virtual ErrorNumber saveRest(TslvStream&) const { return errors::none; }
    virtual ErrorNumber loadRest(TslvStream&) { return errors::none; }
    virtual void ownArchiveFields(ArchiveFields& archive);
    void placeAreas();

    AreaKindCode code_;
    RDReportDefinition* report_ = nullptr;

private:
    ErrorNumber load(TslvStream& stream);

    std::unique_ptr<RDArea> header_;
    std::unique_ptr<RDArea> footer_;
    RDXmlTag tag_;
};

class RDReportAreaPair : public RDAreaPair {
    VARNOCK_RUNTIME_CLASS(RDReportAreaPair)

    RDReportAreaPair() : RDAreaPair(AreaPairKind::report) {}
    explicit RDReportAreaPair(RDReportDefinition& report) : RDAreaPair({AreaPairKind::report}, report) {}
    LONG getLevel() const override { return 0; }
    CString getDisplayName() const override;

protected:
    WORD recordTag() const override { return 130; }
};

class RDPageAreaPair : public RDAreaPair {
    VARNOCK_RUNTIME_CLASS(RDPageAreaPair)

    RDPageAreaPair() : RDAreaPair(AreaPairKind::page) {}
    explicit RDPageAreaPair(RDReportDefinition& report) : RDAreaPair({AreaPairKind::page}, report) {}
    CString getDisplayName() const override;

protected:
    WORD recordTag() const override { return 132; }
};

class RDDetailArea : public RDAreaPair {
    VARNOCK_RUNTIME_CLASS(RDDetailArea)

    RDDetailArea() : RDAreaPair(AreaPairKind::details) {}
    explicit RDDetailArea(RDReportDefinition& report) : RDAreaPair({AreaPairKind::details}, report) {}
    CString getDisplayName() const override;
    bool isInColumnLayout() const override;

    WORD copiesToPrint = 1;

protected:
    WORD recordTag() const override { return 134; }
    void ownFields(RecordFields& record) override;
    void ownArchiveFields(ArchiveFields& archive) override;
};

class RDGroupAreaPair : public RDAreaPair {
    VARNOCK_RUNTIME_CLASS(RDGroupAreaPair)

    RDGroupAreaPair() : RDAreaPair(AreaPairKind::group) {}
    RDGroupAreaPair(WORD groupNumber, RDReportDefinition& report)
        : RDAreaPair({AreaPairKind::group, groupNumber}, report) {}

    RDGroupOptions& groupOptions() noexcept { return groupOptions_; }
    const RDGroupOptions& groupOptions() const noexcept { return groupOptions_; }
    // Sets the options, and sends the dependants `hint::groupOptionsChanged`.
    void setGroupOptions(const RDGroupOptions& options);
    // Notifies the dependants of other groups by the same column and condition. Formulas that name such a
    // group mean the outermost one, which may now be another group.
    void notifyNamesakes();
    bool matchesGroupOptions(const RDGroupOptions& options, bool ignoreDirection, bool byFieldOnly) const;
    void setGroupNumber(WORD number);

    RDFieldDefinition* groupField() const override;
    LONG groupCondition() const override;
    LONG getLevel() const override { return code_.groupNumber + 1; }
    CString getDisplayName() const override;
    CString getLongName() const override;
    CString getShortName() const;
    // How a group's title names its field: `byQualifiedField` uses the qualified name, and `plain` leaves out
    // the period, such as "monthly".
    enum class GroupDescription { plain, byField, byQualifiedField };
    void describeGroup(CString& text, GroupDescription form) const;
    CString getGroupTitle(GroupDescription form) const;
    // Appends the group's order formula only if it has an effect or, if `special` is false, only if it has
    // none.
    bool collectOrderFormula(std::vector<RDFormulaFieldDefinition*>& formulas, bool special) const;
    // Whether the field is a total of this group.
    bool isSummedUpBy(const RDFieldDefinition* field) const;
    // Collects the summaries that belong to the group or, with `fromSections`, those that its sections show.
    void collectSummaryFields(std::vector<RDFieldDefinition*>& fields, bool fromSections) const;
    bool isGroupPair() const override { return true; }
    bool isInColumnLayout() const override;
    bool isHierarchical() const override;
    void collectFields(FieldCollector& collector, bool includeSections, bool withNameFormula) const override;

    bool repeatGroupHeader = false;
    bool keepGroupTogether = false;
    LONG groupIndent = 0;

protected:
    WORD recordTag() const override { return 136; }
    void ownFields(RecordFields& record) override;
    ErrorNumber saveRest(TslvStream& stream) const override;
    ErrorNumber loadRest(TslvStream& stream) override;
    void ownArchiveFields(ArchiveFields& archive) override;

private:
    RDGroupOptions groupOptions_;
};

}  // namespace varnock
