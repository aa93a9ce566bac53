// Lists of objects that others own.
#pragma once

#include "foundation/containers/value_list.h"
#include "foundation/objects/object_root.h"

namespace varnock {

// Deletes elements only in the operations that say so; an owner's list is a std::vector of std::unique_ptr.
template <class T>
class CZTypedPtrArray : public ValueList<T*> {
public:
    using ValueList<T*>::ValueList;

    // Grows the list when the index is past its end.
    void setAtGrow(T* element, LONG index) {
        if (index >= this->size()) this->setSize(index + 1);
        (*this)[index] = element;
    }

    // The first element that calls itself equal to the object, or none.
    T* findMatch(const CZObject& object) const {
        for (T* element : *this) {
            if (element && element->isEqual(object)) return element;
        }
        return nullptr;
    }
    bool containsMatch(const CZObject& object) const { return findMatch(object) != nullptr; }

    // Answers the former index, or -1 when the pointer was not there.
    LONG remove(const T* element, bool deleteIt = false) {
        const LONG index = this->find(const_cast<T*>(element));
        if (index < 0) return index;
        if (deleteIt) {
            deleteAt(index);
        } else {
            this->removeAt(index);
        }
        return index;
    }

    // A place without an element is left alone.
    void deleteAt(LONG index) {
        T* element = (*this)[index];
        if (!element) return;
        this->removeAt(index);
        delete element;
    }
    // From the last to the first. Each leaves the list before it goes, so its end may look at the list.
    void deleteAll() {
        while (!this->empty()) {
            T* element = (*this)[this->size() - 1];
            this->removeAt(this->size() - 1);
            delete element;
        }
        this->removeAll();
    }
};

using CZPtrArray = CZTypedPtrArray<CZObject>;

// Holds no two elements that are equal by their own `isEqual`.
template <class T = CZObject>
class CZObjectSet : public CZTypedPtrArray<T> {
public:
    bool addUnique(T* element) {
        if (this->containsMatch(*element)) return false;
        this->add(element);
        return true;
    }
};

}  // namespace varnock
