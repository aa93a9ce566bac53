// Change notification: objects tell their dependants what changed.
#pragma once

#include "foundation/objects/object_root.h"

namespace varnock {

// What a notification's first hint announces. Numbers are shared by all senders.
namespace hint {
inline constexpr DWORD deleted = 2;              // the sender is going away
inline constexpr DWORD valueTypeChanged = 4;     // detail: the old value
inline constexpr DWORD stateChanged = 5;         // detail: the old value
inline constexpr DWORD textChanged = 10;         // detail: the old text, where given
inline constexpr DWORD groupNumberChanged = 11;  // detail: address of a DWORD with the old number
inline constexpr DWORD groupOptionsChanged = 12;
}  // namespace hint

// A registration ends when either side is destroyed, so no notification reaches a dead object.
class CZObjectWithDependencies : public CZObject {
    VARNOCK_RUNTIME_CLASS(CZObjectWithDependencies)

    CZObjectWithDependencies() = default;
    CZObjectWithDependencies(const CZObjectWithDependencies& other) : CZObject(other) {}
    CZObjectWithDependencies& operator=(const CZObjectWithDependencies&) { return *this; }
    // Notifies nobody: senders that announce their end do so before.
    ~CZObjectWithDependencies() override;

    // An object may depend more than once and is then told more than once.
    void addDependant(CZObject* dependant);
    // Ends the first registration of the object; false when there was none.
    bool removeDependant(CZObject* dependant);
    // From the last to the first. Anyone may leave, join or die during the walk, the sender too; those who
    // join are told next time.
    void notifyDependants(DWORD hint1, WordParam hint2 = 0);
    std::size_t dependantCount() const noexcept { return count_; }

private:
    friend class CZObject;
    struct Walk;

    static void endRegistration(DependantLink* link) noexcept;

    // Registrations in the order in which they came, and the notifications that are under way.
    DependantLink* first_ = nullptr;
    DependantLink* last_ = nullptr;
    Walk* walks_ = nullptr;
    std::size_t count_ = 0;
};

}  // namespace varnock
