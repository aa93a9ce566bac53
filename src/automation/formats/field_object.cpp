// The object that shows a field, as hosts see it.
#include "model/objects/field_object.h"

#include "automation/fields/field_values.h"
#include "automation/formats/field_format_members.h"
#include "automation/formats/field_object_faces.h"
#include "automation/formats/font_link.h"
#include "automation/objects/report_object_proxy.h"
#include "fields/definitions/formula_field.h"
#include "model/changes/change_records.h"

namespace varnock {

namespace {

// Lets `Option` read and change the font and colour of a field object.
struct FieldFontColour {
    using Owner = RDFieldObject;
    void admit(Owner&) const {}
    const RDFontColour& read(Owner& object) const { return *object.getFontColour(); }
    void change(Owner& object, auto&& apply) const {
        requireEditable(sectionOf(object));
        apply(object.fontColourToChange());
        CZTargetChangeData record(object);
        announce(object, ReportChange::objectDetails, &record);
    }
};

class FieldObjectState : public RDReportObjectProxy, public FieldFormatOwner, public FontLink {
public:
    explicit FieldObjectState(RDFieldObject& object)
        : RDReportObjectProxy(object), FontLink(static_cast<CZProxy&>(*this)) {}

    const RDFieldFormat& formatInEffect() override { return *object().getFieldFormat(); }
    ValueType formattedType() override {
        const RDFieldDefinition* const field = object().getFieldDefinition();
        return field ? field->valueType() : ValueType::none;
    }
    RDSection& owningSection() override { return sectionOf(object()); }
    void changeFormat(const std::function<void(RDFieldFormat&)>& apply) override {
        RDFieldObject& changed = object();
        requireEditable(owningSection());
        RDFieldFormatChangeData record(changed);
        apply(changed.fieldFormatToChange());
        announce(changed, ReportChange::fieldFormat, &record);
    }

private:
    RDFieldObject& object() const { return static_cast<RDFieldObject&>(existing(getModelObject())); }

    LogicalFont* shownFont() override { return object().getFontColour()->font.get(); }
    void showFont(LogicalFont& font) override {
        RDFieldObject& changed = object();
        const ObservedPtr<RDFieldObject> living(&changed);
        const LogicalFont* const before = shownFont();
        const LONG lineBefore = before ? before->height() : 0;
        FieldFontColour{}.change(changed, [&](RDFontColour& format) { format.font = &font; });
        if (!living || changed.isInFormatEvent() || changed.isInGrid()) return;
        RECT rect = changed.getRect();
        if (changed.getObjectFormat().rotation != 0) {
            rect.right = rect.left + changed.heightForLine(rect.width(), lineBefore, font.height());
        } else {
            rect.bottom = rect.top + changed.heightForLine(rect.height(), lineBefore, font.height());
        }
        if (rect != changed.getRect()) moveObject(changed, rect);
    }
    void onModelObjectEnding() noexcept override { disconnectFont(); }
};

struct FieldObjectMembers : ReportObjectMembers, FieldFormatMembers {
    static constexpr Option TextColor{FieldFontColour{}, Colour{&RDFontColourInstance::colour},
                                      Id::fontColour};
    static constexpr Option HorAlignment{ObjectFormat{}, Plain{&Format::horAlignment, invalidAlignment},
                                         Id::horAlignment};
    static constexpr ObjectConditions ConditionFormula{[](LONG type) { return type <= 200; }};

    static IFontDisp& Font(FieldObjectState& proxy) { return proxy.fontObject(); }
    static void Font(FieldObjectState& proxy, IFontDisp* font) {
        requireEditable(proxy.owningSection());
        proxy.setFontObject(font);
    }

    static RDFieldDefinition& Field(RDFieldObject& object) { return existing(object.getFieldDefinition()); }
    static Variant Value(RDFieldObject& object) { return valueOfField(Field(object), RecordPlace::current); }
    static Variant PreviousValue(RDFieldObject& object) {
        return valueOfField(Field(object), RecordPlace::previous);
    }
    static Variant NextValue(RDFieldObject& object) { return valueOfField(Field(object), RecordPlace::next); }

    static ErrorNumber SetUnboundFieldSource(RDFieldObject& object, TextView source) {
        constexpr Outcome notUnbound = Outcome::message(31427);
        auto& formula =
            existing(objectCast<RDFormulaFieldDefinition>(object.getFieldDefinition()), notUnbound);
        RDReportDefinition& report = changeableReportOf(object);
        const FieldReference living(&formula, FieldClaim::observe);
        report.setFormulaText(formula, source, report.document()->getFormulaSyntax());
        return living ? formula.compile() : errors::none;
    }
};

using RDFieldObjectProxy = Proxy<RDFieldObject, IFieldObjectFace, FieldObjectMembers, FieldObjectState>;
const ProxyRegistration<RDFieldObject, RDFieldObjectProxy> fieldObjectRegistration;

}  // namespace

}  // namespace varnock
