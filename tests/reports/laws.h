// The laws that every report must obey.
#pragma once

#include "reports/trial.h"

namespace varnock::reports {

struct Law {
    const char* name;
    void (*hold)(Trial& trial);
    bool isByChance = false;
};
extern const std::vector<Law> laws;

// Laws about databases: who groups, who reads, and which types columns have (database_laws.cpp).
void theServerGroupsAsReportsDo(Trial& trial);
void groupsOpenToTheirRecords(Trial& trial);
void serversGiveTheSameFigures(Trial& trial);
void eachReaderSeesOnlyTheirRecords(Trial& trial);
void otherTypesSelectNoOtherRecords(Trial& trial);
// The law about owners of tables (owner_laws.cpp).
void tablesShowTheRowsOfTheirOwners(Trial& trial);

// Laws about pages (page_laws.cpp).
void pagesNameTheirFirstRecord(Trial& trial);
void pageFootersCountAllSectionsAbove(Trial& trial);
void undoneChangesRestoreHeights(Trial& trial);
void recordsDoNotOverlap(Trial& trial);

// The law about names of columns in exported tables (headings_law.cpp).
void columnsHaveTheirNames(Trial& trial);

// The law about the time when records were read (versions_law.cpp).
void recordsAreOfOneTime(Trial& trial);

// The law about viewers and what they have asked before (viewers_law.cpp).
void answersDontDependOnEarlierOnes(Trial& trial);

// The law about ready-made looks (looks_law.cpp).
void looksKeepListsReadable(Trial& trial);

}  // namespace varnock::reports
