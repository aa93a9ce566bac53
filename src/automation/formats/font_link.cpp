#include "automation/formats/font_link.h"

#include "automation/frame/member_frame.h"
#include "model/areas/section.h"
#include "model/report/report_definition.h"
#include "platform/com/interface_object.h"

namespace varnock {

namespace {

// Hosts measure font sizes in ten-thousandths of a point.
constexpr std::int64_t sizeUnitsPerTwip = 10000 / FontStyle::twipsPerPoint;

HRESULT findPropertyNotifyPoint(IUnknown& source, CountedPtr<IConnectionPoint>& point) {
    const auto container = queryInterface<IConnectionPointContainer>(&source);
    return container ? container->FindConnectionPoint(IPropertyNotifySink::iid, point.out()) : E_NOINTERFACE;
}

// Returns null if the font can't be read or has an impossible size, or if the printer has no such font.
LogicalFont* findFont(FontManager& fonts, IFontDisp& font) {
    Bstr name;
    CY size{};
    std::int16_t weight = 0;
    VARIANT_BOOL italic = 0, underline = 0, strikeout = 0;
    for (const HRESULT result :
         {font.get_Name(name.out()), font.get_Size(&size), font.get_Weight(&weight), font.get_Italic(&italic),
          font.get_Underline(&underline), font.get_Strikethrough(&strikeout)}) {
        if (failed(result)) return nullptr;
    }
    if (size.int64 <= 0 || size.int64 > INT16_MAX * sizeUnitsPerTwip) return nullptr;
    const auto twips = static_cast<LONG>((size.int64 + sizeUnitsPerTwip / 2) / sizeUnitsPerTwip);
    return fonts.getFont(name.view(), 0, 0,
                         {twips, italic != 0, underline != 0, strikeout != 0, static_cast<WORD>(weight)});
}

// Uses the font name from the report, not that of this machine's substitute, which the next change would
// save.
FontValues valuesOf(const LogicalFont& font) {
    return {.name = font.getFaceName(),
            .size = {font.size() * sizeUnitsPerTwip},
            .weight = static_cast<std::int16_t>(font.weight()),
            .italic = font.italic(),
            .underline = font.underline(),
            .strikethrough = font.strikeout()};
}

HRESULT advise(IFontDisp& font, IPropertyNotifySink& sink, DWORD& cookie) {
    CountedPtr<IConnectionPoint> point;
    const HRESULT result = findPropertyNotifyPoint(font, point);
    return failed(result) ? result : point->Advise(&sink, &cookie);
}

void unadvise(IFontDisp& font, DWORD cookie) {
    CountedPtr<IConnectionPoint> point;
    if (!failed(findPropertyNotifyPoint(font, point))) point->Unadvise(cookie);
}

}  // namespace

class FontLink::Sink final : public InterfaceObject<IPropertyNotifySink> {
public:
    explicit Sink(FontLink& watching) noexcept : link(&watching) {}

    HRESULT OnChanged(DISPID) override {
        if (!link) return E_POINTER;
        const frame::Call call(link->owner_, IFontDisp::iid);
        try {
            link->change(link->reportsFontFor(*link->font_));
            return S_OK;
        } catch (...) {
            return call.failure();
        }
    }
    HRESULT OnRequestEdit(DISPID) override { return S_OK; }

    // Null once the link has disconnected from the font object, which may still call this sink.
    FontLink* link;
};

FontLink::FontLink(CZCOMObject& owner) noexcept : owner_(owner) {}

FontLink::~FontLink() {
    disconnectFont();
}

IFontDisp& FontLink::fontObject() {
    if (!font_) {
        CountedPtr<IFontDisp> made;
        check(varnockCreateFont(existing(shownFont(), E_FAIL).getFaceName().c_str(), made.out()));
        connect(*made);
        // Makes the font object read its values now, because it may outlive the report.
        std::int16_t weight = 0;
        check(made->get_Weight(&weight));
    }
    followFontSource(*font_, *this);
    return *font_;
}

void FontLink::setFontObject(IFontDisp* font) {
    const LogicalFontPtr wanted(&reportsFontFor(existing(font, E_INVALIDARG)));
    if (font_ != font) connect(*font);
    change(*wanted);
}

void FontLink::change(LogicalFont& font) {
    // Clears `told_`, so that the font object gets the report's font again if the report refuses the change.
    told_.reset();
    showFont(font);
    told_ = fontNow();
}

LogicalFont* FontLink::fontNow() noexcept {
    try {
        return shownFont();
    } catch (...) {
        return nullptr;
    }
}

bool FontLink::takesChanges() noexcept {
    try {
        return owningSection().state() != RDSection::State::formatted;
    } catch (...) {
        return false;
    }
}

std::optional<FontValues> FontLink::takeNewValues(bool wasOthers) noexcept {
    const frame::Call call(owner_, IFontDisp::iid);
    LogicalFont* const font = fontNow();
    if (!font || (font == told_ && !wasOthers)) return {};
    told_ = font;
    return valuesOf(*font);
}

void FontLink::connect(IFontDisp& font) {
    CountedPtr<Sink> sink(new Sink(*this));
    DWORD cookie = 0;
    check(advise(font, *sink, cookie));
    disconnectFont();
    font_ = &font;
    sink_ = std::move(sink);
    cookie_ = cookie;
    followFontSource(font, *this);
}

void FontLink::disconnectFont() noexcept {
    if (!font_) return;
    sink_->link = nullptr;
    leaveFontSource(*font_, *this);
    unadvise(*font_, cookie_);
    sink_.reset();
    font_.reset();
}

LogicalFont& FontLink::reportsFontFor(IFontDisp& font) const {
    const auto& document = static_cast<RDReportDocument&>(existing(owner_.getOwnerDocument()));
    FontManager& fonts = existing(existing(document.reportDefinition()).getFontCache());
    return existing(findFont(fonts, font), E_INVALIDARG);
}

}  // namespace varnock
