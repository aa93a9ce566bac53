#include "foundation/buffers/compression_module.h"

#include "foundation/errors/error_chain.h"
#include "foundation/errors/machine_failures.h"
#include "foundation/files/file_finder.h"
#include "foundation/modules/dll.h"
#include "foundation/threads/conditional_lock.h"

namespace varnock {

namespace {

class CZImplodeDLL : public CZDLL {
public:
    using CZDLL::CZDLL;

    template <class Entry>
    Entry* entry(const char* name) const {
        return module().entry<Entry>(name);
    }
};

struct CompressionModule {
    CCriticalSection lock;
    std::unique_ptr<CZImplodeDLL> module;
};

CompressionModule& compression() {
    // Never deleted, because threads may still compress while the process ends.
    static auto* state = new CompressionModule;
    return *state;
}

CString findCompressionModule() {
    CZFileFinder finder;
    CString path;
    if (finder.initForModules(u"implode.dll")) return {};
    // Clears the error, because a missing module isn't a failure yet: the next call searches again.
    if (finder.findNext(path) == errors::noMoreFiles) clearCurrentError();
    return path;
}

template <class Entry, class... Arguments>
unsigned callEntry(const char* name, Arguments... arguments) {
    const CZImplodeDLL* module = compression().module.get();
    Entry* entry = module ? module->entry<Entry>(name) : nullptr;
    return entry ? entry(arguments...) : noCompressionModule;
}

}  // namespace

bool loadCompressionLibrary() {
    CompressionModule& state = compression();
    const CZConditionalLock hold(state.lock);
    if (!state.module) {
        const CString path = findCompressionModule();
        if (path.empty()) return false;
        auto module = std::make_unique<CZImplodeDLL>(path);
        // Keeps a module that can't be used, so that it isn't tried again. After a failure such as too little
        // memory, the next call tries again.
        if (isFailureOfMachine(module->load())) return false;
        state.module = std::move(module);
    }
    return state.module->isLoaded();
}

void unloadCompressionLibrary() {
    CompressionModule& state = compression();
    const CZConditionalLock hold(state.lock);
    state.module.reset();
}

unsigned callImplode(CompressionRead* read, CompressionWrite* write, char* work, void* parameter,
                     const unsigned* type, const unsigned* dictionarySize) {
    return callEntry<ImplodeEntry>("implode", read, write, work, parameter, type, dictionarySize);
}

unsigned callExplode(CompressionRead* read, CompressionWrite* write, char* work, void* parameter) {
    return callEntry<ExplodeEntry>("explode", read, write, work, parameter);
}

}  // namespace varnock
