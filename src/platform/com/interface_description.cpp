/*
 * Finds the members of a described interface by name or number, answers name requests for
 * IDispatch, and hands out type information objects. A TypeInfo only refers to its description and
 * forwards to the same free dispatch functions that other callers use. createTypeInfo makes a new
 * object for each request until keepTypeInfo switches on a cache, which the whole process shares
 * under one lock.
 */
#include "platform/com/interface_description.h"

#include <algorithm>
#include <map>
#include <mutex>

#include "platform/com/command_target.h"

namespace varnock {

namespace {

char16_t lowered(char16_t letter) {
    return letter >= u'A' && letter <= u'Z' ? static_cast<char16_t>(letter + (u'a' - u'A')) : letter;
}

// Ignores the case of ASCII letters only, because all names in the tables are ASCII.
bool sameName(TextView a, TextView b) {
    return std::equal(a.begin(), a.end(), b.begin(), b.end(),
                      [](char16_t x, char16_t y) { return lowered(x) == lowered(y); });
}

class TypeInfo : public Implements<CCmdTarget, ITypeInfo> {
public:
    explicit TypeInfo(const InterfaceDescription& interface) : interface_(interface) {}

    const InterfaceDescription& Describe() override { return interface_; }
    HRESULT GetIDsOfNames(const char16_t* const* names, ULONG count, DISPID* ids) override {
        return dispatchGetIDsOfNames(interface_, names, count, ids);
    }
    HRESULT Invoke(IUnknown* object, DISPID id, WORD flags, DISPPARAMS* arguments, VARIANT* result,
                   EXCEPINFO* exception, ULONG* argumentError) override {
        if (!object || !arguments) return E_POINTER;
        return dispatchInvoke(interface_, object, id, userDefaultLocale, flags, *arguments, result, exception,
                              argumentError);
    }

private:
    // Refers to the description without copying it, so the description must outlive this object.
    const InterfaceDescription& interface_;
};

struct KeptTypeInfo {
    std::mutex lock;
    bool isOn = false;
    std::map<const InterfaceDescription*, CountedPtr<ITypeInfo>> known;
};

// The cache is never deleted, so no static destructor releases type information while the process
// ends.
KeptTypeInfo& keptTypeInfo() {
    static auto* kept = new KeptTypeInfo;
    return *kept;
}

}  // namespace

const MemberDescription* InterfaceDescription::find(TextView wanted) const noexcept {
    const auto found = std::find_if(members.begin(), members.end(), [&](const MemberDescription& member) {
        return sameName(member.name, wanted);
    });
    return found == members.end() ? nullptr : &*found;
}

// Members can share a number and differ in kind, so the first one with this id and at least one
// bit of `kinds` is taken.
const MemberDescription* InterfaceDescription::find(DISPID wanted, WORD kinds) const noexcept {
    for (const MemberDescription& member : members) {
        if (member.id == wanted && (member.kind & kinds)) return &member;
    }
    return nullptr;
}

HRESULT dispatchGetIDsOfNames(const InterfaceDescription& interface, const char16_t* const* names,
                              ULONG count, DISPID* ids) noexcept {
    if (!names || !ids || !count) return E_INVALIDARG;
    // Set all ids first, so that names not found or not reached read DISPID_UNKNOWN. With an
    // unknown member name and `count` 3, all three stay that way.
    std::fill_n(ids, count, DISPID_UNKNOWN);
    const MemberDescription* member = interface.find(TextView(names[0]));
    if (!member) return DISP_E_UNKNOWNNAME;
    ids[0] = member->id;
    HRESULT result = S_OK;
    // The names after the first belong to parameters of that member. An unknown one doesn't end
    // the loop, so the caller still gets the ids of the others.
    for (ULONG i = 1; i < count; ++i) {
        const auto& parameters = member->parameters;
        const auto found =
            std::find_if(parameters.begin(), parameters.end(),
                         [&](const ParameterDescription& p) { return sameName(p.name, names[i]); });
        if (found == parameters.end()) {
            result = DISP_E_UNKNOWNNAME;
        } else {
            // A parameter's id is its position from 0: for parameters (Left, Top), "top" gives 1.
            ids[i] = static_cast<DISPID>(found - parameters.begin());
        }
    }
    return result;
}

CountedPtr<ITypeInfo> createTypeInfo(const InterfaceDescription& interface) noexcept {
    try {
        KeptTypeInfo& kept = keptTypeInfo();
        const std::lock_guard hold(kept.lock);
        if (!kept.isOn) return CountedPtr<ITypeInfo>(new TypeInfo(interface));
        // The key is the description's address. This adds an empty entry if there is none; should
        // creating the object then fail, the entry stays empty and the next request tries again.
        CountedPtr<ITypeInfo>& known = kept.known[&interface];
        if (!known) known = CountedPtr<ITypeInfo>(new TypeInfo(interface));
        return known;
    } catch (const std::bad_alloc&) {
        return {};
    }
}

void keepTypeInfo(bool keep) noexcept {
    KeptTypeInfo& kept = keptTypeInfo();
    const std::lock_guard hold(kept.lock);
    kept.isOn = keep;
    // Drops only the references of the cache. Objects that callers still hold live on.
    if (!keep) kept.known.clear();
}

}  // namespace varnock
