#include "foundation/objects/dependants.h"

namespace varnock {

// One registration, linked into the sender's list and into the dependant's ring, so that either side can
// end it at once.
class DependantLink {
public:
    CZObjectWithDependencies* sender;
    CZObject* dependant;
    DependantLink* previousOfSender;
    DependantLink* nextOfSender = nullptr;
    DependantLink* previousOfDependant = nullptr;
    DependantLink* nextOfDependant = nullptr;
};

// A notification in progress. `next` is the registration to notify next: if it ends, the one before it takes
// its place. If the sender is deleted, `sender` and `next` become null.
struct CZObjectWithDependencies::Walk {
    explicit Walk(CZObjectWithDependencies& sender)
        : sender(&sender), next(sender.last_), outer(sender.walks_) {
        sender.walks_ = this;
    }
    ~Walk() {
        if (sender) sender->walks_ = outer;
    }

    CZObjectWithDependencies* sender;
    DependantLink* next;
    Walk* outer;
};

VARNOCK_CLASS_RECORD(CZObjectWithDependencies, CZObject)

CZObject::~CZObject() {
    while (dependencies_) CZObjectWithDependencies::endRegistration(dependencies_);
}

CZObjectWithDependencies::~CZObjectWithDependencies() {
    for (Walk* walk = walks_; walk; walk = walk->outer) {
        walk->sender = nullptr;
        walk->next = nullptr;
    }
    walks_ = nullptr;
    while (first_) endRegistration(first_);
}

void CZObjectWithDependencies::addDependant(CZObject* dependant) {
    auto* link = new DependantLink{this, dependant, last_};
    (last_ ? last_->nextOfSender : first_) = link;
    last_ = link;
    ++count_;

    if (DependantLink* oldest = dependant->dependencies_) {
        link->nextOfDependant = oldest;
        link->previousOfDependant = std::exchange(oldest->previousOfDependant, link);
        link->previousOfDependant->nextOfDependant = link;
    } else {
        link->nextOfDependant = link->previousOfDependant = link;
        dependant->dependencies_ = link;
    }
}

void CZObjectWithDependencies::endRegistration(DependantLink* link) noexcept {
    CZObjectWithDependencies& sender = *link->sender;
    for (Walk* walk = sender.walks_; walk; walk = walk->outer) {
        if (walk->next == link) walk->next = link->previousOfSender;
    }
    (link->previousOfSender ? link->previousOfSender->nextOfSender : sender.first_) = link->nextOfSender;
    (link->nextOfSender ? link->nextOfSender->previousOfSender : sender.last_) = link->previousOfSender;
    --sender.count_;

    link->previousOfDependant->nextOfDependant = link->nextOfDependant;
    link->nextOfDependant->previousOfDependant = link->previousOfDependant;
    DependantLink*& oldest = link->dependant->dependencies_;
    if (oldest == link) oldest = link->nextOfDependant == link ? nullptr : link->nextOfDependant;
    delete link;
}

bool CZObjectWithDependencies::removeDependant(CZObject* dependant) {
    if (!dependant || !dependant->dependencies_) return false;
    // Searches the sender's list and the dependant's ring in parallel, until the shorter one ends. Both begin
    // with the oldest registration, so the first match is the one to end.
    DependantLink* ofSender = first_;
    DependantLink* ofDependant = dependant->dependencies_;
    while (ofSender && ofSender->dependant != dependant) {
        if (ofDependant->sender == this) {
            ofSender = ofDependant;
            break;
        }
        ofSender = ofSender->nextOfSender;
        ofDependant = ofDependant->nextOfDependant;
        if (ofDependant == dependant->dependencies_) return false;
    }
    if (!ofSender) return false;
    endRegistration(ofSender);
    return true;
}

#pragma GCC diagnostic push
// A false warning: the destructor of the local `walk` removes its address from this object.
#pragma GCC diagnostic ignored "-Wdangling-pointer"
void CZObjectWithDependencies::notifyDependants(DWORD hint1, WordParam hint2) {
    Walk walk(*this);
    while (DependantLink* link = walk.next) {
        walk.next = link->previousOfSender;
        link->dependant->update(this, hint1, hint2);
    }
}
#pragma GCC diagnostic pop

}  // namespace varnock
