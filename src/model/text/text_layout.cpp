/*
 * Holds one layouter for the whole program; each registration puts back the one it replaced, so
 * nested registrations must end in reverse order.
 */
#include "model/text/text_layout.h"

#include <atomic>

namespace varnock {

namespace {

std::atomic<const RDTextLayouter*> current = nullptr;

}  // namespace

const RDTextLayouter* RDTextLayouter::get() noexcept {
    return current.load(std::memory_order_acquire);
}

RDTextLayouterRegistration::RDTextLayouterRegistration(const RDTextLayouter& layouter) noexcept
    : former_(current.exchange(&layouter, std::memory_order_acq_rel)) {}

RDTextLayouterRegistration::~RDTextLayouterRegistration() {
    current.store(former_, std::memory_order_release);
}

}  // namespace varnock
