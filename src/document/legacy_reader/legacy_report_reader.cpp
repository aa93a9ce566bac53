#include "document/legacy_reader/legacy_report_reader.h"

#include "database/definition/database_definition.h"
#include "document/legacy_reader/legacy_printer.h"
#include "fields/definitions/formula_field.h"
#include "foundation/records/imploded_chunks.h"
#include "model/data/paged_entry_file.h"
#include "records/document/data_document.h"

namespace varnock::legacy {

namespace {

constexpr ErrorNumber unknownFormatVersion{29832};
constexpr WORD maxReportGroups = 255;

bool isHeaderSize(std::size_t size) {
    static constexpr std::size_t earlier[] = {16, 18, 22, 26, 55, 59, 63};
    return size >= 65 || std::ranges::count(earlier, size) > 0;
}

RECT readMargins(RecordSource& records) {
    const std::optional<Record> record = records.readIfNext(RecordTag::margins);
    constexpr LONG notSet = ReportPage::marginNotSet;
    if (!record) return {notSet, notSet, notSet, notSet};
    return {record->signedWord(0), record->signedWord(2), record->signedWord(4), record->signedWord(6)};
}

// Unpacks one stream of the saved data.
std::unique_ptr<CZFile> expandStream(RecordSource& records, RecordTag tag) {
    auto expanded = std::make_unique<CZFile>();
    records.skipTo(tag);
    if (expanded->createUnnamedFile() ||
        !decompressImplodedData(records.file(), static_cast<WORD>(tag), *expanded)) {
        fail(errors::resourcesExhausted);
    }
    return expanded;
}

}  // namespace

LegacyReportReader::LegacyReportReader(DataDocument& document, CZChunkFile& file, IStorage* storage)
    : document_(document), records_(file), storage_(storage) {}

LegacyReportReader::~LegacyReportReader() = default;

RDReportDefinition& LegacyReportReader::report() const {
    return *document_.reportDefinition();
}

std::unique_ptr<SavedRecordFile> LegacyReportReader::load(bool skipsSavedData) {
    readHeader(skipsSavedData);
    const CString title = records_.readOptionalText(RecordTag::title);
    const CString comments = records_.readOptionalText(RecordTag::comments);
    if (CZSummaryInfo* summary = document_.summaryInfo()) {
        summary->setTitle(title);
        summary->setComments(comments);
    }
    const CString recordSelection = readSelectionText();
    const CString groupSelection = readSelectionText();
    const Record database = records_.read(RecordTag::database);
    std::unique_ptr<Printer> printer = readPrinter(records_);
    const RECT margins = readMargins(records_);

    createReport(database, std::move(printer));
    report().getSpecialFormula(SpecialFormula::recordSelection)->setFormulaText(recordSelection, {});
    report().getSpecialFormula(SpecialFormula::groupSelection)->setFormulaText(groupSelection, {});
    readFormulas();
    readSortFields();
    for (WORD left = header_.sections; left > 0; --left) readSection();
    for (RDGroupAreaPair* group : report().groups()) {
        readGroupOptions(*group);
        readGroupSections(*group);
    }
    for (WORD left = header_.lines; left > 0; --left) readLineObject();
    for (WORD left = header_.boxes; left > 0; --left) readBoxObject();
    fitObjectsToSections();

    if (savedData_)
        readSavedData();
    else
        skipSavedData();
    document_.setSaveDataWithReport(savedData_ != nullptr);
    convertCrossTabSection();
    fixOlderSectionOptions();
    fixPageAreaSuppression();
    report().page().setMargins(margins);
    if (!records_.isAtEnd()) {
        readReportOptions();
        std::vector<ReferenceChain> trailing;
        readReferenceList(header_.trailingReferences, trailing);
        resolveAndDrop(trailing);
        orderGroupSortFields();
    }

    finishCharts();
    // Creates the names of all sections and objects in the order of the report. Names are numbered when they
    // are first requested, and hosts may request them in any order.
    for (RDSection* section : report().sections()) {
        section->getName();
        for (const auto& object : section->objects()) object->getName();
    }
    // Opens the report even if a formula doesn't compile, so that the formula can be corrected.
    const bool isWhole = !report().endChangingReportStructure(false);
    return isWhole && savedDataFitsReport() ? std::move(savedData_) : nullptr;
}

void LegacyReportReader::readHeader(bool skipsSavedData) {
    const Record record = records_.read(RecordTag::header);
    require(isHeaderSize(record.size()));
    header_ = {.format = {record.word(5), record.word(7), record.byte(9)},
               .sections = record.word(10),
               .groups = record.word(12),
               .recordSortFields = record.word(14),
               .groupSortFields = record.wordOr(16, 0),
               .lines = record.wordOr(18, 0),
               .boxes = record.wordOr(20, 0),
               .trailingReferences = DWORD{record.wordOr(55, 0)} + record.wordOr(57, 0),
               .hasMemos = record.wordOr(32, 0) != 0,
               .orderSize = record.dwordOr(59, 0)};
    const ReportVersion format{header_.format.major, header_.format.minor};
    if (format < ReportVersion{0, 8} || format > ReportVersion{10, 2}) fail(unknownFormatVersion);
    require(header_.groups <= maxReportGroups);

    if (skipsSavedData || !record.wordOr(26, 1) || !record.wordOr(28, 0) || !record.wordOr(30, 0)) return;
    savedData_ = std::make_unique<SavedRecordFile>(record.word(47), record.word(49));
    savedData_->recordCount = record.dword(51);
    savedData_->savedValueA = static_cast<LONG>(record.dword(39));
    savedData_->savedValueB = static_cast<LONG>(record.dword(43));
    savedData_->readerFlag = record.byte(38) == 0;
}

CString LegacyReportReader::readSelectionText() {
    const Record record = records_.readAny();
    require(record.tag == RecordTag::selectionFormulaText || record.tag == RecordTag::formulaText);
    return record.size() > 0 ? record.text() : CString();
}

void LegacyReportReader::createReport(const Record& database, std::unique_ptr<Printer> printer) {
    document_.setReportDefinition(std::make_unique<RDReportDefinition>(&document_));
    document_.version = header_.format;
    RDReportDefinition& made = report();
    // Creates the page areas even for a subreport. The import then converts them to report areas.
    orThrow(
        made.initialize(std::make_unique<DBDatabaseDefinition>(document_), std::move(printer), true, true));

    CountedBuffer description;
    require(database.size() > 0);
    if (!allocCountedBuffer(description, static_cast<DWORD>(database.size()))) fail(errors::memoryFull);
    std::ranges::copy(database.bytes, description.data());
    ChunkFilePtr chunks;
    orThrow(makeMemoryChunkReader(std::move(description), chunks));
    orThrow(made.database()->loadFromChunkFile(*chunks, made.databaseSettings));
    // Derives the comparison mode from the settings that came with the database.
    made.setCaseInsensitiveCompare(made.databaseSettings.caseSensitiveSQLData ? StringComparison::exact
                                                                              : StringComparison::ignoreCase);
    made.databaseNeedsVerify = true;

    for (WORD number = 0; number < header_.groups; ++number)
        made.addAreaPair(std::make_unique<RDGroupAreaPair>(number, made), false);
}

void LegacyReportReader::readReportOptions() {
    const std::optional<Record> record = records_.readIfNext(RecordTag::reportOptions);
    if (!record) return;
    constexpr LONG lowestLabel = 15;
    DetailColumnLayout layout;
    layout.detailWidth = record->signedWord(0);
    layout.detailHeight = record->signedWord(2) < lowestLabel ? 0 : record->signedWord(2);
    layout.horizontalGap = record->signedWord(4);
    layout.verticalGap = record->signedWord(6);
    layout.direction = upTo(ColumnDirection::downThenAcross, record->word(8));
    if (const std::optional<Record> texts = records_.readIfNext(RecordTag::reportOptionsTexts)) {
        std::size_t offset = 0;
        for (CString* text : {&layout.text1, &layout.text2}) {
            if (offset < texts->size()) *text = texts->nextText(offset);
        }
    }
    const bool isLabel = layout.detailHeight != 0 || !layout.text1.empty() || !layout.text2.empty();
    report().reportKind = isLabel ? ReportKind::label : ReportKind::multiColumn;
    report().detailColumnLayout = std::move(layout);
}

// --- Saved data

void LegacyReportReader::readSavedData() {
    auto records = expandStream(records_, RecordTag::savedRecords);
    auto memos = header_.hasMemos ? expandStream(records_, RecordTag::savedMemos) : nullptr;
    if (header_.orderSize > 0) {
        savedData_->setRecordOrder(std::make_unique<PagedEntryFile>(
            expandStream(records_, RecordTag::savedOrder), header_.orderSize));
    }
    savedData_->setFiles(std::move(records), std::move(memos));
}

void LegacyReportReader::skipSavedData() {
    for (const RecordTag tag : {RecordTag::savedRecords, RecordTag::savedMemos, RecordTag::savedOrder}) {
        while (records_.readIfNext(tag)) {
        }
    }
}

// Whether the saved records have the columns that the report uses. Formulas are computed again.
bool LegacyReportReader::savedDataFitsReport() {
    if (!savedData_ || savedData_->computeHeaderLayout(fields(), formulaWidths_)) return false;
    const auto inUse =
        std::ranges::count_if(fields().getFields(FieldKind::database),
                              [](const RDFieldDefinition* field) { return field->useCount() > 0; });
    return static_cast<std::size_t>(inUse) ==
           savedData_->countWhileReadingRecords() + savedData_->countBeforeReadingRecords();
}

}  // namespace varnock::legacy
