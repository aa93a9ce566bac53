// A table of pointers with rows and columns.
#pragma once

#include <vector>

#include "platform/base/types.h"

namespace varnock {

// Doesn't own the objects in its cells. Callers must pass valid indexes.
template <class T>
class CZIndexedList {
public:
    CZIndexedList(WORD rows, WORD columns) : rows_(rows, Row(columns)) {}

    WORD getCount() const noexcept { return static_cast<WORD>(rows_.size()); }
    WORD getColumnCount() const noexcept {
        return rows_.empty() ? 0 : static_cast<WORD>(rows_.front().size());
    }
    T* getAt(WORD row, WORD column) const { return rows_[row][column]; }
    void setAt(T* cell, WORD row, WORD column) { rows_[row][column] = cell; }

    // New cells are null. An index past the end appends.
    void addRow(WORD index) { insert(rows_, index, Row(getColumnCount())); }
    void insertColumn(WORD index) {
        for (Row& row : rows_) insert(row, index, static_cast<T*>(nullptr));
    }
    void removeRow(WORD index) { rows_.erase(rows_.begin() + index); }
    void removeColumn(WORD index) {
        for (Row& row : rows_) row.erase(row.begin() + index);
    }

private:
    using Row = std::vector<T*>;

    template <class List, class Value>
    static void insert(List& list, WORD index, Value value) {
        list.insert(index < list.size() ? list.begin() + index : list.end(), std::move(value));
    }

    std::vector<Row> rows_;
};

}  // namespace varnock
