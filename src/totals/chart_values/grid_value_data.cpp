// The interface through which the chart engine reads a grid of values.
#include "platform/com/bstr.h"
#include "platform/com/variant.h"
#include "totals/chart_values/chart_value_grid.h"
#include "totals/chart_values/grid_value_data_interfaces.h"

namespace varnock {

// Wraps a grid in COM-style calls, where each method reports its outcome as an HRESULT and returns
// its result through `out`. It holds the grid by reference and doesn't keep it alive, so it must
// not be used after the grid is gone.
class DSGridValueBase::DataInterface final : public IGridValueData {
public:
    explicit DataInterface(DSGridValueBase& grid) : grid_(grid) {}

    HRESULT QueryInterface(const IID& id, void** out) override {
        if (!out) return E_INVALIDARG;
        *out = id == IUnknown::iid || id == IGridValueData::iid ? this : nullptr;
        if (!*out) return E_NOINTERFACE;
        AddRef();
        return S_OK;
    }
    ULONG AddRef() override { return ++uses_; }
    // Reaching zero destroys nothing: the grid's shared pointer owns this object, and the count is
    // just reported.
    ULONG Release() override { return --uses_; }

    HRESULT getRowCount(LONG* out) override { return answer<LONG>(out, grid_.getRowCount()); }
    HRESULT getColumnCount(LONG* out) override { return answer<LONG>(out, grid_.getColumnCount()); }
    HRESULT getRowLabel(LONG row, BSTR* out) override {
        return answerText(out, grid_.getLabel(GridAxis::rows, row));
    }
    HRESULT setRowLabel(LONG row, BSTR label) override {
        // Checked before the cast, because a WORD would wrap: 65536 would become row 0.
        if (row < 0 || row >= maxLines) return E_INVALIDARG;
        grid_.setLabel(GridAxis::rows, static_cast<WORD>(row), label);
        return S_OK;
    }
    HRESULT getColumnLabel(LONG column, BSTR* out) override {
        return answerText(out, grid_.getLabel(GridAxis::columns, column));
    }
    HRESULT getValue(LONG row, LONG column, VARIANT* out) override {
        if (!out) return E_POINTER;
        const double* value = grid_.getValuePtr(row, column, 0);
        variantInit(*out);
        // An empty cell gives VT_NULL with success, so callers can tell it from a value of 0.
        out->vt = value ? VT_R8 : VT_NULL;
        if (value) out->r8 = *value;
        return S_OK;
    }
    HRESULT getDoubleValue(LONG row, LONG column, double* out) override {
        return answer(out, grid_.getValueAsDouble(row, column, 0));
    }
    HRESULT getHighlightColour(LONG index, LONG ofColumn, LONG* out) override {
        return answer(out, static_cast<LONG>(grid_.getHighlightColour(
                               ofColumn ? GridAxis::columns : GridAxis::rows, index)));
    }
    HRESULT getValueText(LONG row, LONG column, LONG labelOnly, BSTR* out) override {
        // A negative index means "not given": row -1 and column 2 ask for the column alone. A
        // nonzero `labelOnly` drops the row too.
        const auto given = [](LONG index) { return index >= 0 ? std::optional<DWORD>(index) : std::nullopt; };
        return answerText(out, grid_.getValueText(labelOnly ? std::nullopt : given(row), given(column)));
    }

private:
    template <class T>
    static HRESULT answer(T* out, T value) {
        if (!out) return E_POINTER;
        *out = value;
        return S_OK;
    }
    static HRESULT answerText(BSTR* out, const CString& text) {
        if (!out) return E_POINTER;
        *out = allocateBstr(text);
        // A null result of the allocation is reported as lack of memory. Otherwise the caller owns
        // the string, as usual in COM.
        return *out ? S_OK : E_OUTOFMEMORY;
    }

    DSGridValueBase& grid_;
    ULONG uses_ = 0;
};

IGridValueData& DSGridValueBase::dataInterface() {
    // Created on first use and then kept, so later calls return the same object.
    if (!interface_) interface_ = std::make_shared<DataInterface>(*this);
    return *interface_;
}

}  // namespace varnock
