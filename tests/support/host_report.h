// Reports as a host makes them, over the database of the demo.
#pragma once

#include <gmock/gmock.h>
#include <varnock.h>

#include "platform/com/interface_object.h"
#include "support/outside_readers.h"
#include "support/temp_folder.h"

namespace varnock {

// The failure that hosts get for an error of the engine.
constexpr HRESULT resultOfError(LONG number) {
    return makeResult(0x80040000u | static_cast<DWORD>(number + 0x200));
}

struct HostFailure {
    HRESULT result = S_OK;
    std::string text;
};

template <class Calls>
HostFailure failureOf(Calls&& calls) {
    try {
        calls();
        return {};
    } catch (const CallError& error) {
        return {error.result, error.what()};
    }
}

// SQLite's own answer: a line for each row, with "|" between the values.
inline std::string askSqlite(const std::string& database, const std::string& sql) {
    const TempFolder folder;
    folder.write("query.sql", sql);
    const ReaderAnswer answer = askReader("sqlite3 -bail " + database + " <" + folder.path("query.sql"));
    EXPECT_TRUE(answer.succeeded) << answer.text;
    return answer.text;
}

// The lines that have text, with "|" in place of each gap between columns.
inline std::vector<std::string> rowsOfText(const std::string& text) {
    std::vector<std::string> rows(1);
    std::size_t blanks = 0;
    for (const char c : text) {
        if (c == '\n' || c == '\f') {
            if (!rows.back().empty()) rows.emplace_back();
        } else if (c != ' ') {
            if (!rows.back().empty() && blanks > 0) rows.back() += blanks > 1 ? '|' : ' ';
            rows.back() += c;
        }
        blanks = c == ' ' ? blanks + 1 : 0;
    }
    if (rows.back().empty()) rows.pop_back();
    return rows;
}

// Hears the events of an object for as long as it lives. The handler gets the arguments in their order.
class EventListener {
public:
    using Handler = std::function<void(DISPID event, std::span<const VARIANT> arguments)>;

    EventListener(IUnknown* source, const IID& events, Handler handler) {
        throwIfFailed(
            queryInterface<IConnectionPointContainer>(source)->FindConnectionPoint(events, point_.out()));
        throwIfFailed(point_->Advise(CountedPtr<IDispatch>(new Sink(std::move(handler))).get(), &cookie_));
    }
    ~EventListener() { point_->Unadvise(cookie_); }

private:
    struct Sink : InterfaceObject<IDispatch> {
        explicit Sink(Handler given) : handler(std::move(given)) {}
        HRESULT GetTypeInfoCount(ULONG*) override { return E_NOTIMPL; }
        HRESULT GetTypeInfo(ULONG, LCID, ITypeInfo**) override { return E_NOTIMPL; }
        HRESULT GetIDsOfNames(const IID&, const char16_t* const*, ULONG, LCID, DISPID*) override {
            return E_NOTIMPL;
        }
        HRESULT Invoke(DISPID event, const IID&, LCID, WORD, DISPPARAMS* given, VARIANT*, EXCEPINFO*,
                       ULONG*) override {
            std::vector<VARIANT> arguments(given->arguments, given->arguments + given->count);
            std::ranges::reverse(arguments);
            EXPECT_EQ(failureOf([&] { handler(event, arguments); }).text, "");
            return S_OK;
        }
        Handler handler;
    };

    CountedPtr<IConnectionPoint> point_;
    DWORD cookie_ = 0;
};

class HostTest : public testing::Test {
protected:
    HostTest() { askSqlite(database, ".read " PROJECT_SOURCES "/examples/sales.sql"); }

    Ref<IReport> newReport(std::initializer_list<const char*> tableNames) const {
        const auto made =
            application.call(&IApplication::NewReport).call(&IReport::put_DisplayProgressDialog, false);
        for (const char* name : tableNames) tablesOf(made).call(&IDatabaseTables::Add, database, name);
        return made;
    }
    static Ref<IDatabaseTables> tablesOf(Ref<IReport> of) {
        return of.call(&IReport::get_Database).call(&IDatabase::get_Tables);
    }
    static Ref<IDatabaseFieldDefinition> columnOf(Ref<IReport> of, const char* name, int table = 1) {
        return tablesOf(of)
            .call(&IDatabaseTables::get_Item, table)
            .call(&IDatabaseTable::get_Fields)
            .call(&IDatabaseFieldDefinitions::GetItemByName, name);
    }
    static Ref<ISection> sectionOf(Ref<IReport> of, const char* name) {
        return of.call(&IReport::get_Sections).call(&ISections::get_Item, name);
    }
    // Side by side.
    static void show(Ref<IReport> in, const char* section, std::initializer_list<const char*> fields) {
        int left = -2600;
        for (const char* field : fields) {
            sectionOf(in, section)
                .call(&ISection::AddFieldObject, field, left += 2600, 0)
                .call(&IFieldObject::put_Width, 2200);
        }
    }
    // Four pages: all orders by product, with the sums of their quantities.
    Ref<IReport> ordersByProduct() const {
        const auto made = newReport({"Orders"});
        made.call(&IReport::AddGroup, 0, columnOf(made, "Product"), host::qvGCAnyValue,
                  host::qvAscendingOrder);
        show(made, "D", {"{Orders.Id}", "{Orders.Quantity}"});
        show(made, "GF1", {"{Orders.Product}", "Sum({Orders.Quantity}, {Orders.Product})"});
        sectionOf(made, "D").call(&ISection::put_Height, 300);
        return made;
    }

    static void exportTo(Ref<IReport> what, const std::string& file,
                         host::QVExportFormatType format = host::qvEFTPortableDocFormat) {
        what.call(&IReport::get_ExportOptions)
            .call(&IExportOptions::put_FormatType, format)
            .call(&IExportOptions::put_DestinationType, host::qvEDTDiskFile)
            .call(&IExportOptions::put_DiskFileName, file);
        what.call(&IReport::Export, false);
    }
    // Exports to `pdf`.
    std::vector<std::string> printedRows(Ref<IReport> what) const {
        exportTo(what, pdf);
        EXPECT_EQ(faultsOfPdf(pdf), "");
        return rowsOfText(textOfPdf(pdf));
    }
    std::vector<std::string> sqlRows(const std::string& sql) const {
        return rowsOfText(askSqlite(database, sql));
    }

    TempFolder folder;
    std::string database = folder.path("sales.db");
    std::string pdf = folder.path("report.pdf");
    Ref<IApplication> application = createApplication();
};

}  // namespace varnock
