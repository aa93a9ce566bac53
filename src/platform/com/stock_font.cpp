// The font objects of hosts. Code that shows a font is notified of changes through a property sink.
#include <algorithm>
#include <vector>

#include "platform/com/automates.h"
#include "platform/com/connection_points.h"
#include "platform/com/error_info.h"
#include "platform/com/stock_objects.h"

namespace varnock {

namespace {

// The connection point for property changes. It lives inside its owner and passes AddRef and
// Release on to it, so a host that holds only the connection point keeps the whole font alive.
class PropertySinks final : public IConnectionPoint {
public:
    explicit PropertySinks(CCmdTarget& owner) : owner_(owner) {
        owner_.connectionPoints().add(this, IPropertyNotifySink::iid);
    }

    // Notifies all sinks, which may connect or disconnect meanwhile. Ignores their results, because the
    // property has already changed.
    void notify(DISPID property) {
        DWORD told = 0;
        // The walk goes by cookie, because a sink may change the vector during its call and make
        // iterators invalid. If sink 1 disconnects sink 2, the search above 1 simply finds 3. The
        // limit `last` keeps sinks that connect new ones from extending the walk endlessly.
        const DWORD last = lastCookie_;
        while (told < last) {
            const auto next = std::ranges::upper_bound(sinks_, told, {}, &Sink::cookie);
            if (next == sinks_.end()) return;
            told = next->cookie;
            // The extra reference keeps the sink alive if it disconnects itself during the call.
            // `next` may be invalid afterwards, which is why `told` is set before.
            CountedPtr<IPropertyNotifySink>(next->sink)->OnChanged(property);
        }
    }

    HRESULT QueryInterface(const IID& id, void** out) override {
        if (!out) return E_POINTER;
        *out = id == IUnknown::iid || id == IConnectionPoint::iid ? this : nullptr;
        if (*out) AddRef();
        return *out ? S_OK : E_NOINTERFACE;
    }
    ULONG AddRef() override { return owner_.externalAddRef(); }
    ULONG Release() override { return owner_.externalRelease(); }

    HRESULT GetConnectionInterface(IID* out) override {
        if (!out) return E_POINTER;
        *out = IPropertyNotifySink::iid;
        return S_OK;
    }
    HRESULT GetConnectionPointContainer(IConnectionPointContainer** out) override {
        if (!out) return E_POINTER;
        *out = CountedPtr<IConnectionPointContainer>(&owner_.connectionPoints()).detach();
        return S_OK;
    }
    HRESULT Advise(IUnknown* sink, DWORD* cookie) override {
        if (!sink || !cookie) return E_POINTER;
        *cookie = 0;
        CountedPtr<IPropertyNotifySink> kept = queryInterface<IPropertyNotifySink>(sink);
        if (!kept) return CONNECT_E_CANNOTCONNECT;
        try {
            // Appending rising cookies keeps the vector sorted, as the search in notify needs. The
            // counter moves on only after the sink has been stored, so a failure uses up no
            // cookie.
            sinks_.push_back({lastCookie_ + 1, std::move(kept)});
        } catch (const std::bad_alloc&) {
            return E_OUTOFMEMORY;
        }
        *cookie = ++lastCookie_;
        return S_OK;
    }
    HRESULT Unadvise(DWORD cookie) override {
        const auto found = std::ranges::find(sinks_, cookie, &Sink::cookie);
        if (found == sinks_.end()) return CONNECT_E_NOCONNECTION;
        // Moved out so that the sink is released on return, after the vector is consistent again.
        // The release may run code of the host that calls back into this object.
        const CountedPtr<IPropertyNotifySink> leaving = std::move(found->sink);
        sinks_.erase(found);
        return S_OK;
    }

private:
    struct Sink {
        DWORD cookie;
        CountedPtr<IPropertyNotifySink> sink;
    };
    CCmdTarget& owner_;
    std::vector<Sink> sinks_;  // sorted by their cookies
    DWORD lastCookie_ = 0;
};

// A font whose values may belong to a FontSource, such as a text in a report. Reading a property
// fetches the newest values through current(); setting one changes `values_` and notifies the
// sinks, which can read the new value from here. Without a source, the object just keeps its own
// values.
class StockFont final : public Automates<CCmdTarget, IFontDisp> {
public:
    explicit StockFont(TextView name) { values_.name = name; }

    // Returns the font as a StockFont, or none if it is an object of another class.
    static CountedPtr<StockFont> of(IFontDisp& font) {
        void* found = nullptr;
        if (failed(font.QueryInterface(ownId, &found))) return {};
        // QueryInterface has already added a reference, which the result adopts. The casts go back
        // through IFontDisp, because findInterface returned that base.
        return CountedPtr<StockFont>::adopt(static_cast<StockFont*>(static_cast<IFontDisp*>(found)));
    }
    void follow(FontSource& source) {
        // A source that connects again moves to the front instead of being listed twice. The list
        // doesn't own the sources, so each must leave before it is destroyed.
        std::erase(sources_, &source);
        sources_.insert(sources_.begin(), &source);
    }
    void leave(const FontSource& source) noexcept {
        std::erase(sources_, &source);
        // Forgotten so that a later source at the same address counts as a new one. `values_`
        // stays, and the font keeps its last values.
        if (shown_ == &source) shown_ = nullptr;
    }

    HRESULT get_Name(BSTR* out) override {
        if (!out) return E_POINTER;
        *out = allocateBstr(current().name);
        return *out ? S_OK : E_OUTOFMEMORY;
    }
    HRESULT put_Name(BSTR name) override {
        if (bstrView(name).empty()) return refuse(u"A font needs a name.");
        try {
            return put(&FontValues::name, CString(bstrView(name)), nameId);
        } catch (...) {
            return E_OUTOFMEMORY;
        }
    }
    HRESULT get_Size(CY* out) override { return get(current().size, out); }
    HRESULT put_Size(CY size) override {
        // Sizes count ten-thousandths of a point, so 12 points are 120000 and `largest` is
        // 16383500. Both limits are allowed.
        const bool fits = size.int64 >= smallest.int64 && size.int64 <= largest.int64;
        return fits ? put(&FontValues::size, size, sizeId)
                    : refuse(u"Fonts have sizes from 0.05 to 1638.35 points.");
    }
    HRESULT get_Bold(VARIANT_BOOL* out) override {
        // A weight of 600 reads as bold, 550 doesn't.
        return get(variantBool(current().weight > heaviestRegular), out);
    }
    HRESULT put_Bold(VARIANT_BOOL on) override {
        // Replaces the exact weight: setting bold on a font of weight 900 makes it 700.
        return put(&FontValues::weight, on ? bold : regular, boldId);
    }
    HRESULT get_Italic(VARIANT_BOOL* out) override { return get(variantBool(current().italic), out); }
    HRESULT put_Italic(VARIANT_BOOL on) override { return put(&FontValues::italic, on != 0, italicId); }
    HRESULT get_Underline(VARIANT_BOOL* out) override { return get(variantBool(current().underline), out); }
    HRESULT put_Underline(VARIANT_BOOL on) override {
        return put(&FontValues::underline, on != 0, underlineId);
    }
    HRESULT get_Strikethrough(VARIANT_BOOL* out) override {
        return get(variantBool(current().strikethrough), out);
    }
    HRESULT put_Strikethrough(VARIANT_BOOL on) override {
        return put(&FontValues::strikethrough, on != 0, strikethroughId);
    }
    HRESULT get_Weight(std::int16_t* out) override { return get(current().weight, out); }
    HRESULT put_Weight(std::int16_t weight) override {
        const bool fits = weight >= 0 && weight <= heaviest;
        return fits ? put(&FontValues::weight, weight, weightId)
                    : refuse(u"Fonts have weights from 0 to 1000.");
    }
    HRESULT get_Charset(std::int16_t* out) override { return get(charset_, out); }
    HRESULT put_Charset(std::int16_t charset) override {
        // The character set isn't part of FontValues, so it is kept here and stays the same
        // whichever source is shown.
        charset_ = charset;
        return tell(charsetId);
    }

protected:
    IUnknown* findInterface(const IID& id) override {
        return id == ownId ? static_cast<IFontDisp*>(this) : Automates::findInterface(id);
    }

private:
    // Sinks are told these numbers. Those after sizeId count up from it, from boldId 3 to
    // charsetId 8, so the order matters.
    enum : DISPID {
        nameId = 0,
        sizeId = 2,
        boldId,
        italicId,
        underlineId,
        strikethroughId,
        weightId,
        charsetId
    };
    // An id that only this class supports, so that `of` can recognize its objects.
    static constexpr IID ownId{0x6F2B9C41, 0x3D5E, 0x4A77, {0x9B, 0x10, 0x52, 0xC8, 0xE1, 0x7A, 0x4D, 0x36}};
    static constexpr std::int16_t regular = 400, heaviestRegular = 550, bold = 700, heaviest = 1000;
    // In ten-thousandths of a point: 1 twip, and the 32767 twips that fit into 15 bits.
    static constexpr CY smallest{500}, largest{32767 * 500};

    static HRESULT refuse(const char16_t* advice) noexcept {
        // Leaves the advice as error information for the caller, from which dispatchInvoke fills
        // its `exception`.
        try {
            ErrorInfoFields fields;
            fields.interfaceId = IFontDisp::iid;
            fields.description = advice;
            setErrorInfo(createErrorInfoObject(std::move(fields)).get());
        } catch (const std::bad_alloc&) {
            return E_OUTOFMEMORY;
        }
        return E_INVALIDARG;
    }
    template <class Value>
    static HRESULT get(Value value, Value* out) {
        if (!out) return E_POINTER;
        *out = value;
        return S_OK;
    }
    const FontValues& current() {
        // While sinks are being notified, returns the values that the host has just set, because the report
        // may not have them yet.
        if (sources_.empty() || isTelling_) return values_;
        // Takes the most recent source that accepts changes, or the most recent of all if none
        // does.
        const auto changeable = std::ranges::find_if(sources_, &FontSource::takesChanges);
        FontSource* const source = changeable == sources_.end() ? sources_.front() : *changeable;
        // Tells the source whether `values_` came from elsewhere. If it returns nothing, the
        // present values remain.
        const bool wasOthers = std::exchange(shown_, source) != source;
        if (std::optional<FontValues> fresh = source->takeNewValues(wasOthers)) values_ = std::move(*fresh);
        return values_;
    }
    // Value is deduced from the property alone, so the new value converts to the property's type.
    template <class Value>
    HRESULT put(Value FontValues::*property, std::type_identity_t<Value> value, DISPID id) {
        // Fetches the source's present values first, so that the change applies to them and not to
        // outdated ones.
        current();
        values_.*property = std::move(value);
        return tell(id);
    }
    // Notifies the sinks even if the host has set a property to its present value, because a text that uses
    // this font object may have got another font in the meantime.
    HRESULT tell(DISPID id) {
        // A sink may release the last outside reference to this font during the notification.
        const CountedPtr<StockFont> alive(this);
        const bool wasTelling = std::exchange(isTelling_, true);
        sinks_.notify(id);
        // Restores the earlier state instead of false, because a sink may set another property and
        // get here again while the outer notification is still running.
        isTelling_ = wasTelling;
        return S_OK;
    }

    FontValues values_;
    std::vector<FontSource*> sources_;  // the most recently connected one first
    FontSource* shown_ = nullptr;       // the source that `values_` came from
    bool isTelling_ = false;
    std::int16_t charset_ = 1;
    PropertySinks sinks_{*this};
};

}  // namespace

void followFontSource(IFontDisp& font, FontSource& source) {
    // Fonts of other classes are left alone, as they can't follow a source.
    if (const auto own = StockFont::of(font)) own->follow(source);
}

void leaveFontSource(IFontDisp& font, const FontSource& source) noexcept {
    if (const auto own = StockFont::of(font)) own->leave(source);
}

HRESULT varnockCreateFont(const char16_t* name, IFontDisp** out) noexcept {
    if (!out) return E_POINTER;
    *out = nullptr;
    if (!name) return E_INVALIDARG;
    try {
        *out = CountedPtr<IFontDisp>(new StockFont(name)).detach();
        return S_OK;
    } catch (...) {
        return E_OUTOFMEMORY;
    }
}

}  // namespace varnock
