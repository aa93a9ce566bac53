// The root of nearly every engine class.
#pragma once

#include "foundation/errors/error_number.h"
#include "platform/objects/archive.h"
#include "platform/objects/object.h"

namespace varnock {

class CZObjectWithDependencies;
class DependantLink;
class TslvStream;

class CZObject : public CObject {
    VARNOCK_RUNTIME_CLASS(CZObject)

    CZObject() = default;
    // Dependencies belong to an object, not to its value: a copy starts with none.
    CZObject(const CZObject& other) : CObject(other) {}
    CZObject& operator=(const CZObject&) { return *this; }
    // Ends all registrations of this object as a dependant.
    ~CZObject() override;

    // For the class library: runs loadArchive and throws its error.
    void Serialize(CArchive& archive) override;

    // Called after a change in an object that this one depends on. `hint1` says what changed, `hint2` is 0 or
    // a detail.
    virtual void update(CZObject* sender, DWORD hint1, WordParam hint2);
    virtual bool isSortable() const;
    virtual bool isEqual(const CZObject& other) const;
    virtual ErrorNumber loadArchive(CArchive& archive);
    virtual ErrorNumber save(TslvStream& stream) const;

private:
    friend class CZObjectWithDependencies;
    // The registrations of this object as a dependant: a ring that begins with the oldest.
    DependantLink* dependencies_ = nullptr;
};

// Objects that can be put in order.
class CZSortableObject : public CZObject {
    VARNOCK_RUNTIME_CLASS(CZSortableObject)

    bool isSortable() const override;
    virtual bool isLessThan(const CZSortableObject& other) const = 0;
    virtual const void* sortKey() const;
};

}  // namespace varnock
