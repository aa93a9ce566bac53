// The fields by which a report sorts its records or its groups, or splits its saved data, the most important
// one first. A key is removed when its field is deleted.
#pragma once

#include <memory>
#include <vector>

#include "foundation/objects/object_root.h"

namespace varnock {

class ArchiveFields;
class RDBurstingField;
class RDSortField;
class ReportInterface;

template <class Key>
class KeyFields final : public CZObject {
public:
    using List = std::vector<std::unique_ptr<Key>>;

    explicit KeyFields(ReportInterface& report);
    ~KeyFields() override;

    const List& all() const noexcept { return keys_; }
    // None past the end.
    Key* at(WORD index) const { return index < keys_.size() ? keys_[index].get() : nullptr; }
    void add(std::unique_ptr<Key> key);
    // Appends the key, or replaces the key at `index`. If this returns false, the caller still owns `key`.
    bool set(WORD index, std::unique_ptr<Key>&& key);
    bool remove(WORD index);
    void moveToEnd(WORD index);
    void replaceAll(List keys);
    void clear();

    ErrorNumber load(TslvStream& stream, WORD count);
    void archiveFields(ArchiveFields& fields);
    void update(CZObject* sender, DWORD hint1, WordParam hint2) override;

private:
    ReportInterface& report_;
    List keys_;
};

extern template class KeyFields<RDSortField>;
extern template class KeyFields<RDBurstingField>;

}  // namespace varnock
