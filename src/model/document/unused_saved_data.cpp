// Treats the data of the last run in documents that don't run their report: loading skips it, and saving
// removes it from the file.
#include <algorithm>

#include "foundation/archives/archive_fields.h"
#include "foundation/errors/error_chain.h"
#include "model/document/report_document.h"
#include "platform/text/numbered_name.h"

namespace varnock {

namespace {

// With this schema, archives list only the "DataSource" stream of each data source, not its other ones.
constexpr WORD withoutStreams = 0x0500;

// The names of the elements that a save of the last run's data adds to the file. "DataSource" is followed by
// a number.
constexpr TextView savedDataNames[] = {u"DataSource",
                                       u"DataSourceManager",
                                       u"ReportParametersStream",
                                       u"SavedRecordsStream",
                                       u"ConstantRecordsStream",
                                       u"FormulaRecordsStream",
                                       u"MemoValuesStream",
                                       u"DatabaseSpilledFields",
                                       u"FormulaSpilledFields",
                                       u"IndexStream",
                                       u"DataViewSortIndex",
                                       u"DataViewRecordFilter",
                                       u"TotallerStream",
                                       u"DBBatchIndexStream",
                                       u"DBBurstValueStream",
                                       u"FormulaBatchIndexStream",
                                       u"FormulaBurstValueStream",
                                       u"ObjectInstancesStream",
                                       u"AnalysisGridsStream",
                                       u"CrossTabGridStream",
                                       u"OlapGridStream"};

TextView withoutNumber(TextView name) {
    while (!name.empty() && name.back() >= u'0' && name.back() <= u'9') name.remove_suffix(1);
    return name;
}

// Returns the prefix of an element that is named with a prefix and a number; empty for other elements.
TextView givenName(TextView element) {
    if (!element.ends_with(u'l')) return {};
    element.remove_suffix(1);
    const TextView name = withoutNumber(element);
    return name.size() < element.size() && name.ends_with(u' ') ? name.substr(0, name.size() - 1)
                                                                : TextView();
}

}  // namespace

ErrorNumber RDReportDocument::loadSavedData(TslvStream&, DWORD, WORD, bool& usable) {
    usable = false;
    return errors::none;
}

ErrorNumber RDReportDocument::storeSavedData(TslvStream&, DWORD) {
    return errors::none;
}

ErrorNumber RDReportDocument::leaveOutSavedData() {
    if (!isSameAsLoad()) return errors::none;
    return guarded([&] {
        std::vector<ElementInfo> elements;
        COleException::throwIfFailed(rootStorage()->EnumElements(&elements));
        for (const ElementInfo& element : elements) {
            if (std::ranges::find(savedDataNames, withoutNumber(givenName(element.name))) !=
                std::end(savedDataNames)) {
                COleException::throwIfFailed(rootStorage()->DestroyElement(element.name));
            }
        }
    });
}

ErrorNumber RDReportDocument::destroyOldSavedDataStreams(CArchive& archive, WORD schema) {
    ArchiveFields fields(archive);
    WORD count = 0;
    fields.int16(count);
    for (WORD i = 0; i < count && !fields.error(); ++i) {
        const CString source = numberedName(u"DataSource", i);
        const auto destroy = [&](TextView name) {
            DWORD number = 0;
            fields.int32(number);
            if (!fields.error() && number != 0) destroyBinaryData(number, name);
        };
        if (schema > withoutStreams) fields.version();
        destroy(source);
        if (schema == withoutStreams) continue;
        for (const TextView name : {u"TotallerStream", u"SavedRecordsStream", u"FormulaRecordsStream",
                                    u"IndexStream", u"MemoValuesStream"}) {
            destroy(name);
        }
        destroyBinaryData(i, u"IndexStream");
    }
    return fields.error();
}

ErrorNumber RDReportDocument::loadArchivedData(CArchive& archive, WORD schema, bool& usable) {
    usable = false;
    return destroyOldSavedDataStreams(archive, schema);
}

}  // namespace varnock
