// What holds for every report.
#pragma once

#include "reports/trial.h"

namespace varnock::reports {

struct Law {
    const char* name;
    void (*hold)(Trial& trial);
    bool isByChance = false;
};
extern const std::vector<Law> laws;

// Of databases: who groups and reads, and what columns they have (database_laws.cpp).
void theServerGroupsAsReportsDo(Trial& trial);
void groupsOpenToTheirRecords(Trial& trial);
void serversGiveTheSameFigures(Trial& trial);
void eachReaderSeesOnlyTheirRecords(Trial& trial);
void otherTypesBringNoOtherRecords(Trial& trial);
// Of whose rows a report shows (owner_laws.cpp).
void tablesShowTheRowsOfTheirOwners(Trial& trial);

// Of pages (page_laws.cpp).
void pagesNameTheirFirstRecord(Trial& trial);
void pageFootersKnowWhatStandsAbove(Trial& trial);
void whatPassesLeavesNoHeight(Trial& trial);
void recordsStandClear(Trial& trial);

// Of tables: what their columns are called (headings_law.cpp).
void columnsHaveTheirNames(Trial& trial);

// Of ready-made looks (looks_law.cpp).
void looksKeepListsReadable(Trial& trial);

}  // namespace varnock::reports
