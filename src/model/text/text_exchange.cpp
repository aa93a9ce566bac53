// Copies text objects to and from an outside component (object_exchange.cpp). Copies only runs of text:
// fields stay in the report's text.
#include <algorithm>
#include <cmath>

#include "fields/formats/component_properties.h"
#include "fields/formats/format_component_interfaces.h"
#include "model/report/report_definition.h"
#include "model/text/text_component_interfaces.h"
#include "model/text/text_object.h"
#include "platform/com/class_registry.h"

namespace varnock {

namespace {

// Converts an alignment to one that the component knows: 1 to 4, or 0 for its default.
LONG outsideAlignment(LONG alignment) {
    constexpr LONG centredVertically = 7;
    // Without this case, 7 would become 0 and lose the centring. The way back isn't exact:
    // insideAlignment() has no result above 4, so the 7 doesn't return.
    if (alignment == centredVertically) return static_cast<LONG>(QVAlignment::centred);
    return alignment >= 1 && alignment <= 4 ? alignment : 0;
}
LONG insideAlignment(LONG alignment) {
    // Values such as -1 or 9 become 0, so that the component can't bring in an alignment outside 0
    // to 4.
    return alignment >= 0 && alignment <= 4 ? alignment : 0;
}

// Creates a collection with the objects that `make` creates for the elements.
template <class Collection, class Element, class Make>
HRESULT makeCollection(const CLSID& classId, const std::vector<Element>& elements, Make&& make,
                       CountedPtr<Collection>& collection) {
    HRESULT result = createInstance(classId, collection);
    for (const Element& element : elements) {
        CountedPtr<IUnknown> made;
        // After a failure the remaining rounds do nothing, and the first error is returned. `make`
        // may also succeed without creating an object, as exportElement() does for fields; such an
        // element is left out of the collection.
        if (succeeded(result)) result = make(element, made);
        if (succeeded(result) && made) result = collection->Add(made.get());
    }
    return result;
}

// Reads the members of a collection that have the interface `Item`.
template <class Item, class Collection>
HRESULT readCollection(Collection& collection, std::vector<CountedPtr<Item>>& items) {
    LONG count = 0;
    HRESULT result = collection.get_Count(&count);
    for (LONG i = 0; i < count && succeeded(result); ++i) {
        CountedPtr<IUnknown> member;
        result = collection.Item(i, member.out());
        // Members without the interface are skipped, so there may be fewer items than `count`.
        // Callers must go by the size of `items`.
        if (auto item = queryInterface<Item>(member.get())) items.push_back(std::move(item));
    }
    return result;
}

// --- Elements

HRESULT exportElement(const RDParagraphElement& element, CountedPtr<IUnknown>& out) {
    // Success with an empty `out` tells makeCollection() to go on without this element.
    if (!element.isText()) return S_OK;
    CountedPtr<IOutsideTextPart> part;
    CountedPtr<IOutsideFontColour> font;
    // The font is set through the general interface of a part, text and character spacing through
    // that of a text element. Both belong to the same object.
    HRESULT result = createInstance(describeOutsideTextElement.id, part);
    if (succeeded(result)) result = createInstance(describeOutsideFontColour.id, font);
    if (succeeded(result)) result = element.fontColour().exportToObject(font.get());
    if (succeeded(result)) result = part->put_Font(font.get());
    if (failed(result)) return result;
    const auto text = queryInterface<IOutsideTextElement>(part.get());
    if (!text) return E_NOINTERFACE;
    result = text->put_Text(Bstr(element.getText()).get());
    if (succeeded(result)) result = text->put_CharacterSpacing(element.characterSpacing);
    // Set even if the last calls failed. makeCollection() checks the result before it uses the
    // object.
    out = CountedPtr<IUnknown>(part.get());
    return result;
}

HRESULT importElement(RDTextElement& element, IOutsideTextElement& source, FontManager& fonts) {
    CountedPtr<IUnknown> font;
    HRESULT result = source.get_Font(font.out());
    if (failed(result)) return result;
    const auto fontColour = queryInterface<IOutsideFontColour>(font.get());
    // A font object without this interface leaves the font and colour of the element as they are.
    if (fontColour) result = element.fontColour().importFromObject(fontColour.get(), fonts, 0, false);
    Bstr text;
    if (succeeded(result)) result = source.get_Text(text.out());
    if (succeeded(result)) result = source.get_CharacterSpacing(&element.characterSpacing);
    // Sets the text last, when everything has been read. Font and character spacing may already
    // have changed if a later call fails, so callers must drop the element's paragraph on an
    // error.
    if (succeeded(result)) element.setText(text.string());
    return result;
}

HRESULT importElements(RDParagraph& paragraph, IOutsideTextElements& collection) {
    std::vector<CountedPtr<IOutsideTextElement>> sources;
    if (const HRESULT result = readCollection(collection, sources); failed(result)) return result;
    // The paragraph must belong to a report, whose font cache supplies the fonts for the imported
    // runs.
    FontManager& fonts = *paragraph.getReportDefinition()->getFontCache();
    // Advances once for each run that is updated, and stands still at fields. With run, field, run
    // in the paragraph and two sources, the sources go to the first and third elements. A third
    // source is appended behind them; with a single source, the third element is removed.
    auto source = sources.begin();
    // Updates the runs of text one after the other, deletes surplus ones, and keeps fields in their places.
    for (std::size_t i = 0; i < paragraph.elements().size();) {
        RDParagraphElement& element = *paragraph.elements()[i];
        if (element.isText() && source == sources.end()) {
            // Determined before the removal, which changes the list. Once the sole element has
            // been removed, the loop ends without looking at the list again.
            const bool isLast = paragraph.elements().size() == 1;
            paragraph.removeElementAt(i);
            if (isLast) break;
            // Doesn't advance `i`, because the next element has moved up to this index.
            continue;
        }
        if (element.isText()) {
            const HRESULT result = importElement(static_cast<RDTextElement&>(element), **source++, fonts);
            if (failed(result)) return result;
        }
        ++i;
    }
    // The remaining sources go to the end, behind fields too. Each is read completely before it is
    // added, so a failure adds no half-filled run.
    for (; source != sources.end(); ++source) {
        auto element = std::make_unique<RDTextElement>();
        if (const HRESULT result = importElement(*element, **source, fonts); failed(result)) return result;
        paragraph.addElement(std::move(element));
    }
    return S_OK;
}

// --- Paragraphs

HRESULT moveFormat(ParagraphFormat& format, IOutsideTextParagraphFormat& component,
                   ExchangeDirection direction) {
    using Format = IOutsideTextParagraphFormat;
    // Serves export and import with one list of properties: `direction` decides whether the values
    // go to the component or come from it. A new property needs one more line here for both ways.
    ComponentProperties<Format> properties(component, direction, ExchangeFailure::endsExchange);
    // The component has the line spacing as a floating-point number, the format as an integer, so
    // it travels in a local variable.
    double spacing = format.lineSpacing;
    properties.move(&Format::get_LineSpacing, &Format::put_LineSpacing, spacing);
    properties.move(&Format::get_LineSpacingType, &Format::put_LineSpacingType, format.lineSpacingType);
    properties.move(&Format::get_FirstLineIndent, &Format::put_FirstLineIndent, format.firstLineIndent);
    properties.move(&Format::get_LeftIndent, &Format::put_LeftIndent, format.leftIndent);
    properties.move(&Format::get_RightIndent, &Format::put_RightIndent, format.rightIndent);
    constexpr double largest = 0x7FFFFFFF;
    // Drops the fraction, so 1.9 becomes 1. A value beyond the range of LONG, such as 3000000000,
    // or one that is not a number keeps the old spacing, because the conversion would be
    // undefined. On export this writes the same number back.
    if (std::abs(spacing) <= largest) format.lineSpacing = static_cast<LONG>(spacing);
    return properties.result();
}

HRESULT exportTabStop(const RDTabStop& stop, CountedPtr<IUnknown>& out) {
    CountedPtr<IOutsideTabStop> made;
    HRESULT result = createInstance(describeOutsideTabStop.id, made);
    if (succeeded(result)) result = made->put_Position(stop.position);
    // Uses the same mapping as for paragraphs; importTabStops() applies the opposite one.
    if (succeeded(result)) result = made->put_Alignment(outsideAlignment(stop.alignment));
    out = CountedPtr<IUnknown>(made.get());
    return result;
}

HRESULT exportParagraph(const RDParagraph& paragraph, CountedPtr<IUnknown>& out) {
    CountedPtr<IOutsideParagraph> made;
    HRESULT result = createInstance(describeOutsideParagraph.id, made);
    // Runs a step only while all earlier ones have succeeded. Later steps can therefore use the
    // objects that earlier ones created, and the first error is the one returned.
    const auto then = [&](auto&& step) {
        if (succeeded(result)) result = step();
    };
    CountedPtr<IOutsideTextElements> elements;
    then([&] {
        return makeCollection(
            describeOutsideTextElements.id, paragraph.elements(),
            [](const auto& element, CountedPtr<IUnknown>& item) { return exportElement(*element, item); },
            elements);
    });
    // Hands the collection over when it is filled. If an element failed, the paragraph doesn't get
    // it.
    then([&] { return made->put_Elements(elements.get()); });
    // Without tab stops, no collection is set. importParagraph() takes a missing collection as no
    // tab stops, so both sides must keep to this.
    if (!paragraph.format.tabStops().empty()) {
        CountedPtr<IOutsideTabStops> tabStops;
        then([&] {
            return makeCollection(describeOutsideTabStops.id, paragraph.format.tabStops(), exportTabStop,
                                  tabStops);
        });
        then([&] { return made->put_TabStops(tabStops.get()); });
    }
    then([&] {
        return made->put_Alignment(outsideAlignment(static_cast<LONG>(paragraph.format.alignment())));
    });
    then([&] { return made->put_RightToLeft(paragraph.format.rightToLeft); });
    CountedPtr<IOutsideTextParagraphFormat> format;
    then([&] { return createInstance(describeOutsideTextParagraphFormat.id, format); });
    then([&] {
        // moveFormat() needs a format it can change, because it also reads. The copy keeps the
        // paragraph constant.
        ParagraphFormat values = paragraph.format;
        return moveFormat(values, *format, ExchangeDirection::write);
    });
    then([&] { return made->put_Format(format.get()); });
    out = CountedPtr<IUnknown>(made.get());
    return result;
}

HRESULT importTabStops(ParagraphFormat& format, IOutsideTabStops& collection) {
    std::vector<CountedPtr<IOutsideTabStop>> sources;
    if (const HRESULT result = readCollection(collection, sources); failed(result)) return result;
    // Collects the tab stops separately, so that the format keeps its old ones if reading fails
    // halfway.
    std::vector<RDTabStop> tabStops;
    for (const auto& source : sources) {
        RDTabStop& stop = tabStops.emplace_back();
        HRESULT result = source->get_Position(&stop.position);
        if (succeeded(result)) result = source->get_Alignment(&stop.alignment);
        if (failed(result)) return result;
        // Corrected after reading, since the component writes its raw value straight into the tab
        // stop.
        stop.alignment = insideAlignment(stop.alignment);
    }
    format.setTabStops(std::move(tabStops));
    return S_OK;
}

HRESULT importParagraph(RDParagraph& paragraph, IOutsideParagraph& source) {
    HRESULT result = S_OK;
    const auto then = [&](auto&& step) {
        if (succeeded(result)) result = step();
    };
    CountedPtr<IOutsideTextElements> elements;
    then([&] { return source.get_Elements(elements.out()); });
    // A missing collection leaves the runs as they are, whereas an empty one removes them. Fields
    // stay in both cases.
    then([&] { return elements ? importElements(paragraph, *elements) : S_OK; });
    CountedPtr<IOutsideTabStops> tabStops;
    then([&] { return source.get_TabStops(tabStops.out()); });
    then([&] {
        if (tabStops) return importTabStops(paragraph.format, *tabStops);
        // Clears the tab stops that a copied paragraph brought along, because a missing collection
        // means that there are none.
        paragraph.format.setTabStops({});
        return S_OK;
    });
    LONG alignment = 0;
    LONG rightToLeft = 0;
    then([&] { return source.get_Alignment(&alignment); });
    then([&] { return source.get_RightToLeft(&rightToLeft); });
    CountedPtr<IOutsideTextParagraphFormat> format;
    then([&] { return source.get_Format(format.out()); });
    then([&] { return format ? moveFormat(paragraph.format, *format, ExchangeDirection::read) : S_OK; });
    if (failed(result)) return result;
    // Alignment and direction are set when all calls have succeeded, but runs, tab stops and
    // format may have changed before a failure. The paragraph must therefore be a copy that can be
    // thrown away.
    paragraph.format.setAlignment(static_cast<QVAlignment>(insideAlignment(alignment)));
    // Takes any value but 0 as true, so both 1 and -1 mean right to left.
    paragraph.format.rightToLeft = rightToLeft != 0;
    return S_OK;
}

// Fills `content` with copies of the old paragraphs, updated with the component's texts and formats.
HRESULT importParagraphs(const RDTextContent& old, IOutsideParagraphs& collection, RDReportDefinition& report,
                         RDTextContent& content) {
    std::vector<CountedPtr<IOutsideParagraph>> sources;
    if (const HRESULT result = readCollection(collection, sources); failed(result)) return result;
    for (std::size_t i = 0; i < sources.size(); ++i) {
        // Matches paragraphs by index and clones them, which keeps their fields and leaves the old
        // text untouched. With three old paragraphs and two sources, the third is dropped; with
        // four sources, the fourth starts as a new paragraph.
        auto paragraph = i < old.paragraphs().size() ? old.paragraphs()[i]->clone()
                                                     : std::make_unique<RDParagraph>(&report);
        if (const HRESULT result = importParagraph(*paragraph, *sources[i]); failed(result)) return result;
        content.appendParagraph(std::move(paragraph));
    }
    return S_OK;
}

}  // namespace

HRESULT RDTextObject::getExchangeClassId(CLSID& out) const {
    out = describeOutsideTextObject.id;
    return S_OK;
}

HRESULT RDTextObject::exportToExchange(IOutsideReportObject* target) {
    if (!target) return E_INVALIDARG;
    const auto object = queryInterface<IOutsideTextObject>(target);
    // A target that isn't a text object is no error here, but it gets nothing, not even the
    // general properties. The import refuses such a source with E_NOINTERFACE.
    if (!object) return S_OK;
    HRESULT result = object->put_MaximumLines(getMaxNumberOfLines());
    const auto then = [&](auto&& step) {
        if (succeeded(result)) result = step();
    };
    then([&] { return RDReportObject::exportToExchange(target); });
    // For a text without paragraphs, the target's paragraphs are not set.
    if (!content_->paragraphs().empty()) {
        CountedPtr<IOutsideParagraphs> paragraphs;
        then([&] {
            return makeCollection(
                describeOutsideParagraphs.id, content_->paragraphs(),
                [](const auto& paragraph, CountedPtr<IUnknown>& item) {
                    return exportParagraph(*paragraph, item);
                },
                paragraphs);
        });
        then([&] { return object->put_Paragraphs(paragraphs.get()); });
    }
    CountedPtr<IOutsideTextOptions> options;
    then([&] { return object->get_Options(options.out()); });
    // Uses the options that the target already has, and creates and attaches new ones if it has
    // none. After this, `options` is set whenever `result` is a success, which the steps below
    // need.
    if (succeeded(result) && !options) {
        result = createInstance(describeOutsideTextOptions.id, options);
        then([&] { return object->put_Options(options.get()); });
    }
    then([&] { return options->put_SuppressIfDuplicated(variantBool(getSuppressIfDuplicated())); });
    then([&] { return options->put_SuppressBlankFieldLines(variantBool(suppressBlankFieldLines_)); });
    return result;
}

HRESULT RDTextObject::importFromExchange(IOutsideReportObject* source, bool direct) {
    if (!source) return E_INVALIDARG;
    const auto object = queryInterface<IOutsideTextObject>(source);
    if (!object) return E_NOINTERFACE;
    RDReportDefinition* report = getReportDefinition();
    // New paragraphs are created for this report, so a text object without one can't import.
    if (!report) return E_FAIL;
    // Imports the general properties first. They stay changed if one of the later steps fails.
    if (const HRESULT result = RDReportObject::importFromExchange(source, direct); failed(result))
        return result;
    LONG lines = 0;
    // A failure here isn't passed on: the current number of lines stays and the import continues.
    if (succeeded(object->get_MaximumLines(&lines))) {
        // Limits the value before narrowing it: 70000 becomes 65535, whereas a plain cast to WORD
        // would give 4464. Negative values become 0.
        setMaxNumberOfLines(static_cast<WORD>(std::clamp<LONG>(lines, 0, 0xFFFF)));
    }
    CountedPtr<IOutsideParagraphs> paragraphs;
    if (const HRESULT result = object->get_Paragraphs(paragraphs.out()); failed(result)) return result;
    if (paragraphs) {
        // Builds the new text beside the old one. On an error the counted pointer deletes it, and
        // the object keeps its old text. If the source has no paragraph collection, the old text
        // stays as well.
        CountedPtr<RDTextContent> content(new RDTextContent);
        const HRESULT result = importParagraphs(*content_, *paragraphs, *report, *content);
        if (failed(result)) return result;
        setContent(std::move(content));
    }
    CountedPtr<IOutsideTextOptions> options;
    // The options aren't required. Without them the import ends successfully, and both settings
    // keep their values.
    if (failed(object->get_Options(options.out())) || !options) return S_OK;
    VARIANT_BOOL suppressDuplicates = VARIANT_FALSE;
    VARIANT_BOOL suppressBlankLines = VARIANT_FALSE;
    HRESULT result = options->get_SuppressIfDuplicated(&suppressDuplicates);
    if (succeeded(result)) result = options->get_SuppressBlankFieldLines(&suppressBlankLines);
    // Both options are read before either is set, so a failure changes neither.
    if (failed(result)) return result;
    // VARIANT_TRUE is -1, and other values, even 1, count as false here.
    setSuppressIfDuplicated(suppressDuplicates == VARIANT_TRUE);
    setSuppressBlankFieldLines(suppressBlankLines == VARIANT_TRUE);
    return S_OK;
}

}  // namespace varnock
