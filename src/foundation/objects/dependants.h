// Change notification: objects tell their dependants what changed.
#pragma once

#include "foundation/objects/object_root.h"

namespace varnock {

// Values for the first hint of a notification, shared by all senders. The second hint has the detail.
namespace hint {
inline constexpr DWORD deleted = 2;              // the sender is being deleted
inline constexpr DWORD valueTypeChanged = 4;     // detail: the old value
inline constexpr DWORD stateChanged = 5;         // detail: the old value
inline constexpr DWORD textChanged = 10;         // detail: the old text, where given
inline constexpr DWORD groupNumberChanged = 11;  // detail: address of a DWORD with the old number
inline constexpr DWORD groupOptionsChanged = 12;
}  // namespace hint

// An object that notifies its dependants of changes. A registration ends when the sender or the dependant is
// destroyed, so no notification reaches a deleted object.
class CZObjectWithDependencies : public CZObject {
    VARNOCK_RUNTIME_CLASS(CZObjectWithDependencies)

    CZObjectWithDependencies() = default;
    CZObjectWithDependencies(const CZObjectWithDependencies& other) : CZObject(other) {}
    CZObjectWithDependencies& operator=(const CZObjectWithDependencies&) { return *this; }
    // Notifies nobody: senders that announce their deletion do so before.
    ~CZObjectWithDependencies() override;

    // Registers the object for notifications. An object that is registered twice is notified twice.
    void addDependant(CZObject* dependant);
    // Ends the first registration of the object; false when there was none.
    bool removeDependant(CZObject* dependant);
    // Notifies the dependants, the last one first. Meanwhile, dependants may be added, removed or deleted,
    // and even the sender may be deleted. Added ones are notified from the next time on.
    void notifyDependants(DWORD hint1, WordParam hint2 = 0);
    std::size_t dependantCount() const noexcept { return count_; }

private:
    friend class CZObject;
    struct Walk;

    static void endRegistration(DependantLink* link) noexcept;

    // The registrations in the order in which they were added, and the notifications in progress.
    DependantLink* first_ = nullptr;
    DependantLink* last_ = nullptr;
    Walk* walks_ = nullptr;
    std::size_t count_ = 0;
};

}  // namespace varnock
