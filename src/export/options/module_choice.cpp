// Converts a host's export options to modules with blocks of options, and back. The tables of formats and
// destinations are used for both directions, and by the setters.
#include "export/options/module_choice.h"

#include <algorithm>
#include <cstring>

#include "export/modules/export_module.h"

namespace varnock {

namespace {

using Values = ExportOptionValues;

// Copy the members of a block: IntoBlock from the values to the block, IntoValues from the block to the
// values.
struct IntoBlock {
    template <class Member, class Value>
    void operator()(Member& member, const Value& value) const {
        member = static_cast<Member>(value);
    }
    void operator()(ExportText& member, const CString& value) const { member = value.c_str(); }
    void operator()(char16_t& member, const CString& value) const { member = value.c_str()[0]; }
    void opposite(std::uint32_t& member, bool value) const { member = !value; }
};

struct IntoValues {
    template <class Member, class Value>
    void operator()(const Member& member, Value& value) const {
        value = static_cast<Value>(member);
    }
    void operator()(ExportText member, CString& value) const { value = member; }
    void operator()(char16_t member, CString& value) const { value = CString(member ? 1 : 0, member); }
    void opposite(std::uint32_t member, bool& value) const { value = !member; }
};

struct BlockKind {
    std::shared_ptr<const void> (*make)(const Values& values);
    void (*read)(const void* block, Values& values);
};

// Creates the functions for a kind of block. `Members` copies the members in the given direction.
template <class Block, class Members>
constexpr BlockKind blockKind(Members) {
    return {[](const Values& values) -> std::shared_ptr<const void> {
                const auto kept = std::make_shared<std::pair<Block, Values>>(Block{}, values);
                kept->first.size = sizeof(Block);
                Members()(IntoBlock(), kept->first, kept->second);
                return {kept, &kept->first};
            },
            [](const void* given, Values& values) {
                Block block{};
                std::memcpy(&block, given,
                            std::min<std::size_t>(*static_cast<const WORD*>(given), sizeof block));
                Members()(IntoValues(), block, values);
            }};
}

constexpr auto numberAndDateMembers = [](auto match, auto& block, Values& v) {
    match(block.useReportNumberFormat, v.useReportNumberFormat);
    match(block.useReportDateFormat, v.useReportDateFormat);
};
constexpr BlockKind numberAndDateBlock = blockKind<ExportNumberAndDateOptions>(numberAndDateMembers);
constexpr BlockKind separatedBlock = blockKind<ExportSeparatedValuesOptions>(numberAndDateMembers);
constexpr BlockKind delimitedBlock =
    blockKind<ExportSeparatedValuesOptions>([](auto match, auto& block, Values& v) {
        numberAndDateMembers(match, block, v);
        match(block.stringDelimiter, v.charStringDelimiter);
        match(block.fieldDelimiter, v.charFieldDelimiter);
    });
constexpr BlockKind paginatedBlock =
    blockKind<ExportPaginatedTextOptions>([](auto match, auto& block, Values& v) {
        match(block.linesPerPage, v.numberOfLinesPerPage);
        match(block.useDefaultCharactersPerInch, v.useDefaultCharactersPerInch);
        match(block.charactersPerInch, v.userDefinedCharactersPerInch);
    });
constexpr BlockKind richTextBlock = blockKind<ExportPageRangeOptions>([](auto match, auto& block, Values& v) {
    match.opposite(block.hasPageRange, v.rtfExportAllPages);
    match(block.firstPage, v.rtfFirstPageNumber);
    match(block.lastPage, v.rtfLastPageNumber);
});
constexpr BlockKind wordBlock = blockKind<ExportPageRangeOptions>([](auto match, auto& block, Values& v) {
    match.opposite(block.hasPageRange, v.wordExportAllPages);
    match(block.firstPage, v.wordFirstPageNumber);
    match(block.lastPage, v.wordLastPageNumber);
});
constexpr BlockKind pdfBlock = blockKind<ExportPdfOptions>([](auto match, auto& block, Values& v) {
    match.opposite(block.hasPageRange, v.pdfExportAllPages);
    match(block.firstPage, v.pdfFirstPageNumber);
    match(block.lastPage, v.pdfLastPageNumber);
});
constexpr BlockKind sheetBlock = blockKind<ExportSheetOptions>([](auto match, auto& block, Values& v) {
    match(block.hasColumnHeadings, v.tabHasColumnHeadings);
    match(block.useConstantColumnWidth, v.excelUseConstantColumnWidth);
    match(block.constantColumnWidth, v.excelConstantColumnWidth);
    match(block.useTabularFormat, v.excelUseTabularFormat);
    match(block.areaKind, v.excelAreaType);
    match(block.areaGroupNumber, v.excelAreaGroupNumber);
    match(block.useWorksheetFunctions, v.excelUseWorksheetFunctions);
    match(block.pageBreaks, v.excelPageBreaks);
    match(block.convertDateToString, v.excelConvertDateToString);
    match(block.exportAllPages, v.excelExportAllPages);
    match(block.firstPage, v.excelFirstPageNumber);
    match(block.lastPage, v.excelLastPageNumber);
    block.firstFixed = block.secondFixed = 1;
});
constexpr BlockKind odbcBlock = blockKind<ExportOdbcOptions>([](auto match, auto& block, Values& v) {
    match(block.dataSourceName, v.odbcDataSourceName);
    match(block.userId, v.odbcDataSourceUserId);
    match(block.password, v.odbcDataSourcePassword);
    match(block.tableName, v.odbcExportTableName);
});
constexpr BlockKind htmlBlock = blockKind<ExportHtmlOptions>([](auto match, auto& block, Values& v) {
    match(block.fileName, v.htmlFileName);
    match(block.hasPageNavigator, v.htmlHasPageNavigator);
    match(block.separatedPages, v.htmlEnableSeparatedPages);
});
constexpr BlockKind xmlBlock = blockKind<ExportXmlOptions>([](auto match, auto& block, Values& v) {
    match(block.fileName, v.xmlFileName);
    match(block.allowMultipleFiles, v.xmlAllowMultipleFiles);
});

constexpr BlockKind diskBlock = blockKind<ExportFileOptions>(
    [](auto match, auto& block, Values& v) { match(block.fileName, v.diskFileName); });
constexpr BlockKind applicationBlock = blockKind<ExportFileOptions>(
    [](auto match, auto& block, Values& v) { match(block.fileName, v.applicationFileName); });
constexpr BlockKind mailBlock = blockKind<ExportMailOptions>([](auto match, auto& block, Values& v) {
    match(block.toList, v.mailToList);
    match(block.ccList, v.mailCcList);
    match(block.subject, v.mailSubject);
    match(block.message, v.mailMessage);
    match(block.userName, v.mailUserName);
    match(block.password, v.mailPassword);
});
constexpr BlockKind exchangeBlock = blockKind<ExportExchangeOptions>([](auto match, auto& block, Values& v) {
    match(block.profile, v.exchangeProfile);
    match(block.password, v.exchangePassword);
    match(block.destinationType, v.exchangeDestinationType);
    match(block.folderPath, v.exchangeFolderPath);
});
constexpr BlockKind dominoBlock = blockKind<ExportDominoOptions>([](auto match, auto& block, Values& v) {
    match(block.databaseName, v.lotusDominoDatabaseName);
    match(block.formName, v.lotusDominoFormName);
    match(block.comments, v.lotusDominoComments);
});

// Special values of `TypeRow::indexThatComesBack`: all indexes that no other row has, or none.
constexpr LONG anyIndex = -1;
constexpr LONG noIndex = -2;

// A type of format or destination. `index` selects it in the module. `indexThatComesBack` is the module's
// index that is converted back to the type. It may be another one, and hosts rely on both.
struct TypeRow {
    constexpr TypeRow(auto named, const char16_t* madeBy, DWORD number, const BlockKind* options, LONG back)
        : type(static_cast<LONG>(named)),
          module(madeBy),
          index(number),
          block(options),
          indexThatComesBack(back) {}

    LONG type;
    const char16_t* module;
    DWORD index;
    const BlockKind* block;
    LONG indexThatComesBack;
};

constexpr TypeRow formatRows[] = {
    {ExportFormatType::noFormat, u"", 0, nullptr, noIndex},
    {ExportFormatType::report, u"OXFQV.DLL", 0, nullptr, 0},
    {ExportFormatType::dataInterchange, u"OXFDIF.DLL", 0, &numberAndDateBlock, anyIndex},
    {ExportFormatType::recordStyle, u"OXFREC.DLL", 0, &numberAndDateBlock, anyIndex},
    {ExportFormatType::richText, u"OXFRTF.DLL", 0, &richTextBlock, noIndex},
    {ExportFormatType::commaSeparatedValues, u"OXFSEPV.DLL", 0, &separatedBlock, 0},
    {ExportFormatType::tabSeparatedValues, u"OXFSEPV.DLL", 1, &separatedBlock, 1},
    {ExportFormatType::charSeparatedValues, u"OXFSEPV.DLL", 2, &delimitedBlock, 2},
    {ExportFormatType::text, u"OXFTEXT.DLL", 0, nullptr, anyIndex},
    {ExportFormatType::tabSeparatedText, u"OXFTEXT.DLL", 1, nullptr, 1},
    {ExportFormatType::paginatedText, u"OXFTEXT.DLL", 2, &paginatedBlock, 2},
    {ExportFormatType::lotusWks, u"OXFWKS.DLL", 0, nullptr, 0},
    {ExportFormatType::lotusWk1, u"OXFWKS.DLL", 1, nullptr, 1},
    {ExportFormatType::lotusWk3, u"OXFWKS.DLL", 2, nullptr, 2},
    {ExportFormatType::wordForWindows, u"OXFWORDW.DLL", 0, &wordBlock, anyIndex},
    {ExportFormatType::excel21, u"OXFXLS.DLL", 0, nullptr, 0},
    {ExportFormatType::excel30, u"OXFXLS.DLL", 1, nullptr, 1},
    {ExportFormatType::excel40, u"OXFXLS.DLL", 2, nullptr, 2},
    {ExportFormatType::excel50, u"OXFXLS.DLL", 3, &sheetBlock, 3},
    {ExportFormatType::excel50Tabular, u"OXFXLS.DLL", 4, &sheetBlock, 4},
    {ExportFormatType::odbc, u"OXFODBC.DLL", 101, &odbcBlock, anyIndex},
    {ExportFormatType::html32Standard, u"OXFHTML.DLL", 2, &htmlBlock, 2},
    {ExportFormatType::explorer32Extend, u"OXFHTML.DLL", 1, &htmlBlock, 1},
    {ExportFormatType::netScape20, u"OXFHTML.DLL", 2, &htmlBlock, 0},
    {ExportFormatType::excel70, u"OXFXLS.DLL", 5, &sheetBlock, 5},
    {ExportFormatType::excel70Tabular, u"OXFXLS.DLL", 6, &sheetBlock, 6},
    {ExportFormatType::excel80, u"OXFXLS.DLL", 7, &sheetBlock, 7},
    {ExportFormatType::excel80Tabular, u"OXFXLS.DLL", 8, &sheetBlock, 8},
    {ExportFormatType::portableDocFormat, u"OXFPDF.DLL", 0, &pdfBlock, anyIndex},
    {ExportFormatType::html40, u"OXFHTML.DLL", 3, &htmlBlock, 3},
    {ExportFormatType::report70, u"OXFQV.DLL", 0, nullptr, 1},
    {ExportFormatType::reportDefinition, u"OXFRDEF.DLL", 0, nullptr, anyIndex},
    {ExportFormatType::exactRichText, u"OXFRTF.DLL", 0, &richTextBlock, anyIndex},
    {ExportFormatType::excel97, u"OXFXLS.DLL", 9, &sheetBlock, 9},
    {ExportFormatType::xml, u"OXFXML.DLL", 0, &xmlBlock, anyIndex},
};

constexpr TypeRow destinationRows[] = {
    {ExportDestinationType::noDestination, u"", 0, nullptr, noIndex},
    {ExportDestinationType::diskFile, u"OXDDISK.DLL", 0, &diskBlock, anyIndex},
    {ExportDestinationType::eMailMapi, u"OXDMAPI.DLL", 0, &mailBlock, anyIndex},
    {ExportDestinationType::exchange, u"OXDPOST.DLL", 0, &exchangeBlock, anyIndex},
    {ExportDestinationType::application, u"OXDAPP.DLL", 0, &applicationBlock, anyIndex},
    {ExportDestinationType::lotusDomino, u"OXDNOTES.DLL", 3, &dominoBlock, anyIndex},
};

using TypeRows = std::span<const TypeRow>;

const TypeRow* findRow(TypeRows rows, LONG type) {
    const auto row = std::ranges::find(rows, type, &TypeRow::type);
    return row == rows.end() ? nullptr : &*row;
}

void nameModuleOfType(TypeRows rows, LONG type, CString& name) {
    const TypeRow* row = findRow(rows, type);
    if (row && *row->module) name = row->module;
}

bool chooseSide(TypeRows rows, LONG type, const Values& values, ExportModuleChoice::Side& side) {
    const TypeRow* row = findRow(rows, type);
    if (row) side = {row->module, row->index, row->block ? row->block->make(values) : nullptr};
    return row != nullptr;
}

// Names separate HTML pages after the disk file. The format must write them itself, because the disk
// destination takes only one file.
Values withNamesOfSeveralFiles(Values values) {
    if (values.destinationType == ExportDestinationType::diskFile && values.htmlEnableSeparatedPages &&
        values.htmlFileName.empty())
        values.htmlFileName = values.diskFileName;
    return values;
}

// Returns the type, or 0 if no row has this module and index.
LONG readSide(TypeRows rows, const ExportModuleChoice::Side& side, Values& values) {
    for (const LONG index : {static_cast<LONG>(std::min<DWORD>(side.index, 0xFFFF)), anyIndex}) {
        for (const TypeRow& row : rows) {
            if (row.indexThatComesBack != index ||
                exportModuleName(row.module) != exportModuleName(side.moduleName))
                continue;
            if (row.block && side.options) row.block->read(side.options.get(), values);
            return row.type;
        }
    }
    return 0;
}

}  // namespace

HRESULT ExportOptionValues::setFormatType(LONG type) {
    if (type < 0 || type > std::end(formatRows)[-1].type) return E_INVALIDARG;
    formatType = ExportFormatType{type};
    if (formatType >= ExportFormatType::lotusWks && formatType <= ExportFormatType::lotusWk3)
        return E_NOTIMPL;
    nameModuleOfType(formatRows, type, formatDllName);
    return S_OK;
}

HRESULT ExportOptionValues::setDestinationType(LONG type) {
    if (type < 0 || type > std::end(destinationRows)[-1].type) return E_INVALIDARG;
    destinationType = ExportDestinationType{type};
    nameModuleOfType(destinationRows, type, destinationDllName);
    return S_OK;
}

HRESULT ExportOptionValues::setExchangeDestinationType(LONG type) {
    constexpr LONG folder = 0;
    constexpr LONG postedDocument = 1011;
    if (type != folder && type != postedDocument) return E_INVALIDARG;
    exchangeDestinationType = type;
    return S_OK;
}

HRESULT ExportOptionValues::setExcelAreaType(LONG areaKind) {
    if (areaKind < 1 || areaKind > 8 || areaKind == 6) return E_INVALIDARG;
    excelAreaType = static_cast<WORD>(areaKind);
    return S_OK;
}

bool buildModuleChoice(ExportOptionValues& values, ExportModuleChoice& choice) {
    choice = {};
    const bool hasFormat = chooseSide(formatRows, static_cast<LONG>(values.formatType),
                                      withNamesOfSeveralFiles(values), choice.format);
    const bool hasDestination =
        chooseSide(destinationRows, static_cast<LONG>(values.destinationType), values, choice.destination);
    if (values.formatType == ExportFormatType::dataInterchange) choice.format.moduleName = u"X7FDIF.DLL";
    values.formatDllName = choice.format.moduleName;
    values.destinationDllName = choice.destination.moduleName;
    return hasFormat && hasDestination;
}

ExportOptionValues optionValuesOf(const ExportModuleChoice& choice) {
    ExportOptionValues values;
    values.formatDllName = choice.format.moduleName;
    values.formatType = ExportFormatType{readSide(formatRows, choice.format, values)};
    values.destinationDllName = choice.destination.moduleName;
    values.destinationType = ExportDestinationType{readSide(destinationRows, choice.destination, values)};
    return values;
}

}  // namespace varnock
