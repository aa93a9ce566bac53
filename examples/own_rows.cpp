// Makes a report of the program's own rows, without a database:
//
//     g++ -std=c++20 examples/own_rows.cpp $(pkg-config --cflags --libs varnock) -o own_rows
//     ./own_rows samples.pdf
#include <varnock.h>

#include <chrono>
#include <functional>
#include <iostream>

#include "platform/com/dispatch.h"
#include "platform/com/interface_object.h"

using namespace varnock;
using namespace varnock::host;
using namespace std::chrono_literals;

namespace {

struct Column {
    std::string name;
    VARTYPE type;  // VT_BSTR for texts, VT_R8, VT_I4, VT_CY, VT_BOOL or VT_DATE
};

struct Table {
    std::vector<Column> columns;
    std::vector<std::vector<Value>> rows;  // `Value()` is an empty field
    std::size_t current = 0;
};

// An object whose members the library calls by their names, some of them with a number.
class Named : public InterfaceObject<IDispatch> {
public:
    using Members = std::vector<std::pair<std::u16string, std::function<Value(LONG)>>>;
    static Value make(const Members& members) { return Variant(static_cast<IDispatch*>(new Named(members))); }

    HRESULT GetTypeInfoCount(ULONG*) override { return E_NOTIMPL; }
    HRESULT GetTypeInfo(ULONG, LCID, ITypeInfo**) override { return E_NOTIMPL; }
    HRESULT GetIDsOfNames(const IID&, const char16_t* const* names, ULONG, LCID, DISPID* id) override {
        for (*id = 0; *id < std::ssize(members_); ++*id) {
            if (members_[*id].first == *names) return S_OK;
        }
        return DISP_E_UNKNOWNNAME;
    }
    HRESULT Invoke(DISPID id, const IID&, LCID, WORD, DISPPARAMS* given, VARIANT* result, EXCEPINFO*,
                   ULONG*) override {
        *result = Variant(members_[id].second(given->count ? given->arguments[0].i4 : 0).variant()).detach();
        return S_OK;
    }

private:
    explicit Named(const Members& members) : members_(members) {}

    Members members_;
};

// Returns the table as the library expects it. The table must live as long as the report, which reads it
// again after `DiscardSavedData`.
Value rowsOf(Table& table) {
    const auto field = [&table](LONG place) {
        const Column& column = table.columns[place];
        return Named::make({{u"Name", [&](LONG) { return column.name; }},
                            {u"Type", [&](LONG) { return column.type; }},
                            {u"Value", [&table, place](LONG) { return table.rows[table.current][place]; }}});
    };
    const Value fields =
        Named::make({{u"Count", [&](LONG) { return table.columns.size(); }}, {u"Item", field}});
    return Named::make({{u"Fields", [fields](LONG) { return fields; }},
                        {u"EOF", [&](LONG) { return table.current == table.rows.size(); }},
                        {u"MoveFirst", [&](LONG) { return table.current = 0; }},
                        {u"MoveNext", [&](LONG) { return ++table.current; }}});
}

}  // namespace

int main(int argc, char** argv) try {
    if (argc != 2) throw std::runtime_error("usage: own_rows <PDF file>");
    const std::chrono::local_days friday(2026y / 2 / 27);
    Table samples{
        {{"Taken", VT_DATE}, {"Metal", VT_BSTR}, {"Found", VT_R8}},
        {{friday + 8h, "Iron", 14.25}, {friday + 9h, "Zinc", Value()}, {friday + 13h + 30min, "Iron", 16}}};

    const Report report = Application().NewReport();
    report.Database().Tables().Add("Samples", omitted, rowsOf(samples));
    const Sections sections = report.Sections();
    int left = 0;
    for (const std::string column : {"Taken", "Metal", "Found"}) {
        sections["PH"].AddTextObject(column, left, 0);
        sections["D"].AddFieldObject("{Samples." + column + "}", left, 0);
        left += 2500;
    }
    sections["RF"].AddSummaryFieldObject("{Samples.Found}", qvSTAverage, 5000, 0);

    const ExportOptions file = report.ExportOptions();
    file.FormatType(qvEFTPortableDocFormat).DestinationType(qvEDTDiskFile).DiskFileName(argv[1]);
    report.Export(false);
} catch (const std::exception& error) {
    std::cerr << error.what() << '\n';
    return 1;
}
