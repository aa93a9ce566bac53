#include "model/settings/database_options.h"

#include <algorithm>

#include "model/settings/setting_readers.h"
#include "model/settings/settings_holder.h"

namespace varnock {

namespace {

constexpr SettingReader options(u"DatabaseOptions");
constexpr SettingReader serverOptions(u"DatabaseServer");
constexpr SettingReader fetchOptions(u"FetchOptions");

// Returns the choice for the word; unknown words give the first one.
template <class Choice, std::size_t count>
Choice choiceOf(const CString& word, const TextView (&words)[count]) {
    const auto found = std::ranges::find(words, word.view());
    return found == std::end(words) ? Choice{} : static_cast<Choice>(found - words);
}

constexpr TextView displays[] = {u"Name", u"Description", u"NameAndDescription"};
constexpr TextView linkMethods[] = {u"LinkByName", u"LinkByKey"};

// Reads a pattern for names, cut to the length that databases accept.
CString namePattern(TextView name) {
    constexpr LONG longest = 128;
    return fetchOptions.text(name).left(longest);
}

}  // namespace

DatabaseOptionSettings::DatabaseOptionSettings()
    : dataExplorerDatabaseOrder(options.text(u"DataExplorerDatabaseOrder")),
      dontAutoConvertODBC(options.yesNo(u"DontAutoConvertODBC", false)),
      autoExpandCurrentConnection(options.yesNo(u"AutoExpandCurrentConnection", false)),
      allowMultipleLinkPaths(options.yesNo(u"AllowMultipleLinkPaths", false)),
      caseSensitiveSQLData(options.yesNo(u"CaseSensitiveSQLData", false)),
      convertDatabaseNullToDefault(options.yesNo(u"ConvertDatabaseNullToDefault", false)),
      databaseSelector(options.text(u"DatabaseSelector",
                                    u"*.mdb;*.xls;*.xlw;*.xml;*.xsd;*.ttx;*.db;*.dbf;*.ddf;*.qry;*.udl")),
      dataDirectory(options.text(u"DataDirectory")),
      defaultDictionary(options.text(u"DefaultDictionary")),
      indexSpeed(options.yesNo(u"IndexSpeed", true)),
      groupingOnServer(indexSpeed && options.yesNo(u"GroupingOnServer", false)),
      saveDataWithReport(options.yesNo(u"SaveDataWithReport", true)),
      saveSummariesWithReport(saveDataWithReport && options.yesNo(u"SaveSummariesWithReport", true)),
      skipServerTypeDialog(options.yesNo(u"SkipServerTypeDialog", false)),
      displayDBFieldBy(choiceOf<ColumnDisplay>(options.text(u"DisplayDBFieldBy"), displays)),
      sortFieldNames(options.yesNo(u"SortFieldNames", false)),
      sortTableNames(options.yesNo(u"SortTableNames", true)),
      databaseDLLPath(options.text(u"DatabaseDLLPath")),
      commandDLLPath(options.text(u"CommandDLLPath")),
      suppressPrintingIfNoRecordsSelected(options.yesNo(u"SuppressPrintingIfNoRecordsSelected", false)),
      viewOutOfPlaceSubreports(options.yesNo(u"ViewOutOfPlaceSubreports", true)),
      doAsyncQuery(options.yesNo(u"DoAsyncQuery", false)),
      browseDistinct(options.yesNo(u"BrowseDistinct", true)),
      showAllHeadersOnDrillDown(options.yesNo(u"ShowAllHeadersOnDrillDown", false)),
      alwaysSortLocally(options.yesNo(u"AlwaysSortLocally", false)),
      verifyOnFirstRefresh(options.yesNo(u"VerifyOnFirstRefresh", true)),
      verifyWhenDBDriverUpgraded(options.yesNo(u"VerifyWhenDBDriverUpgraded", true)),
      convertOtherNullsToDefault(options.yesNo(u"ConvertOtherNullsToDefault", false)),
      verifyStoredProceduresOnFirstRefresh(options.yesNo(u"VerifyStoredProceduresOnFirstRefresh", false)),
      linkMethod(choiceOf<LinkMethod>(options.text(u"LinkMethod"), linkMethods)),
      maxRecordsToRead(options.number(u"MaxRecordsToRead", 0)),
      dontChangeJoinType(options.yesNo(u"DontChangeJoinType", false)),
      closeConnectionAfterFirstPass(options.yesNo(u"CloseConnectionAfterFirstPass", false)),
      doSmartLinkingByKey(options.yesNo(u"DoSmartLinkingByKey", false)),
      verifyStoredProceduresOnSetLocation(options.yesNo(u"VerifyStoredProceduresOnSetLocation", false)),
      dontVerifyAttachedRecordset(options.yesNo(u"DontVerifyAttachedRecordset", false)),
      mapFieldsByOrdinalForAttachedRecordset(options.yesNo(u"MapFieldsByOrdinalForAttachedRecordset", false)),
      server{.serverType = serverOptions.text(u"ServerType"),
             .serverName = serverOptions.text(u"ServerName"),
             .databaseName = serverOptions.text(u"DatabaseName"),
             .userID = serverOptions.text(u"UserID"),
             .dictFile = serverOptions.text(u"DictFile"),
             .dataFile = serverOptions.text(u"DataFile"),
             .convertDateTimeOption = serverOptions.shortNumber(u"ConvertDateTimeOption", 2),
             .recordsThreshold = serverOptions.shortNumber(u"NRecordsThreshold", 500),
             .maxBrowseValues = serverOptions.number(u"MaxNBrowseValues", 500),
             .browseTimeout = std::clamp(serverOptions.number(u"BrowseTimeout", 5), 0, 2'000'000) * 1000},
      fetch{.baseTables = fetchOptions.yesNo(u"IncludeBaseTable", true),
            .views = fetchOptions.yesNo(u"IncludeView", true),
            .systemTables = fetchOptions.yesNo(u"IncludeSystemTable", false),
            .synonyms = fetchOptions.yesNo(u"IncludeSynonym", false),
            .storedProcedures = fetchOptions.yesNo(u"IncludeStoredProcedure", true),
            .aliases = fetchOptions.yesNo(u"IncludeAlias", false),
            .tableNameLike = namePattern(u"TableNameLike"),
            .ownerNameLike = namePattern(u"OwnerNameLike"),
            .countTables = fetchOptions.yesNo(u"CountNTablesToReturn", false),
            .maxTables = fetchOptions.number(u"NTablesMax", 8000)} {}

const DatabaseOptionSettings& getDatabaseOptions() {
    return getSettingsHolder().databaseOptions;
}

}  // namespace varnock
