// The user's database settings for new reports, and for the lists of tables and fields.
#pragma once

#include "fields/report/field_database.h"

namespace varnock {

enum class LinkMethod : LONG { byName = 0, byKey = 1 };

struct DatabaseOptionSettings {
    CString dataExplorerDatabaseOrder;
    bool dontAutoConvertODBC;
    bool autoExpandCurrentConnection;
    bool allowMultipleLinkPaths;
    bool caseSensitiveSQLData;
    bool convertDatabaseNullToDefault;
    CString databaseSelector;
    CString dataDirectory;
    CString defaultDictionary;
    bool indexSpeed;
    bool groupingOnServer;  // only if `indexSpeed` is true
    bool saveDataWithReport;
    bool saveSummariesWithReport;  // only if `saveDataWithReport` is true
    bool skipServerTypeDialog;
    ColumnDisplay displayDBFieldBy;
    bool sortFieldNames;
    bool sortTableNames;
    CString databaseDLLPath;
    CString commandDLLPath;
    bool suppressPrintingIfNoRecordsSelected;
    bool viewOutOfPlaceSubreports;
    bool doAsyncQuery;
    bool browseDistinct;
    bool showAllHeadersOnDrillDown;
    bool alwaysSortLocally;
    bool verifyOnFirstRefresh;
    bool verifyWhenDBDriverUpgraded;
    bool convertOtherNullsToDefault;
    bool verifyStoredProceduresOnFirstRefresh;
    LinkMethod linkMethod;
    LONG maxRecordsToRead;
    bool dontChangeJoinType;
    bool closeConnectionAfterFirstPass;
    bool doSmartLinkingByKey;
    bool verifyStoredProceduresOnSetLocation;
    bool dontVerifyAttachedRecordset;
    bool mapFieldsByOrdinalForAttachedRecordset;

    struct Server {
        CString serverType;
        CString serverName;
        CString databaseName;
        CString userID;
        CString dictFile;
        CString dataFile;
        WORD convertDateTimeOption;
        WORD recordsThreshold;
        LONG maxBrowseValues;
        LONG browseTimeout;  // milliseconds
    } server;

    // Which tables a list shows.
    struct Fetch {
        bool baseTables;
        bool views;
        bool systemTables;
        bool synonyms;
        bool storedProcedures;
        bool aliases;
        CString tableNameLike;
        CString ownerNameLike;
        bool countTables;
        LONG maxTables;
    } fetch;

    DatabaseOptionSettings();
};

const DatabaseOptionSettings& getDatabaseOptions();

}  // namespace varnock
