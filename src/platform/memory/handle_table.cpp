#include "platform/memory/handle_table.h"

#include <mutex>
#include <shared_mutex>
#include <vector>

namespace varnock {

namespace {

// A handle consists of a slot's index, counted from 1, and above it the number of the slot's current use, so
// that an old handle doesn't match a new object.
constexpr std::uint32_t slotBits = 20;
constexpr std::uint32_t slotMask = (1u << slotBits) - 1;
constexpr std::uint32_t useMask = (1u << (31 - slotBits)) - 1;

struct Slot {
    CountedPtr<HandleObject> object;
    std::uint32_t use = 0;
};

}  // namespace

struct HandleTable::State {
    mutable std::shared_mutex lock;
    std::vector<Slot> slots;
    // A queue of free slots: the slot that has been free for longest is reused first.
    std::vector<std::uint32_t> free;
    std::size_t firstFree = 0;

    Slot* slot(Handle handle) {
        if (handle <= 0) return nullptr;
        const std::uint32_t index = (static_cast<std::uint32_t>(handle) & slotMask) - 1;
        if (index >= slots.size() || !slots[index].object) return nullptr;
        return slots[index].use == static_cast<std::uint32_t>(handle) >> slotBits ? &slots[index] : nullptr;
    }
};

// The table is never destroyed, because static objects may still close their handles.
HandleTable::HandleTable() : state_(*new State) {}
HandleTable::~HandleTable() = default;

HandleTable& HandleTable::instance() {
    static HandleTable& table = *new HandleTable;
    return table;
}

Handle HandleTable::open(CountedPtr<HandleObject> object) {
    if (!object) return 0;
    constexpr std::size_t slotsKeptBack = 256;
    const std::lock_guard guard(state_.lock);
    std::uint32_t index;
    if (state_.free.size() - state_.firstFree > slotsKeptBack ||
        (state_.slots.size() == slotMask && state_.free.size() > state_.firstFree)) {
        index = state_.free[state_.firstFree++];
        if (state_.firstFree * 2 > state_.free.size()) {
            state_.free.erase(state_.free.begin(),
                              state_.free.begin() + static_cast<std::ptrdiff_t>(state_.firstFree));
            state_.firstFree = 0;
        }
    } else if (state_.slots.size() < slotMask) {
        index = static_cast<std::uint32_t>(state_.slots.size());
        // Reserves memory for the queue of free slots, because `close` is called by destructors and must not
        // allocate. Half of the queue may be slots that are in use again, so it can be twice as long as the
        // list of slots.
        const std::size_t longestQueue = 2 * (state_.slots.size() + 1);
        if (state_.free.capacity() < longestQueue) state_.free.reserve(2 * longestQueue);
        state_.slots.emplace_back();
    } else {
        return 0;
    }
    Slot& slot = state_.slots[index];
    slot.object = std::move(object);
    return static_cast<Handle>(slot.use << slotBits | (index + 1));
}

bool HandleTable::close(Handle handle) {
    CountedPtr<HandleObject> last;  // released after the lock, because its destructor may close other handles
    const std::lock_guard guard(state_.lock);
    Slot* slot = state_.slot(handle);
    if (!slot) return false;
    last.swap(slot->object);
    slot->use = (slot->use + 1) & useMask;
    state_.free.push_back(static_cast<std::uint32_t>(slot - state_.slots.data()));
    return true;
}

CountedPtr<HandleObject> HandleTable::find(Handle handle, HandleKind kind) const {
    const std::shared_lock guard(state_.lock);
    const Slot* slot = state_.slot(handle);
    return slot && slot->object->handleKind() == kind ? slot->object : CountedPtr<HandleObject>();
}

}  // namespace varnock
