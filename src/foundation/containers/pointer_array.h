// Lists of objects that the lists don't own.
#pragma once

#include "foundation/containers/value_list.h"
#include "foundation/objects/object_root.h"

namespace varnock {

// Deletes elements only in functions that say so. To own elements, use a std::vector of std::unique_ptr.
template <class T>
class CZTypedPtrArray : public ValueList<T*> {
public:
    using ValueList<T*>::ValueList;

    // Grows the list when the index is past its end.
    void setAtGrow(T* element, LONG index) {
        if (index >= this->size()) this->setSize(index + 1);
        (*this)[index] = element;
    }

    // Returns the first element whose `isEqual` accepts the object, or null.
    T* findMatch(const CZObject& object) const {
        for (T* element : *this) {
            if (element && element->isEqual(object)) return element;
        }
        return nullptr;
    }
    bool containsMatch(const CZObject& object) const { return findMatch(object) != nullptr; }

    // Returns the former index of the element, or -1 if it wasn't in the list.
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

    // Removes and deletes the element. Does nothing if it is a null pointer.
    void deleteAt(LONG index) {
        T* element = (*this)[index];
        if (!element) return;
        this->removeAt(index);
        delete element;
    }
    // Deletes the elements from last to first. Removes each from the list first, because its destructor may
    // read the list.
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

// A list in which `addUnique` refuses an element that is equal to another one by `isEqual`.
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
