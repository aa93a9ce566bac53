// Texts that are given to an outside component and read back.
#include "fields/format_component.h"
#include "model/text/text_component_interfaces.h"
#include "support/placed_objects.h"

namespace varnock {
namespace {

// The base class of the text component's objects. Implements the members that the exchange never calls.
template <class... Interfaces>
class TextThing : public Implements<CCmdTarget, Interfaces...> {
public:
    HRESULT GetTypeInfoCount(ULONG*) override { return E_NOTIMPL; }
    HRESULT GetTypeInfo(ULONG, LCID, ITypeInfo**) override { return E_NOTIMPL; }
    HRESULT GetIDsOfNames(const IID&, const char16_t* const*, ULONG, LCID, DISPID*) override {
        return E_NOTIMPL;
    }
    HRESULT Invoke(DISPID, const IID&, LCID, WORD, DISPPARAMS*, VARIANT*, EXCEPINFO*, ULONG*) override {
        return E_NOTIMPL;
    }
    HRESULT Reserved1() override { return E_NOTIMPL; }
    HRESULT Reserved2() override { return E_NOTIMPL; }
    HRESULT Reserved3() override { return E_NOTIMPL; }
    HRESULT Reserved4() override { return E_NOTIMPL; }
};

#define RESERVED(Number)                  \
    HRESULT Reserved##Number() override { \
        return E_NOTIMPL;                 \
    }
#define VALUE(Type, Name)                     \
    Type Name{};                              \
    HRESULT get_##Name(Type* out) override {  \
        *out = Name;                          \
        return S_OK;                          \
    }                                         \
    HRESULT put_##Name(Type value) override { \
        Name = value;                         \
        return S_OK;                          \
    }
#define OBJECT(Type, Name)                      \
    CountedPtr<Type> Name;                      \
    HRESULT get_##Name(Type** out) override {   \
        *out = CountedPtr<Type>(Name).detach(); \
        return S_OK;                            \
    }                                           \
    HRESULT put_##Name(Type* value) override {  \
        Name = value;                           \
        return S_OK;                            \
    }

template <class Interface>
class Collection : public TextThing<Interface> {
public:
    RESERVED(5)
    RESERVED(7)
    HRESULT Item(LONG index, IUnknown** item) override {
        *item = CountedPtr<IUnknown>(items.at(static_cast<std::size_t>(index))).detach();
        return S_OK;
    }
    HRESULT get_Count(LONG* out) override {
        *out = static_cast<LONG>(items.size());
        return S_OK;
    }
    HRESULT Add(IUnknown* item) override {
        items.push_back(item);
        return S_OK;
    }
    std::vector<CountedPtr<IUnknown>> items;
};

class ParagraphFormatThing : public TextThing<IOutsideTextParagraphFormat> {
public:
    VALUE(LONG, FirstLineIndent)
    VALUE(LONG, LeftIndent)
    VALUE(LONG, RightIndent)
    VALUE(LONG, LineSpacingType)
    VALUE(double, LineSpacing)
};

class ElementThing : public TextThing<IOutsideTextPart, IOutsideTextElement> {
public:
    OBJECT(IUnknown, Font)
    // clang-format off
    RESERVED(6) RESERVED(7) RESERVED(8) RESERVED(9) RESERVED(10) RESERVED(11) RESERVED(12) RESERVED(13)
    RESERVED(14) RESERVED(15) RESERVED(16) RESERVED(17)
    CString text;
    // clang-format on
    HRESULT get_Text(BSTR* out) override {
        *out = Bstr(text).detach();
        return S_OK;
    }
    HRESULT put_Text(BSTR value) override {
        text = bstrView(value);
        return S_OK;
    }
    VALUE(LONG, CharacterSpacing)
};

class TabStopThing : public TextThing<IOutsideTabStop> {
public:
    VALUE(LONG, Position)
    VALUE(LONG, Alignment)
};

class ParagraphThing : public TextThing<IOutsideParagraph> {
public:
    OBJECT(IOutsideTextParagraphFormat, Format)
    OBJECT(IOutsideTextElements, Elements)
    OBJECT(IOutsideTabStops, TabStops)
    VALUE(LONG, Alignment)
    VALUE(LONG, RightToLeft)
};

class OptionsThing : public TextThing<IOutsideTextOptions> {
public:
    VALUE(VARIANT_BOOL, SuppressIfDuplicated)
    VALUE(VARIANT_BOOL, SuppressBlankFieldLines)
};

class TextObjectThing : public TextThing<IOutsideReportObject, IOutsideTextObject, IOutsideTextForm> {
public:
    VALUE(LONG, Left)
    VALUE(LONG, Top)
    VALUE(LONG, Width)
    VALUE(LONG, Height)
    OBJECT(IOutsideBorder, Border)
    OBJECT(IOutsideObjectFormat, Format)
    // clang-format off
    RESERVED(5) RESERVED(6) RESERVED(7) RESERVED(8) RESERVED(9) RESERVED(10) RESERVED(11) RESERVED(12)
    RESERVED(13) RESERVED(14) RESERVED(15) RESERVED(16) RESERVED(17) RESERVED(18) RESERVED(19) RESERVED(20)
    RESERVED(21) RESERVED(22) RESERVED(23) RESERVED(24) RESERVED(25) RESERVED(26) RESERVED(27) RESERVED(28)
    RESERVED(29) RESERVED(30) RESERVED(31) RESERVED(32) RESERVED(33) RESERVED(34) RESERVED(35) RESERVED(36)
    RESERVED(37) RESERVED(38) RESERVED(39) RESERVED(40) RESERVED(43) RESERVED(44) RESERVED(45)
    OBJECT(IOutsideParagraphs, Paragraphs)
    VALUE(LONG, MaximumLines)
    OBJECT(IOutsideTextOptions, Options)
    // clang-format on
};

// A serializer that describes an object only by its number.
class SerializerThing : public TextThing<IOutsideSerializer> {
public:
    HRESULT ObjectFromText(BSTR text, IUnknown** object) override {
        const TextView described = bstrView(text);
        const auto number = static_cast<std::size_t>(described[described.find(u'"') + 1] - u'0');
        if (number >= objects.size()) return E_UNEXPECTED;
        *object = CountedPtr<IUnknown>(objects[number]).detach();
        return S_OK;
    }
    HRESULT TextFromObject(IOutsideTextForm* object, BSTR* text) override {
        *text = Bstr(CString(u"<object number=\"") + static_cast<char16_t>(u'0' + objects.size()) + u"\"/>")
                    .detach();
        objects.push_back(object);
        return S_OK;
    }
    inline static std::vector<CountedPtr<IUnknown>> objects;
};

#undef RESERVED
#undef VALUE
#undef OBJECT

class TextExchange : public PlacedObjects {
protected:
    TextExchange() {
        add<ParagraphFormatThing>(describeOutsideTextParagraphFormat);
        add<ElementThing>(describeOutsideTextElement);
        add<Collection<IOutsideTextElements>>(describeOutsideTextElements);
        add<TabStopThing>(describeOutsideTabStop);
        add<Collection<IOutsideTabStops>>(describeOutsideTabStops);
        add<ParagraphThing>(describeOutsideParagraph);
        add<Collection<IOutsideParagraphs>>(describeOutsideParagraphs);
        add<OptionsThing>(describeOutsideTextOptions);
        add<OutsideText>(describeOutsideFontColour);
        add<TextObjectThing>(describeOutsideTextObject);
        add<SerializerThing>(describeOutsideSerializer);
    }
    template <class Object>
    void add(const CoclassDescription& description) {
        registrations_.push_back(registerClass(description.id, {}, [](const IID& id, void** out) {
            return CountedPtr<CCmdTarget>(new Object)->externalQueryInterface(id, out);
        }));
    }
    static ElementThing& elementOf(TextObjectThing& object, std::size_t index) {
        auto& paragraphs = static_cast<Collection<IOutsideParagraphs>&>(*object.Paragraphs);
        auto& paragraph =
            static_cast<ParagraphThing&>(*queryInterface<IOutsideParagraph>(paragraphs.items[0].get()));
        auto& elements = static_cast<Collection<IOutsideTextElements>&>(*paragraph.Elements);
        return static_cast<ElementThing&>(
            *queryInterface<IOutsideTextElement>(elements.items.at(index).get()));
    }

    const FormatComponent formats_;
    std::vector<ClassRegistration> registrations_;
    CountedPtr<TextObjectThing> outside_{new TextObjectThing};
};

TEST_F(TextExchange, ReplacesTextsAndKeepsFields) {
    RDTextObject& text = placeText(u"from to");
    ASSERT_TRUE(text.insertFieldElement(&document_->field(u"Orders.City"), font(), 0, 5));
    ParagraphFormat& format = text.content().paragraphs().front()->format;
    format.setAlignment(QVAlignment::right);
    format.leftIndent = 70;
    format.insertTabStop(RDTabStop(900, RDTabStop::decimal));
    format.insertTabStop(RDTabStop(300, RDTabStop::right));
    text.setMaxNumberOfLines(4);
    text.setSuppressIfDuplicated(true);
    CLSID id;
    EXPECT_EQ(text.getExchangeClassId(id), S_OK);
    EXPECT_EQ(text.exportToExchange(nullptr), E_INVALIDARG);
    ASSERT_EQ(text.exportToExchange(outside_.get()), S_OK);
    EXPECT_EQ(outside_->MaximumLines, 4);
    EXPECT_EQ(elementOf(*outside_, 0).text, u"from ");
    EXPECT_EQ(elementOf(*outside_, 1).text, u"to");

    elementOf(*outside_, 1).text = u"until";
    outside_->MaximumLines = 2;
    format = ParagraphFormat();
    text.setSuppressIfDuplicated(false);
    // Reading the object back replaces the text. It isn't added a second time.
    for (int i = 0; i < 2; ++i) {
        ASSERT_EQ(text.importFromExchange(outside_.get(), true), S_OK);
        EXPECT_EQ(text.getText(), u"from []until");
        const ParagraphFormat& read = text.content().paragraphs().front()->format;
        EXPECT_EQ(read.alignment(), QVAlignment::right);
        EXPECT_EQ(read.leftIndent, 70);
        ASSERT_EQ(read.tabStops().size(), 2u);
        EXPECT_EQ(read.tabStops()[0].position, 300);
        EXPECT_EQ(text.getMaxNumberOfLines(), 2);
        EXPECT_TRUE(text.getSuppressIfDuplicated());
        EXPECT_EQ(text.getFont(), font());
    }
}

TEST_F(TextExchange, ObjectsTakeTheDescriptionUnderTheirKey) {
    RDTextObject& text = placeText(u"from");
    text.setMaxNumberOfLines(4);
    CString description;
    ASSERT_EQ(text.writeExchangeDescription(description), errors::none);

    RDTextObject& other = placeText(u"to");
    other.exchangeKey = u"heading";
    EXPECT_EQ(other.applyExchangeDescription(true), errors::none);
    EXPECT_EQ(other.getText(), u"to");
    const struct {
        CString description;
        const char16_t* text;
        bool fails;
    } cases[] = {
        {u"no markup", u"to", true}, {u"<object number=\"9\"/>", u"to", true}, {description, u"from", false}};
    for (const auto& one : cases) {
        report().exchange().setText(u"heading", one.description);
        EXPECT_EQ(static_cast<bool>(other.applyExchangeDescription(true)), one.fails);
        EXPECT_EQ(other.getText(), one.text);
    }
    EXPECT_EQ(other.getMaxNumberOfLines(), 4);
    SerializerThing::objects.clear();
}

}  // namespace
}  // namespace varnock
