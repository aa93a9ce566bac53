// Model objects that hosts see through an automation object, their proxy.
#pragma once

#include <new>

#include "foundation/automation/dual_object.h"
#include "foundation/objects/dependants.h"

namespace varnock {

class CZObjectWithProxy;

// Belongs to its model object as long as that lives, then to the hosts that still hold it.
class CZProxy : public CZDualObject {
    VARNOCK_RUNTIME_CLASS(CZProxy)

    explicit CZProxy(CZObjectWithProxy& modelObject);

    // None once the model object is gone; every member then answers E_POINTER.
    CZObjectWithProxy* getModelObject() const noexcept { return modelObject_; }

    bool deleteOnFinalRelease() const override { return !modelObject_; }
    OwnerDocument* getOwnerDocument() const override { return document_; }

protected:
    // The model object is about to go: what the proxy keeps of the model must go now.
    virtual void onModelObjectEnding() noexcept {}

private:
    friend class CZObjectWithProxy;
    OwnerDocument* document_;
    CZObjectWithProxy* modelObject_;
};

class CZObjectWithProxy : public CZObjectWithDependencies {
    VARNOCK_RUNTIME_CLASS(CZObjectWithProxy)

    CZObjectWithProxy() = default;
    // A copy makes a proxy of its own.
    CZObjectWithProxy(const CZObjectWithProxy& other) : CZObjectWithDependencies(other) {}
    CZObjectWithProxy& operator=(const CZObjectWithProxy&) { return *this; }
    ~CZObjectWithProxy() override;
    // Destructors tell hosts of what they give back, so the proxy is cut before the first of them runs.
    static void operator delete(CZObjectWithProxy* object, std::destroying_delete_t) noexcept;
    // The ordinary operators: a class with a destroying `delete` must have these two beside it.
    static void* operator new(std::size_t size);
    static void operator delete(void* block) noexcept;

    virtual OwnerDocument* getDocument() const = 0;
    // As registered for the object's class or its nearest base (see ProxyRegistration); none when there is
    // none.
    virtual std::unique_ptr<CZProxy> createProxy();

    // Made at the first request; none when it can't be made.
    CZProxy* getProxy();
    // None when nobody has asked yet.
    CZProxy* existingProxy() const noexcept { return proxy_; }
    // E_OUTOFMEMORY when no proxy can be made.
    HRESULT queryProxyInterface(const IID& id, void** out);
    template <class Interface>
    HRESULT queryProxyInterface(Interface** out) {
        void* found = nullptr;
        const HRESULT result = queryProxyInterface(Interface::iid, &found);
        *out = static_cast<Interface*>(found);
        return result;
    }
    IUnknown* getProxyInterface(const IID& id, bool addReference);
    IDispatch* getProxyDispatch(bool addReference);

private:
    void cutProxy() noexcept;

    CZProxy* proxy_ = nullptr;
};

// The folder that holds the proxies stands above the model, so each proxy class announces itself:
//   static const ProxyRegistration<RDArea, RDAreaProxy> registration;
class ProxyFactoryEntry {
public:
    using Factory = std::unique_ptr<CZProxy> (*)(CZObjectWithProxy& modelObject);

    ProxyFactoryEntry(const CRuntimeClass& modelClass, Factory factory);
    ~ProxyFactoryEntry();
    ProxyFactoryEntry(const ProxyFactoryEntry&) = delete;
    ProxyFactoryEntry& operator=(const ProxyFactoryEntry&) = delete;

private:
    const CRuntimeClass& modelClass_;
};

template <class Model, class Proxy>
class ProxyRegistration : ProxyFactoryEntry {
public:
    ProxyRegistration()
        : ProxyFactoryEntry(Model::runtimeClass,
                            [](CZObjectWithProxy& modelObject) -> std::unique_ptr<CZProxy> {
                                return std::make_unique<Proxy>(static_cast<Model&>(modelObject));
                            }) {}
};

// The model object behind an interface that a host hands in; none when there is none or it is gone.
CZObjectWithProxy* getModelObjectFromUnknown(IUnknown* unknown);

}  // namespace varnock
