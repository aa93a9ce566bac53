#include "records/manager/row_origins.h"

#include <algorithm>

#include "database/definition/database_definition.h"
#include "model/report/report_definition.h"
#include "platform/text/code_page.h"

namespace varnock {

namespace {

// Whether the rows stay the same if this join is made earlier or later than the others. This is so for inner
// joins, and for left joins to tables without other links.
bool canJoinAtAnyTime(const QELink& link, const std::vector<QELink>& links) {
    if (link.joinType == QEJoinType::inner) return true;
    if (link.joinType == QEJoinType::rightOuter || link.joinType == QEJoinType::fullOuter) return false;
    return std::ranges::all_of(links, [&](const QELink& other) {
        if (other.from.table != link.to.table && other.to.table != link.to.table) return true;
        return other.from.table == link.from.table && other.joinType == link.joinType;
    });
}

CString numberText(auto value) {
    return fromUtf8(std::to_string(static_cast<LONG>(value))) + u'\n';
}

}  // namespace

RowOrigins::Places::Places(const RDReportDefinition& report) {
    const DBDatabaseDefinition* database = DBDatabaseDefinition::of(report);
    if (!database) return;
    for (const auto& table : database->getTables()) {
        for (const CString& part :
             {table->location(), table->subLocation(), table->dataFile(), table->getConnection().getOrigin()})
            text += part + u'\n';
        rows.emplace_back(table->table()->hostRows);
    }
    const std::vector<QELink>& all = database->links.all();
    std::vector<CString> links;
    for (const QELink& link : all) {
        links.push_back(numberText(link.comparison) + numberText(link.joinType));
        for (const QEColumn* end : {&link.from, &link.to})
            links.back() += numberText(database->findTableIndex(end->table)) + end->field.name + u'\n';
    }
    if (std::ranges::all_of(all, [&](const QELink& link) { return canJoinAtAnyTime(link, all); }))
        std::ranges::sort(links);
    for (const CString& link : links) text += link;
}

bool RowOrigins::Places::operator==(const Places& other) const {
    return text == other.text && std::ranges::equal(rows, other.rows, [](const auto& one, const auto& its) {
               return !one.owner_before(its) && !its.owner_before(one);
           });
}

bool RowOrigins::isElsewhere(DWORD origin) const {
    return !(*places_[origin] == *places_[present_]);
}

void RowOrigins::begin(const RDReportDefinition& report) {
    if (hasChanged(report)) places_[present_] = std::make_shared<const Places>(report);
}

bool RowOrigins::follow(const RDReportDefinition& report) {
    const auto now = std::make_shared<const Places>(report);
    if (*now == *places_[present_]) return false;
    beforeRefresh_.reset();
    // Searches backwards for an origin with the same tables and links. If there is none, adds a new one.
    present_ = static_cast<DWORD>(places_.size());
    while (present_ > 0 && !(*places_[present_ - 1] == *now)) --present_;
    if (present_-- == 0) {
        present_ = static_cast<DWORD>(places_.size());
        places_.push_back(now);
    }
    return true;
}

void RowOrigins::renew(const RDReportDefinition& report) {
    begin(report);
    const DWORD former = std::exchange(present_, static_cast<DWORD>(places_.size()));
    places_.push_back(places_[former]);
    beforeRefresh_.reset();
}

void RowOrigins::refresh(const RDReportDefinition& report) {
    const DWORD former = present_;
    renew(report);
    beforeRefresh_ = former;
}

void RowOrigins::undoRefresh() {
    if (!beforeRefresh_) return;
    // Clears the tables noted for the undone refresh, so that `follow` never makes its origin the present one
    // again. Otherwise, records that the refresh has read could count as current.
    places_[present_] = std::make_shared<const Places>();
    present_ = *std::exchange(beforeRefresh_, std::nullopt);
}

}  // namespace varnock
