// A text, as hosts see it. Getters return the format of its beginning, setters change the whole text.
#include "model/text/text_object.h"

#include "automation/formats/condition_types_interfaces.h"
#include "automation/formats/field_elements.h"
#include "automation/formats/field_format_members.h"
#include "automation/formats/font_link.h"
#include "automation/objects/report_object_proxy.h"
#include "automation/objects/text_object_faces.h"
#include "automation/objects/text_size.h"
#include "model/changes/change_records.h"

namespace varnock {

namespace {

void announceTextFormat(RDTextObject& text) {
    // Always passes false, where `announceNewFormat` passes the object's format dependence.
    RDObjectFormatChangeData record(text, false);
    announce(text, ReportChange::objectFormat, &record);
}

// Makes a change that affects how much room the words need.
void changeFormat(RDTextObject& text, const std::function<void()>& change) {
    // `changeWords` runs the change and tells whether it is to be announced.
    if (changeWords(text, change)) announceTextFormat(text);
}

// Joins the proxy of a text with the link to its font object. `FontLink` reads and sets the text's
// font through the overrides below.
class TextObjectState : public RDReportObjectProxy, public FontLink {
public:
    // Bases are constructed in the order of their declaration, so `RDReportObjectProxy` must stay
    // first: `FontLink` gets a reference to it.
    explicit TextObjectState(RDTextObject& text)
        : RDReportObjectProxy(text), FontLink(static_cast<CZProxy&>(*this)) {}

    // Refuses the call if the text has ended while a host still holds the proxy. The cast holds
    // because the constructor takes nothing but a text.
    RDTextObject& text() const { return static_cast<RDTextObject&>(existing(getModelObject())); }

private:
    RDSection& owningSection() override { return sectionOf(text()); }
    LogicalFont* shownFont() override { return text().getFont(); }
    void showFont(LogicalFont& font) override {
        requireEditable(owningSection());
        changeFormat(text(), [&] { text().setFont(&font); });
    }
    // Cuts the link when the text ends, since the proxy can live longer than the text.
    void onModelObjectEnding() noexcept override { disconnectFont(); }
};

struct IndentOfText {
    LONG operator()(RDTextObject& text) const { return text.getIndent(which); }
    void operator()(RDTextObject& text, LONG twips) const {
        requireDesign(sectionOf(text));
        // The lines of a rotated text run along its height, so that is the limit for indents. A
        // text 240 wide and 2000 high allows up to 240 upright, but up to 2000 when turned.
        const bool isTurned = text.getObjectFormat().rotation != 0;
        requireBetween(twips, 0, isTurned ? text.getHeight() : text.getWidth());
        changeFormat(text, [&] { text.setIndent(which, twips); });
    }

    TextIndent which;
};

struct GrowthOfText {
    bool operator()(RDTextObject& text) const { return ReportObjectMembers::CanGrow(text); }
    void operator()(RDTextObject& text, bool grows) const {
        // Whatever the host chooses, even true, replaces the automatic growth that came from the
        // lines.
        text.setGrowsForLines(false);
        ReportObjectMembers::CanGrow(text, grows);
    }
};

struct TextObjectMembers : ReportObjectMembers {
    static constexpr GrowthOfText CanGrow{};
    // Excludes the condition for horizontal alignment, which `isObjectCondition` alone would let
    // through.
    static constexpr ObjectConditions ConditionFormula{[](LONG type) {
        return isObjectCondition(type) && type != host::qvHorizontalAlignmentConditionFormulaType;
    }};

    static CString Text(RDTextObject& text) { return text.getText(true); }
    static void SetText(RDTextObject& text, TextView content) {
        requireEditable(sectionOf(text));
        RDReportDocument& document = documentOf(text);
        const ObservedPtr<RDTextObject> living(&text);
        dropPages(document);
        // Removes the fields one by one, so that hosts are notified of each.
        while (living && !text.isInFormatEvent() && !text.isPlainText())
            text.removeElement(*text.getEmbeddedFieldElement(text.countEmbeddedFieldElements() - 1));
        // Refuses the call if the text ended while its fields were removed, before the lambda uses
        // it.
        changeFormat(existing(living.get()), [&] { text.setText(content); });
    }
    static auto FieldElements(RDTextObject& text) { return createFieldElements(text); }

    static COLORREF TextColor(RDTextObject& text) { return text.getTextColour(); }
    static void TextColor(RDTextObject& text, COLORREF colour) {
        requireEditable(sectionOf(text));
        text.setTextColour(rgbOf(colour));
        // Announced directly, without `changeFormat`, because a colour doesn't alter the room that
        // the words need.
        announceTextFormat(text);
    }

    // Takes the proxy, not the text, because the font object belongs to the proxy's `FontLink`.
    static IFontDisp& Font(TextObjectState& proxy) { return proxy.fontObject(); }
    static void Font(TextObjectState& proxy, IFontDisp* font) {
        requireEditable(sectionOf(proxy.text()));
        proxy.setFontObject(font);
    }

    static QVAlignment HorAlignment(RDTextObject& text) { return text.getHorAlignment(); }
    static void HorAlignment(RDTextObject& text, host::QVAlignment alignment) {
        requireEditable(sectionOf(text));
        requireMember(alignment, invalidAlignment);
        // The default is stored as left, so hosts read back left. The cast needs equal values in
        // both enums.
        text.setHorAlignment(alignment == host::qvDefaultAlign ? QVAlignment::left
                                                               : static_cast<QVAlignment>(alignment));
        announceTextFormat(text);
    }

    static bool SuppressIfDuplicated(RDTextObject& text) { return text.getSuppressIfDuplicated(); }
    static void SuppressIfDuplicated(RDTextObject& text, bool on) {
        requireEditable(sectionOf(text));
        // Setting the same value is no change and isn't announced.
        if (on == text.getSuppressIfDuplicated()) return;
        text.setSuppressIfDuplicated(on);
        if (!text.isInFormatEvent()) announceTextFormat(text);
    }

    static WORD MaxNumberOfLines(RDTextObject& text) { return text.getMaxNumberOfLines(); }
    static void MaxNumberOfLines(RDTextObject& text, std::int16_t count) {
        requireEditable(sectionOf(text));
        // A plain cast would turn -1 into 65535 lines.
        text.setMaxNumberOfLines(narrowed<WORD>(count));
        if (!text.isInFormatEvent()) announceTextFormat(text);
    }

    // --- The paragraphs, which no format event changes.
    static constexpr IndentOfText FirstLineIndent{TextIndent::firstLine};
    static constexpr IndentOfText LeftIndent{TextIndent::left};
    static constexpr IndentOfText RightIndent{TextIndent::right};

    static LONG CharacterSpacing(RDTextObject& text) { return text.getCharacterSpacing(); }
    static void CharacterSpacing(RDTextObject& text, LONG twips) {
        requireDesign(sectionOf(text));
        // Called for its check alone: the result isn't used, and the spacing is stored as given.
        soundLength(twips);
        changeFormat(text, [&] { text.setCharacterSpacing(twips); });
    }

    static varnock::LineSpacingType LineSpacingType(RDTextObject& text) {
        varnock::LineSpacingType type{};
        text.getLineSpacing(type);
        return type;
    }
    static double LineSpacing(RDTextObject& text) {
        varnock::LineSpacingType type{};
        // The stored number has a meaning only together with its type, so both are read in one
        // call and converted together.
        const LONG stored = text.getLineSpacing(type);
        return shownLineSpacing(stored, type);
    }
    static void SetLineSpacing(RDTextObject& text, double spacing, host::QVLineSpacingType type) {
        requireDesign(sectionOf(text));
        // Converted before the change begins, so a spacing that the conversion refuses leaves the
        // text as it was.
        const LONG stored = storedLineSpacing(spacing, type);
        changeFormat(text, [&] { text.setLineSpacing(stored, static_cast<varnock::LineSpacingType>(type)); });
    }
};

using RDTextObjectProxy = Proxy<RDTextObject, ITextObjectFace, TextObjectMembers, TextObjectState>;
const ProxyRegistration<RDTextObject, RDTextObjectProxy> textObjectRegistration;

}  // namespace

}  // namespace varnock
