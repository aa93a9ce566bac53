// A font as hosts describe it. Whoever shows it hears of its changes through a property sink.
#include <algorithm>
#include <vector>

#include "platform/com/automates.h"
#include "platform/com/connection_points.h"
#include "platform/com/stock_objects.h"

namespace varnock {

namespace {

class PropertySinks final : public IConnectionPoint {
public:
    explicit PropertySinks(CCmdTarget& owner) : owner_(owner) {
        owner_.connectionPoints().add(this, IPropertyNotifySink::iid);
    }

    // Sinks may come and go meanwhile. The property has changed, whatever they answer.
    void notify(DISPID property) {
        DWORD told = 0;
        const DWORD last = lastCookie_;
        const CountedPtr<CCmdTarget> alive(&owner_);
        while (told < last) {
            const auto next = std::ranges::upper_bound(sinks_, told, {}, &Sink::cookie);
            if (next == sinks_.end()) return;
            told = next->cookie;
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
    std::vector<Sink> sinks_;  // by their cookies
    DWORD lastCookie_ = 0;
};

class StockFont final : public Automates<CCmdTarget, IFontDisp> {
public:
    explicit StockFont(TextView name) : name_(name) {}

    HRESULT get_Name(BSTR* out) override {
        if (!out) return E_POINTER;
        *out = allocateBstr(name_);
        return *out ? S_OK : E_OUTOFMEMORY;
    }
    HRESULT put_Name(BSTR name) override {
        if (bstrView(name).empty()) return E_INVALIDARG;
        try {
            return put(name_, CString(bstrView(name)), nameId);
        } catch (...) {
            return E_OUTOFMEMORY;
        }
    }
    HRESULT get_Size(CY* out) override { return get(size_, out); }
    HRESULT put_Size(CY size) override {
        const bool fits = size.int64 >= smallest.int64 && size.int64 <= largest.int64;
        return fits ? put(size_, size, sizeId) : E_INVALIDARG;
    }
    HRESULT get_Bold(VARIANT_BOOL* out) override { return get(variantBool(weight_ > heaviestRegular), out); }
    HRESULT put_Bold(VARIANT_BOOL on) override { return put(weight_, on ? bold : regular, boldId); }
    HRESULT get_Italic(VARIANT_BOOL* out) override { return get(italic_, out); }
    HRESULT put_Italic(VARIANT_BOOL on) override { return put(italic_, variantBool(on), italicId); }
    HRESULT get_Underline(VARIANT_BOOL* out) override { return get(underline_, out); }
    HRESULT put_Underline(VARIANT_BOOL on) override { return put(underline_, variantBool(on), underlineId); }
    HRESULT get_Strikethrough(VARIANT_BOOL* out) override { return get(strikethrough_, out); }
    HRESULT put_Strikethrough(VARIANT_BOOL on) override {
        return put(strikethrough_, variantBool(on), strikethroughId);
    }
    HRESULT get_Weight(std::int16_t* out) override { return get(weight_, out); }
    HRESULT put_Weight(std::int16_t weight) override {
        return weight >= 0 && weight <= heaviest ? put(weight_, weight, weightId) : E_INVALIDARG;
    }
    HRESULT get_Charset(std::int16_t* out) override { return get(charset_, out); }
    HRESULT put_Charset(std::int16_t charset) override { return put(charset_, charset, charsetId); }

private:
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
    static constexpr std::int16_t regular = 400, heaviestRegular = 550, bold = 700, heaviest = 1000;
    // In ten-thousandths of a point: from one twip to as many as 15 bits count.
    static constexpr CY smallest{500}, largest{32767 * 500};

    template <class Value>
    static HRESULT get(Value value, Value* out) {
        if (!out) return E_POINTER;
        *out = value;
        return S_OK;
    }
    // Also an equal value is told: what a report took of it in a format event is gone by the next one.
    template <class Value>
    HRESULT put(Value& property, Value value, DISPID id) {
        property = std::move(value);
        sinks_.notify(id);
        return S_OK;
    }

    CString name_;
    CY size_{100000};
    std::int16_t weight_ = regular;
    VARIANT_BOOL italic_ = VARIANT_FALSE;
    VARIANT_BOOL underline_ = VARIANT_FALSE;
    VARIANT_BOOL strikethrough_ = VARIANT_FALSE;
    std::int16_t charset_ = 1;
    PropertySinks sinks_{*this};
};

}  // namespace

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
