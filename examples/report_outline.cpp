// Writes the outline of a report with a subreport into a compound file, reads it back and prints it.
#include <cstdio>

#include "foundation/errors/error_chain.h"
#include "foundation/files/stream_file.h"
#include "foundation/records/record_fields.h"
#include "platform/text/code_page.h"

namespace {

using namespace varnock;

constexpr DWORD ownWriting = stgm::readWrite | stgm::shareExclusive;
constexpr DWORD ownReading = stgm::read | stgm::shareExclusive;

struct Section {
    static constexpr RecordKind kind{.tag = 12};

    CString name;
    LONG height = 0;  // twips
    std::vector<CString> fieldNames;

    void fields(RecordFields& record) {
        record.string(name);
        record.packed31(height);
        record.list16(fieldNames, [&](CString& field) { record.string(field); });
    }
};

struct Report {
    static constexpr RecordKind kind{.tag = 11};

    CString title;
    std::vector<Section> sections;

    void fields(RecordFields& record) {
        record.string(title);
        record.list16(sections, [&](Section& section) { record.record(Section::kind, section); });
    }
};

ErrorNumber save(IStorage& storage, const Report& report) {
    auto file = std::make_unique<CZOleStreamFile>();
    if (ErrorNumber error = file->createStream(storage, u"Contents", ownWriting | stgm::create)) return error;
    TslvStream stream(std::move(file), TslvStream::reportVersion);
    const ErrorNumber error = saveRecord(stream, Report::kind, report);
    return error ? error : stream.flush();
}

ErrorNumber load(IStorage& storage, Report& report) {
    auto file = std::make_unique<CZOleStreamFile>();
    if (ErrorNumber error = file->openStream(storage, u"Contents", ownReading)) return error;
    TslvStream stream(std::move(file), TslvStream::reportVersion);
    return loadRecord(stream, Report::kind, report);
}

ErrorNumber write(TextView path, const Report& report, const Report& subreport) {
    CountedPtr<IStorage> root;
    HRESULT result = StgCreateDocfile(path, ownWriting | stgm::create | stgm::transacted, root.out());
    if (failed(result)) return storageErrorToCode(result);
    if (ErrorNumber error = save(*root, report)) return error;

    CountedPtr<IStorage> child;
    result = root->CreateStorage(u"Subdocument 1", ownWriting, child.out());
    if (failed(result)) return storageErrorToCode(result);
    if (ErrorNumber error = save(*child, subreport)) return error;
    return storageErrorToCode(root->Commit(commitDefault));
}

ErrorNumber print(IStorage& storage, int depth) {
    Report report;
    if (ErrorNumber error = load(storage, report)) return error;
    std::printf("%*s%s\n", depth * 4, "", toUtf8(report.title).c_str());
    for (const Section& section : report.sections) {
        std::printf("%*s%-14s %5d twips ", depth * 4 + 2, "", toUtf8(section.name).c_str(), section.height);
        for (const CString& field : section.fieldNames) std::printf(" [%s]", toUtf8(field).c_str());
        std::printf("\n");
    }
    std::vector<ElementInfo> elements;
    HRESULT result = storage.EnumElements(&elements);
    for (const ElementInfo& element : elements) {
        if (element.kind != ElementKind::storage) continue;
        CountedPtr<IStorage> child;
        result = storage.OpenStorage(element.name, ownReading, child.out());
        if (failed(result)) break;
        if (ErrorNumber error = print(*child, depth + 1)) return error;
    }
    return storageErrorToCode(result);
}

}  // namespace

int main(int count, char** arguments) {
    const CString path = fromUtf8(count > 1 ? arguments[1] : "outline.rpt");
    const Report orders{
        u"Orders by customer",
        {{u"Page header", 480, {u"Print date", u"Page number"}},
         {u"Details", 240, {u"Order", u"Customer", u"Amount"}},
         {u"Report footer", 360, {u"Sum of Amount"}}},
    };
    const Report addresses{u"Addresses", {{u"Details", 240, {u"Street", u"City"}}}};

    ErrorNumber error = write(path, orders, addresses);
    if (!error) {
        CountedPtr<IStorage> root;
        error = storageErrorToCode(StgOpenStorage(path, ownReading, root.out()));
        if (!error) error = print(*root, 0);
    }
    if (error) std::fprintf(stderr, "%s: error %d\n", toUtf8(path).c_str(), static_cast<int>(error.value()));
    return error ? 1 : 0;
}
