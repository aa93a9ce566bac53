// An object with rows that a host passes in place of a table.
#pragma once

#include <algorithm>

#include "platform/com/dispatch.h"
#include "platform/com/interface_object.h"

namespace varnock {

// One class for all three kinds of objects that the library asks for: the rows, their collection of fields,
// and a field.
class HostRows final : public InterfaceObject<IDispatch> {
public:
    struct Data {
        std::vector<std::pair<CString, VARTYPE>> columns;
        std::vector<std::vector<Variant>> values;
        std::size_t current = 0;
    };
    explicit HostRows(Data& rows, std::size_t column = 0) : rows_(rows), column_(column) {}

    HRESULT GetTypeInfoCount(ULONG*) override { return E_NOTIMPL; }
    HRESULT GetTypeInfo(ULONG, LCID, ITypeInfo**) override { return E_NOTIMPL; }
    HRESULT GetIDsOfNames(const IID&, const char16_t* const* names, ULONG, LCID, DISPID* id) override {
        *id = static_cast<DISPID>(std::ranges::find(members, TextView(*names)) - members);
        return *id < std::ssize(members) ? S_OK : DISP_E_UNKNOWNNAME;
    }
    HRESULT Invoke(DISPID id, const IID&, LCID, WORD, DISPPARAMS* arguments, VARIANT* result, EXCEPINFO*,
                   ULONG*) override {
        const TextView name = members[id];
        Variant answer;
        if (name == u"Fields") answer = Variant(static_cast<IDispatch*>(this));
        if (name == u"Count") answer = Variant(static_cast<LONG>(rows_.columns.size()));
        if (name == u"Item")
            answer = Variant(static_cast<IDispatch*>(
                new HostRows(rows_, static_cast<std::size_t>(arguments->arguments[0].i4))));
        if (name == u"Name") answer = Variant(rows_.columns[column_].first);
        if (name == u"Type") answer = Variant(LONG{rows_.columns[column_].second});
        if (name == u"Value") answer = rows_.values[rows_.current][column_];
        if (name == u"EOF") answer = Variant(rows_.current == rows_.values.size());
        if (name == u"MoveNext") ++rows_.current;
        if (name == u"MoveFirst") rows_.current = 0;
        *result = answer.detach();
        return S_OK;
    }

private:
    static constexpr TextView members[] = {u"Fields", u"Count", u"Item",     u"Name",     u"Type",
                                           u"Value",  u"EOF",   u"MoveNext", u"MoveFirst"};
    Data& rows_;
    std::size_t column_;
};

}  // namespace varnock
