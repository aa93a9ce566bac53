/*
 * Keeps the handles in one vector in the order of adding, so a search returns the earliest handle
 * that fits. Adding first looks for an equal handle, and the deletions differ only in the
 * condition that they pass to `endHandles`. The vector holds pointers, so a returned reference
 * stays valid while the pool grows, until its handle is deleted.
 */
#include "records/parameters/shared_object_pool.h"

#include <algorithm>

#include "records/document/data_document.h"

namespace varnock {

// If an equal handle is found, the new one is destroyed on return, so callers must go on with the
// returned reference.
DSReportParametersRef& SharedObjectPool::intern(std::unique_ptr<DSReportParametersRef> handle) {
    if (DSReportParametersRef* pooled = findEqual(*handle)) return *pooled;
    return *handles_.emplace_back(std::move(handle));
}

DSReportParametersRef& SharedObjectPool::importParameters(std::unique_ptr<DSReportParameters> parameters) {
    if (DSReportParametersRef* pooled = findHandleForParameters(*parameters)) return *pooled;
    return *handles_.emplace_back(std::make_unique<DSReportParametersRef>(std::move(parameters)));
}

template <class Condition>
DSReportParametersRef* SharedObjectPool::findHandle(Condition&& condition) const {
    const auto found = std::ranges::find_if(handles_, [&](const auto& handle) { return condition(*handle); });
    return found == handles_.end() ? nullptr : found->get();
}

DSReportParametersRef* SharedObjectPool::findEqual(DSReportParametersRef& handle) const {
    return findHandle([&](DSReportParametersRef& pooled) { return pooled.isSameRun(handle); });
}

DSReportParametersRef* SharedObjectPool::findHandleForParameters(const DSReportParameters& parameters) const {
    return findHandle(
        [&](const DSReportParametersRef& pooled) { return pooled.parameters().isEqual(parameters); });
}

DSReportParametersRef* SharedObjectPool::findParametersRef(const DataDocument& owner, bool skipDrillDowns,
                                                           bool skipSelections) const {
    return findHandle([&](const DSReportParametersRef& pooled) {
        // Parameters of one record count as a drill-down here, even if the handle itself doesn't
        // say so.
        const bool isDrillDown = pooled.isDrillDown() || pooled.parameters().isOfOneRecord;
        return pooled.getOwner() == &owner && !(skipDrillDowns && isDrillDown) &&
               !(skipSelections && pooled.hasSelection());
    });
}

// Deletes all handles that meet the condition, beginning with the last. Removes each from the pool first,
// because its destructor may use the pool.
template <class Condition>
void SharedObjectPool::endHandles(Condition&& condition) {
    for (std::size_t index = handles_.size(); index-- > 0;) {
        // A destructor may remove further handles, so the index is checked again. If 5 handles
        // shrink to 2 while index 4 is handled, indexes 3 and 2 are skipped and the loop goes on
        // at 1.
        if (index >= handles_.size() || !condition(*handles_[index])) continue;
        // `ending` is destroyed at the end of the pass, after the vector has closed the gap.
        const std::unique_ptr<DSReportParametersRef> ending = std::move(handles_[index]);
        handles_.erase(handles_.begin() + static_cast<std::ptrdiff_t>(index));
    }
}

void SharedObjectPool::remove(const DSReportParametersRef* handle) {
    // The pointer is only compared, so one that isn't in the pool deletes nothing.
    endHandles([&](const DSReportParametersRef& pooled) { return &pooled == handle && pooled.isUnused(); });
}

SharedObjectPool::Handles SharedObjectPool::takeUnused(const DataDocument& report) {
    Handles unused;
    for (auto& handle : handles_) {
        // For a main report, the owner doesn't matter; a subreport takes only its own handles.
        const bool isOfReport = !report.isSubreport() || handle->getOwner() == &report;
        // Moving leaves a null in the vector, which `std::erase` removes after the loop.
        if (isOfReport && handle->isUnused()) unused.push_back(std::move(handle));
    }
    std::erase(handles_, nullptr);
    return unused;
}

void SharedObjectPool::putBack(Handles handles) {
    handles_.insert(handles_.end(), std::make_move_iterator(handles.begin()),
                    std::make_move_iterator(handles.end()));
}

void SharedObjectPool::purge() {
    endHandles([](const DSReportParametersRef& pooled) { return pooled.isUnused(); });
}

void SharedObjectPool::removeUnusedGroups(const DataDocument& owner) {
    endHandles([&](const DSReportParametersRef& pooled) {
        return pooled.getOwner() == &owner && pooled.isDrillDown() && pooled.isUnused();
    });
}

void SharedObjectPool::removeOrphans(const DataDocument& root) {
    endHandles([&](const DSReportParametersRef& pooled) {
        const DataDocument* owner = pooled.getOwner();
        // The number must lead back to the same document, because another one may have it now.
        return !owner || (owner != &root && root.findSubdocument(owner->subdocumentNumber()) != owner);
    });
}

void SharedObjectPool::clear() {
    endHandles([](const DSReportParametersRef&) { return true; });
}

}  // namespace varnock
