/*
 * Keeps an ordered list of keys, which it owns, for sort fields and bursting fields alike. The
 * list registers as a dependant of the keys it takes in, and so learns when one becomes useless
 * and drops it. Editing calls mark the report as modified, while loading, clearing and dropping a
 * key after a notification don't.
 */
#include "model/report/key_fields.h"

#include <algorithm>

#include "fields/manager/field_manager.h"
#include "fields/report/report_interface.h"
#include "foundation/archives/archive_fields.h"
#include "model/groups/sort_field.h"
#include "model/report/bursting_field.h"

namespace varnock {

template <class Key>
KeyFields<Key>::KeyFields(ReportInterface& report) : report_(report) {}

template <class Key>
KeyFields<Key>::~KeyFields() = default;

template <class Key>
void KeyFields<Key>::add(std::unique_ptr<Key> key) {
    key->addDependant(this);
    keys_.push_back(std::move(key));
    report_.setModified();
}

template <class Key>
bool KeyFields<Key>::set(WORD index, std::unique_ptr<Key>&& key) {
    // With 3 keys, index 3 appends and index 4 is refused. The key is taken by reference, so after
    // a refusal the caller still owns it.
    if (!key || index > keys_.size()) return false;
    if (index == keys_.size()) {
        add(std::move(key));
        return true;
    }
    key->addDependant(this);
    // Destroys the key that was at this place.
    keys_[index] = std::move(key);
    report_.setModified();
    return true;
}

template <class Key>
bool KeyFields<Key>::remove(WORD index) {
    if (index >= keys_.size()) return false;
    keys_.erase(keys_.begin() + index);
    report_.setModified();
    return true;
}

template <class Key>
void KeyFields<Key>::moveToEnd(WORD index) {
    // Needs an index below the number of keys. Index 1 turns A, B, C, D into A, C, D, B.
    std::rotate(keys_.begin() + index, keys_.begin() + index + 1, keys_.end());
    report_.setModified();
}

template <class Key>
void KeyFields<Key>::replaceAll(List keys) {
    for (const auto& key : keys) key->addDependant(this);
    keys_ = std::move(keys);
    report_.setModified();
}

template <class Key>
void KeyFields<Key>::clear() {
    keys_.clear();
}

template <class Key>
ErrorNumber KeyFields<Key>::load(TslvStream& stream, WORD count) {
    for (; count > 0; --count) {
        auto key = std::make_unique<Key>();
        // The field manager lets the key find its field again. After an error, the keys loaded
        // before it stay.
        if (ErrorNumber error = key->load(stream, *report_.getFieldManager())) return error;
        key->addDependant(this);
        keys_.push_back(std::move(key));
    }
    return errors::none;
}

template <class Key>
void KeyFields<Key>::archiveFields(ArchiveFields& fields) {
    fields.objects(keys_);
    // Drops empty entries first, because the loop below uses each pointer without a test.
    std::erase(keys_, nullptr);
    for (const auto& key : keys_) key->addDependant(this);
}

template <class Key>
void KeyFields<Key>::update(CZObject* sender, DWORD hint1, WordParam) {
    // Deletes the sender, which is safe because the sender does nothing after this notification.
    if (hint1 == hint::deleted) std::erase_if(keys_, [&](const auto& key) { return key.get() == sender; });
}

// The members are defined in this file, so a further type of key needs its own line here to link.
template class KeyFields<RDSortField>;
template class KeyFields<RDBurstingField>;

}  // namespace varnock
