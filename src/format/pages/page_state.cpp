#include "format/pages/page_state.h"

#include <algorithm>
#include <cassert>

#include "model/areas/section.h"

namespace varnock {

namespace {

// How many states keep data which could be made again: only those that were made last.
constexpr std::size_t statesWithCaches = 3;
// If variables are large, only the first of every `pagesToFirst` pages keeps them. A formula may collect
// names over a million records, and a copy for each page would take a gigabyte.
constexpr std::size_t pagesToFirst = 32;
constexpr std::size_t maxVariableBytes = 2000;

bool isSameSection(const ResumePoint& a, const ResumePoint& b) {
    return a.position.current.record == b.position.current.record && a.section == b.section &&
           a.copy == b.copy;
}

bool isSamePlace(const ResumePoint& a, const ResumePoint& b) {
    return isSameSection(a, b) && a.carriedHeight == b.carriedHeight && !a.isBeyond(b) && !b.isBeyond(a);
}

}  // namespace

const PFFormattedReportObjectState* ResumePoint::findObjectState(
    const RDReportObject& object) const noexcept {
    const auto found = std::ranges::find_if(
        objectStates, [&](const auto& state) { return &state->reportObject() == &object; });
    return found == objectStates.end() ? nullptr : found->get();
}

bool ResumePoint::isBeyond(const ResumePoint& earlier) const {
    if (!isSameSection(*this, earlier)) return true;
    // Beyond its designed height, a section continues only because of its divided objects. From there on,
    // comparing the heights isn't enough: one of these objects must have advanced.
    if (carriedHeight > earlier.carriedHeight &&
        (earlier.objectStates.empty() || earlier.carriedHeight < section->getHeight())) {
        return true;
    }
    return std::ranges::any_of(earlier.objectStates, [&](const auto& before) {
        const PFFormattedReportObjectState* now = findObjectState(before->reportObject());
        return !now || now->isBeyond(*before);
    });
}

void ResumePoint::releaseCaches() const {
    for (const auto& state : objectStates) state->releaseCaches();
}

PFPageFormatState::PFPageFormatState(const PFPageFormatState& previous, ResumePoint start)
    : pageNumber(previous.pageNumber + 1),
      logicalPageNumber(previous.restartsNumbering ? 1 : previous.logicalPageNumber + 1),
      runPageCount(std::max(previous.runPageCount, logicalPageNumber)),
      runIndex(previous.runIndex + previous.restartsNumbering),
      start(std::move(start)) {}

// --- The list

const std::shared_ptr<PFPageFormatState>& PFPageList::findPage(DWORD number) const noexcept {
    return states_[std::clamp<std::size_t>(number, 1, states_.size()) - 1];
}

DWORD PFPageList::getLastNextRecordNumber() const noexcept {
    if (isLastPageKnown()) return states_.back()->nextRecordNumber;
    return states_.size() < 2 ? 0 : states_[states_.size() - 2]->nextRecordNumber;
}

bool PFPageList::addPage(std::shared_ptr<PFPageFormatState> state) {
    const std::size_t index = state->pageNumber - 1;
    assert(index <= states_.size());
    if (state->runIndex < runPageCounts_.size())
        state->runPageCount = std::max(runPageCounts_[state->runIndex], state->logicalPageNumber);
    if (recent_.empty() || recent_.back() != index) recent_.push_back(index);
    if (recent_.size() > statesWithCaches) {
        if (recent_.front() < states_.size()) shrink(recent_.front());
        recent_.pop_front();
    }
    if (index == states_.size()) {
        states_.push_back(std::move(state));
        isFinal_ = false;
        return true;
    }
    PFPageFormatState& known = *states_[index];
    if (known.logicalPageNumber != state->logicalPageNumber || !isSamePlace(known.start, state->start)) {
        discardFrom(state->pageNumber);
        states_.push_back(std::move(state));
        return false;
    }
    // The page begins at the same place, but its variables and totals may have changed.
    known.start = std::move(state->start);
    if (isFinal_) finaliseObjects(index);
    return true;
}

void PFPageList::shrink(std::size_t index) {
    ResumePoint& start = states_[index]->start;
    start.releaseCaches();
    const ResumePoint& first = states_[index / pagesToFirst * pagesToFirst]->start;
    if (&start != &first && start.variables &&
        start.variables->sizeBeside(first.variables.get()) > maxVariableBytes)
        start.variables.reset();
}

const std::shared_ptr<PFPageFormatState>& PFPageList::returnTo(DWORD number) {
    while (!findPage(number)->hasVariables()) --number;
    return findPage(number);
}

void PFPageList::discardFrom(DWORD number) {
    if (number > states_.size()) return;
    states_.resize(std::max<DWORD>(number, 1) - 1);
    if (states_.empty()) states_.push_back(std::make_shared<PFPageFormatState>());
    isFinal_ = false;
}

void PFPageList::finalise() {
    if (isFinal_ || !isLastPageKnown()) return;
    isFinal_ = true;
    DWORD count = states_.back()->logicalPageNumber;
    runPageCounts_.assign(states_.back()->runIndex + 1, count);
    for (std::size_t index = states_.size(); index-- > 0;) {
        PFPageFormatState& state = *states_[index];
        if (state.restartsNumbering) count = state.logicalPageNumber;
        state.runPageCount = runPageCounts_[state.runIndex] = count;
        finaliseObjects(index);
    }
}

void PFPageList::finaliseObjects(std::size_t index) const {
    const ResumePoint& start = states_[index]->start;
    const ResumePoint* next = index + 1 < states_.size() ? &states_[index + 1]->start : nullptr;
    for (const auto& state : start.objectStates) {
        state->finalise(next && isSameSection(start, *next) ? next->findObjectState(state->reportObject())
                                                            : nullptr);
    }
}

}  // namespace varnock
