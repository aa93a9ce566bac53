#include "foundation/automation/object_proxy.h"

#include <mutex>
#include <new>
#include <unordered_map>

namespace varnock {

VARNOCK_CLASS_RECORD(CZProxy, CZDualObject)
VARNOCK_CLASS_RECORD(CZObjectWithProxy, CZObjectWithDependencies)

namespace {

struct ProxyFactories {
    std::mutex lock;
    std::unordered_map<const CRuntimeClass*, ProxyFactoryEntry::Factory> byModelClass;
};

ProxyFactories& proxyFactories() {
    // Never deleted, because modules may remove their registrations at any time while the process ends.
    static auto* factories = new ProxyFactories;
    return *factories;
}

}  // namespace

ProxyFactoryEntry::ProxyFactoryEntry(const CRuntimeClass& modelClass, Factory factory)
    : modelClass_(modelClass) {
    ProxyFactories& factories = proxyFactories();
    const std::lock_guard hold(factories.lock);
    factories.byModelClass[&modelClass] = factory;
}

ProxyFactoryEntry::~ProxyFactoryEntry() {
    ProxyFactories& factories = proxyFactories();
    const std::lock_guard hold(factories.lock);
    factories.byModelClass.erase(&modelClass_);
}

CZProxy::CZProxy(CZObjectWithProxy& modelObject)
    : document_(modelObject.getDocument()), modelObject_(&modelObject) {}

CZObjectWithProxy::~CZObjectWithProxy() {
    cutProxy();
}

void* CZObjectWithProxy::operator new(std::size_t size) {
    return CObject::operator new(size);
}

void CZObjectWithProxy::operator delete(void* block) noexcept {
    CObject::operator delete(block);
}

void CZObjectWithProxy::operator delete(CZObjectWithProxy* object, std::destroying_delete_t) noexcept {
    void* const block = dynamic_cast<void*>(object);
    object->cutProxy();
    object->~CZObjectWithProxy();
    CObject::operator delete(block);
}

void CZObjectWithProxy::cutProxy() noexcept {
    if (!proxy_) return;
    proxy_->onModelObjectEnding();
    CZProxy* const proxy = std::exchange(proxy_, nullptr);
    proxy->modelObject_ = nullptr;
    // If hosts still hold the proxy, their last release deletes it.
    if (proxy->referenceCount() == 0) delete proxy;
}

std::unique_ptr<CZProxy> CZObjectWithProxy::createProxy() {
    ProxyFactories& factories = proxyFactories();
    ProxyFactoryEntry::Factory factory = nullptr;
    {
        const std::lock_guard hold(factories.lock);
        for (const CRuntimeClass* record = &GetRuntimeClass(); record && !factory; record = record->base) {
            const auto found = factories.byModelClass.find(record);
            if (found != factories.byModelClass.end()) factory = found->second;
        }
    }
    return factory ? factory(*this) : nullptr;
}

CZProxy* CZObjectWithProxy::getProxy() {
    if (!proxy_) {
        try {
            proxy_ = createProxy().release();
        } catch (const std::bad_alloc&) {
            return nullptr;
        }
    }
    return proxy_;
}

HRESULT CZObjectWithProxy::queryProxyInterface(const IID& id, void** out) {
    *out = nullptr;
    CZProxy* const proxy = getProxy();
    return proxy ? proxy->externalQueryInterface(id, out) : E_OUTOFMEMORY;
}

IUnknown* CZObjectWithProxy::getProxyInterface(const IID& id, bool addReference) {
    CZProxy* const proxy = getProxy();
    return proxy ? proxy->getInterface(id, addReference) : nullptr;
}

IDispatch* CZObjectWithProxy::getProxyDispatch(bool addReference) {
    CZProxy* const proxy = getProxy();
    return proxy ? proxy->getIDispatch(addReference) : nullptr;
}

CZObjectWithProxy* getModelObjectFromUnknown(IUnknown* unknown) {
    const CZProxy* const proxy = objectCast<CZProxy>(getCZObjectFromUnknown(unknown));
    return proxy ? proxy->getModelObject() : nullptr;
}

}  // namespace varnock
