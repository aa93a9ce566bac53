// The changes of a report about which the model notifies views and dependants.
#pragma once

#include "platform/base/types.h"

namespace varnock {

// Hosts receive these numbers, so they must not change.
enum class ReportChange : DWORD {
    // For changes of which hosts aren't notified.
    untold = 0,
    sectionHeight = 1000,
    objectPlaced = 1001,
    objectDeleted = 1002,
    objectMoved = 1003,
    objectChanged = 1004,
    tableAlias = 1008,
    database = 1009,
    formulaAdded = 1010,
    formulaDeleted = 1011,
    formulaText = 1012,
    parameter = 1014,
    parameterAdded = 1015,
    parameterDeleted = 1016,
    fieldFormat = 1018,
    guidelines = 1019,
    objectDetails = 1020,
    objectFormat = 1021,
    sortFields = 1022,
    textContent = 1025,
    areas = 1027,
    sectionOptions = 1028,
    sectionDeleted = 1029,
    groupDeleted = 1030,
    drillDown = 1031,
    subreportLinks = 1033,
    printer = 1034,
    margins = 1035,
    reportStyle = 1040,
    tableLocation = 1043,
    saving = 1044,
    stringComparison = 1046,
    sectionSuppressed = 1049,
    suppressWithoutRecords = 1051,
    subreportMoved = 1052,
    savedUnderName = 1053,
    runningTotalDeleted = 1056,
    runningTotalAdded = 1057,
    runningTotal = 1058,
    sqlExpressionAdded = 1060,
    sqlExpressionDeleted = 1061,
    sqlExpressionText = 1062,
    groupingOnServer = 1064,
    parameterPicklist = 1065,
    headersOnDrillDown = 1070,
    saveState = 1072,
    formulaEdited = 1075,
    alertRenamed = 1079,
    alerts = 1080,
    renamed = 2000,
    subreportRenamed = 2002,
    reportOptions = 2003,
    documentOptions = 2004
};

}  // namespace varnock
