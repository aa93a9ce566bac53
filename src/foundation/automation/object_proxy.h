// Model objects, and the automation objects through which hosts use them: their proxies.
#pragma once

#include <new>

#include "foundation/automation/dual_object.h"
#include "foundation/objects/dependants.h"

namespace varnock {

class CZObjectWithProxy;

// The model object owns its proxy. If hosts still hold the proxy when the model object is deleted, it lives
// until their last release.
class CZProxy : public CZDualObject {
    VARNOCK_RUNTIME_CLASS(CZProxy)

    explicit CZProxy(CZObjectWithProxy& modelObject);

    // Null once the model object has been deleted; every member then returns E_POINTER.
    CZObjectWithProxy* getModelObject() const noexcept { return modelObject_; }

    bool deleteOnFinalRelease() const override { return !modelObject_; }
    OwnerDocument* getOwnerDocument() const override { return document_; }

protected:
    // Called before the model object is deleted: the proxy must release all that it keeps of the model.
    virtual void onModelObjectEnding() noexcept {}

private:
    friend class CZObjectWithProxy;
    OwnerDocument* document_;
    CZObjectWithProxy* modelObject_;
};

class CZObjectWithProxy : public CZObjectWithDependencies {
    VARNOCK_RUNTIME_CLASS(CZObjectWithProxy)

    CZObjectWithProxy() = default;
    // A copy gets its own proxy.
    CZObjectWithProxy(const CZObjectWithProxy& other) : CZObjectWithDependencies(other) {}
    CZObjectWithProxy& operator=(const CZObjectWithProxy&) { return *this; }
    ~CZObjectWithProxy() override;
    // Disconnects the proxy before any destructor runs. Otherwise, hosts that a destructor notifies could use
    // the partly deleted object.
    static void operator delete(CZObjectWithProxy* object, std::destroying_delete_t) noexcept;
    // The ordinary operators, which must be declared next to a destroying `delete`.
    static void* operator new(std::size_t size);
    static void operator delete(void* block) noexcept;

    virtual OwnerDocument* getDocument() const = 0;
    // Creates the proxy registered for the object's class or its nearest base class (see ProxyRegistration);
    // null if none is registered.
    virtual std::unique_ptr<CZProxy> createProxy();

    // Returns the proxy, which the first call creates; null if that fails.
    CZProxy* getProxy();
    // Null if the proxy hasn't been created yet.
    CZProxy* existingProxy() const noexcept { return proxy_; }
    // Returns E_OUTOFMEMORY if no proxy can be created.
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

// Registers a proxy class for a model class, because the model can't include the higher folder that has its
// proxies:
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

// Returns the model object behind an interface that a host passes in; null if there is none.
CZObjectWithProxy* getModelObjectFromUnknown(IUnknown* unknown);

}  // namespace varnock
