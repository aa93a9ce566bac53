// The three kinds of objects that hosts get. Each combines a struct of members with a face, the generated
// class that implements the interface by calling them.
#pragma once

#include "automation/frame/member_frame.h"
#include "automation/frame/parents.h"
#include "foundation/automation/collection.h"

namespace varnock {

template <class Object, class... Arguments>
CountedPtr<Object> makeObject(Arguments&&... arguments) {
    return CountedPtr<Object>(new Object(std::forward<Arguments>(arguments)...));
}

// The automation object of a model object, which has only one. Register the class with a ProxyRegistration.
template <class Model, template <class, class> class Face, class Members, class Base = CZProxy>
class Proxy final : public Automates<Base, Face<Proxy<Model, Face, Members, Base>, Members>> {
public:
    explicit Proxy(Model& model) : Proxy::Automates(model) {}
    Model* subject() const noexcept { return static_cast<Model*>(this->getModelObject()); }
};

// An automation object that is created each time a host gets it. `Place` says what it represents (parents.h),
// and has the functions `subject` and `document`.
template <class Place, template <class, class> class Face, class Members>
class Wrapper final : public Automates<CZDualWrapperObject, Face<Wrapper<Place, Face, Members>, Members>>,
                      public Place {
public:
    explicit Wrapper(Place place) : Wrapper::Automates(place.document()), Place(std::move(place)) {}
};

struct CollectionMembers {
    static CountedPtr<CZCollection> _NewEnum(CZCollection* collection) { return collection->createCopy(); }
};

struct ReportCollectionMembers : CollectionMembers {
    static RDReportDocument* Parent(RDReportDefinition& report) { return report.document(); }
};

// A wrapper that hosts can enumerate. Uses its members `Count` and `Item`.
template <class Place, template <class, class> class Face, class Members>
class Collection final : public Automates<CZCollection, Face<Collection<Place, Face, Members>, Members>>,
                         public Place {
public:
    explicit Collection(Place place) : Collection::Automates(place.document()), Place(std::move(place)) {}

    CountedPtr<CZCollection> createCopy() const override {
        try {
            return makeObject<Collection>(static_cast<const Place&>(*this));
        } catch (...) {
            return nullptr;
        }
    }
    LONG getCount() const override {
        LONG count = 0;
        return succeeded(const_cast<Collection*>(this)->get_Count(&count)) ? count : -1;
    }
    CountedPtr<IDispatch> getItem(LONG index) override {
        const frame::Call call(*this, IEnumVARIANT::iid);
        const auto self = frame::selfOf<Collection>(*this);
        CountedPtr<IDispatch> item;
        try {
            if constexpr (requires { Members::Item(self, index); }) {
                frame::store(item.out(), Members::Item(self, index));
            } else {
                frame::store(item.out(), Members::Item(self, Argument(Variant(index))));
            }
        } catch (...) {
            // Called only to set the error's text, because the enumerator returns the same code for all
            // failures.
            call.failure();
        }
        return item;
    }
};

}  // namespace varnock
