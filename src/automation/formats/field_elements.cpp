#include "automation/formats/field_elements.h"

#include "automation/formats/field_elements_faces.h"
#include "automation/formats/field_format_members.h"
#include "automation/formats/font_link.h"
#include "automation/frame/explained_refusal.h"
#include "automation/frame/object_font.h"
#include "automation/objects/report_object_proxy.h"
#include "fields/definitions/field_collector.h"
#include "model/changes/change_records.h"
#include "model/settings/new_object_defaults.h"
#include "model/text/text_object.h"

namespace varnock {

namespace {

struct FieldElementMembers;

// A field within a text. Hosts can change the field and its format even while a job runs. Changes of the
// format in the section's format event apply only to the current record.
class CMFieldElement final
    : public Automates<CZDualWrapperObject, IFieldElementFace<CMFieldElement, FieldElementMembers>>,
      public FieldFormatOwner,
      public FontLink {
public:
    CMFieldElement(RDTextObject& owner, RDFieldElement& element)
        : Automates(owner.getDocument()),
          FontLink(static_cast<CZDualWrapperObject&>(*this)),
          text_(owner),
          element_(element.weakSelf()) {}

    RDFieldElement* subject() const noexcept {
        const auto element = element_.lock();
        return element && text_.subject() ? *element : nullptr;
    }
    RDFieldElement& element() const { return existing(subject()); }
    RDTextObject& text() const { return existing(text_.subject()); }

    // Changes the element. If a job is running, first keeps the element's old fields alive for it.
    template <class Change>
    void change(Change&& apply, bool lasts) {
        RDReportDocument& document = documentOf(text());
        if (document.isProcessing()) {
            FieldCollector needed(FieldCollector::Choice::all, true);
            element().collectFields(needed);
            for (RDFieldDefinition* field : needed.fields()) document.keepForJob(*field);
        }
        dropPages(document);
        text().beginElementChange(element());
        apply(element());
        if (!lasts) return;
        text().settle().ignore();
        markChanged(document);
    }
    void announceText() {
        RDTextObjectChangeData record(text());
        announce(text(), ReportChange::textContent, &record);
    }

    const RDFieldFormat& formatInEffect() override { return element().fieldFormat(); }
    ValueType formattedType() override {
        const RDFieldDefinition* const field = element().getFieldDefinition();
        return field ? field->valueType() : ValueType::none;
    }
    RDSection& owningSection() override { return sectionOf(text()); }
    void changeFormat(const std::function<void(RDFieldFormat&)>& apply) override {
        change([&](RDFieldElement& changed) { apply(changed.fieldFormat()); }, !text().isInFormatEvent());
    }

    // Sets a whole font object, even while a job runs, and announces it as a change of the text.
    void putFont(IFontDisp* font) {
        takesWholeFont_ = true;
        try {
            setFontObject(font);
        } catch (...) {
            takesWholeFont_ = false;
            throw;
        }
    }

private:
    LogicalFont* shownFont() override { return element().font(); }
    void showFont(LogicalFont& font) override {
        const bool isWhole = std::exchange(takesWholeFont_, false);
        if (!isWhole) requireEditable(owningSection());
        text().beginElementChange(element());
        element().setFont(&font);
        if (isWhole) return announceText();
        CZTargetChangeData record(text());
        announce(text(), ReportChange::objectDetails, &record);
    }

    OfModel<RDTextObject> text_;
    std::weak_ptr<RDFieldElement*> element_;
    bool takesWholeFont_ = false;
};

RDFieldDefinition& fieldForText(const FieldReference& field) {
    require(!isBlobOrGraphicType(field->valueType()), refusal::invalidFieldName);
    return *field.get();
}

struct FieldElementMembers : FieldFormatMembers {
    static RDTextObject& Parent(CMFieldElement* wrapper) { return wrapper->text(); }

    static IFontDisp& Font(CMFieldElement& wrapper) { return wrapper.fontObject(); }
    static void Font(CMFieldElement& wrapper, IFontDisp* font) { wrapper.putFont(font); }

    static COLORREF Color(RDFieldElement& element) { return element.colour(); }
    static void Color(CMFieldElement& wrapper, COLORREF colour) {
        requireEditable(wrapper.owningSection());
        wrapper.text().beginElementChange(wrapper.element());
        wrapper.element().setColour(rgbOf(colour));
        wrapper.announceText();
    }

    static RDFieldDefinition* FieldDefinition(RDFieldElement& element) {
        return element.getFieldDefinition();
    }
    static void FieldDefinition(CMFieldElement& wrapper, IFieldDefinition* given) {
        const FieldReference field = requireField(reportOf(wrapper.text()), given);
        RDFieldDefinition& shown = fieldForText(field);
        wrapper.change([&](RDFieldElement& element) { element.setFieldDefinition(&shown); }, true);
    }

    static CString ConditionFormula(RDFieldElement& element, Argument type) {
        const ConditionId option = conditionOfType(conditionTypeOf(type));
        return textOfFormula(recordFor(element, option).getConditionFormula(option));
    }
    static void ConditionFormula(CMFieldElement& wrapper, Argument type, TextView text) {
        const ConditionId option = conditionOfType(conditionTypeOf(type));
        recordFor(wrapper.element(), option);
        RDReportDocument& document = documentOf(wrapper.text());
        wrapper.change(
            [&](RDFieldElement& element) {
                writeCondition(document, recordFor(element, option), option, text,
                               {.field = element.getFieldDefinition()});
            },
            !wrapper.text().isInFormatEvent());
    }

    static LONG BeginPosition(CMFieldElement& wrapper) { return positions(wrapper).first; }
    static LONG EndPosition(CMFieldElement& wrapper) { return positions(wrapper).second; }

private:
    static RDFormatOptionsBase& recordFor(RDFieldElement& element, ConditionId option) {
        if (describeCondition(option).record == FormatRecordKind::fontColour) return element.fontColour();
        RDFormatOptionsBase* const part =
            partForCondition(element.fieldFormat(), option, element.getFieldDefinition());
        require(part, refusal::invalidFormulaName, objectConditionTypes);
        return *part;
    }
    // Returns the positions of the field and of what follows it, counted from 1.
    static std::pair<LONG, LONG> positions(CMFieldElement& wrapper) {
        requireEditable(wrapper.owningSection());
        LONG begin = 0;
        LONG end = 0;
        require(wrapper.text().getElementPosition(wrapper.element(), begin, end));
        return {begin + 1, end + 1};
    }
};

struct FieldElementsMembers : CollectionMembers {
    static LONG Count(RDTextObject& text) { return text.countEmbeddedFieldElements(); }
    static RDTextObject& Parent(RDTextObject& text) { return text; }
    static auto Item(RDTextObject& text, LONG index) {
        return makeObject<CMFieldElement>(text, elementAt(text, index, DISP_E_BADINDEX));
    }

    static void Add(RDTextObject& text, LONG position, Argument given) {
        RDReportDefinition& report = changeableReportOf(text);
        LogicalFont& font = defaultFont(report, object_font::text);
        const FieldReference field = requireField(report, given);
        RDReportDocument& document = *report.document();
        dropPages(document);
        require(text.insertFieldElement(&fieldForText(field), &font, 0, std::max(position, 1) - 1),
                E_OUTOFMEMORY);
        markChanged(document);
    }

    static void Delete(RDTextObject& text, LONG index) {
        constexpr Outcome invalidFieldNumber = Outcome::message(30410);
        RDReportDocument& document = *changeableReportOf(text).document();
        RDFieldElement& element = elementAt(text, index, invalidFieldNumber);
        dropPages(document);
        text.removeElement(element);
        markChanged(document);
    }

private:
    static RDFieldElement& elementAt(RDTextObject& text, LONG index, Outcome failure) {
        return *text.getEmbeddedFieldElement(
            static_cast<WORD>(placeOf(index, text.countEmbeddedFieldElements(), failure)));
    }
};
using CMFieldElements = Collection<OfModel<RDTextObject>, IFieldElementsFace, FieldElementsMembers>;

}  // namespace

CountedPtr<CZCollection> createFieldElements(RDTextObject& text) {
    return makeObject<CMFieldElements>(text);
}

}  // namespace varnock
