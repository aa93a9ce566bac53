// A small report with sections that hosts use through automation objects.
#pragma once

#include <algorithm>
#include <map>

#include "foundation/automation/collection.h"
#include "foundation/automation/com_errors.h"
#include "foundation/automation/connection_point.h"
#include "foundation/automation/named_object.h"
#include "foundation/automation/sections_interfaces.h"

namespace varnock {

class Section;

// A document that is deleted with its last reference, together with its sections.
class SectionsDocument final : public OwnerDocument {
public:
    explicit SectionsDocument(bool& alive);
    ~SectionsDocument();

    ULONG externalAddRef() override { return ++references; }
    ULONG externalRelease() override {
        const ULONG left = --references;
        if (!left) delete this;
        return left;
    }
    bool registerName(CZNamedObjectWithProxy& object) override {
        return names.emplace(key(object.storedName()), &object).first->second == &object;
    }
    void unregisterName(const CZNamedObjectWithProxy& object) override {
        names.erase(key(object.storedName()));
    }
    CZNamedObjectWithProxy* findNamedObject(TextView name) const override {
        const auto found = names.find(key(name));
        return found == names.end() ? nullptr : found->second;
    }
    DWORD nextNameIndex(WORD) override { return ++lastIndex; }
    void notifyChange(CObject*, DWORD, CZChangeData*) override {}

    Section& addSection();

    std::vector<std::unique_ptr<Section>> sections;
    std::map<CString, CZNamedObjectWithProxy*> names;
    ULONG references = 0;
    DWORD lastIndex = 0;

private:
    static CString key(CString name) {
        name.makeLower();
        return name;
    }
    bool& alive_;
};

class Section : public CZNamedObjectWithProxy {
public:
    explicit Section(SectionsDocument& document) : document(document) {}

    OwnerDocument* getDocument() const override { return &document; }
    std::unique_ptr<CZProxy> createProxy() override;
    CString getNamePrefix() const override { return u"Section"; }
    WORD getNameKind() const override { return kind; }

    SectionsDocument& document;
    WORD kind = 1;
    LONG height = 100;
    std::map<CString, CString> formulas;
};

class SectionCollection : public Automates<CZCollection, ISections> {
public:
    explicit SectionCollection(SectionsDocument* document) : Automates(document), document_(document) {}

    CountedPtr<CZCollection> createCopy() const override { return new SectionCollection(document_); }
    LONG getCount() const override { return static_cast<LONG>(document_->sections.size()); }
    CountedPtr<IDispatch> getItem(LONG index) override {
        Section& section = *document_->sections[static_cast<std::size_t>(index - 1)];
        return CountedPtr<IDispatch>::adopt(section.getProxyDispatch(true));
    }

    HRESULT get__NewEnum(IUnknown** out) override { return newEnumerator(out); }
    HRESULT get_Item(VARIANT index, ISection** out) override {
        *out = nullptr;
        Variant position;
        if (failed(variantChangeType(position, index, 0, VT_I4))) return DISP_E_TYPEMISMATCH;
        if (position.i4 < 1 || position.i4 > getCount()) return DISP_E_BADINDEX;
        return document_->sections[static_cast<std::size_t>(position.i4 - 1)]->queryProxyInterface(out);
    }
    HRESULT get_Count(LONG* out) override {
        *out = getCount();
        return S_OK;
    }

private:
    SectionsDocument* document_;
};

class SectionProxy : public Automates<CZProxy, ISection> {
public:
    using Automates::Automates;

    Section* section() const { return static_cast<Section*>(getModelObject()); }

    HRESULT get_Name(BSTR* out) override {
        return section() ? returnBstr(out, section()->getName()) : E_POINTER;
    }
    HRESULT put_Name(BSTR value) override {
        if (!section()) return E_POINTER;
        return section()->setName(bstrView(value)) ? S_OK : setComErrorFromMessage(ISection::iid, 14596);
    }
    HRESULT get_Height(LONG* out) override {
        if (!section()) return E_POINTER;
        *out = section()->height;
        return S_OK;
    }
    HRESULT put_Height(LONG value) override {
        if (!section()) return E_POINTER;
        section()->height = value;
        return S_OK;
    }
    HRESULT get_Parent(ISections** out) override {
        if (!section()) return E_POINTER;
        return giveInterface(CountedPtr<CCmdTarget>(new SectionCollection(&section()->document)), out);
    }
    HRESULT get_ConditionFormula(VARIANT name, BSTR* out) override {
        return section() ? returnBstr(out, section()->formulas[bstrView(name.text)]) : E_POINTER;
    }
    HRESULT put_ConditionFormula(VARIANT name, BSTR value) override {
        if (!section()) return E_POINTER;
        section()->formulas[bstrView(name.text)] = bstrView(value);
        return S_OK;
    }
    // Returns the arguments as text, so that tests can check them.
    HRESULT AddLineObject(LONG left, LONG top, LONG width, VARIANT end, BSTR* out) override {
        CString text;
        for (const LONG number : {left, top, width}) {
            Variant digits;
            variantChangeType(digits, Variant(number), 0, VT_BSTR);
            text += digits.textView();
            text += u' ';
        }
        return returnBstr(out, text + (isMissing(end) ? u"no end" : u"end"));
    }
    HRESULT AddGraphObject(host::QVGraphDataType type, ISection* neighbour, VARIANT_BOOL* out) override {
        *out = variantBool(type == host::qvDetailGraph && getModelObjectFromUnknown(neighbour) == section());
        return S_OK;
    }
    HRESULT GetNextRows(LONG start, LONG* count, VARIANT* rows, BSTR* title) override {
        *count += start;
        *rows = Variant(u"rows").detach();
        return returnBstr(title, u"title");
    }

    CZEventPoint formatEvents{*this, ISectionEvent::description};
};

inline SectionsDocument::SectionsDocument(bool& alive) : alive_(alive) {
    alive = true;
}

inline SectionsDocument::~SectionsDocument() {
    sections.clear();
    alive_ = false;
}
inline Section& SectionsDocument::addSection() {
    return *sections.emplace_back(std::make_unique<Section>(*this));
}
inline std::unique_ptr<CZProxy> Section::createProxy() {
    return std::make_unique<SectionProxy>(*this);
}

}  // namespace varnock
