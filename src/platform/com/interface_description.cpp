#include "platform/com/interface_description.h"

#include "platform/com/command_target.h"

namespace varnock {

namespace {

char16_t lowered(char16_t letter) {
    return letter >= u'A' && letter <= u'Z' ? static_cast<char16_t>(letter + (u'a' - u'A')) : letter;
}

// All names of the tables are ASCII.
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
    const InterfaceDescription& interface_;
};

}  // namespace

const MemberDescription* InterfaceDescription::find(TextView wanted) const noexcept {
    const auto found = std::find_if(members.begin(), members.end(), [&](const MemberDescription& member) {
        return sameName(member.name, wanted);
    });
    return found == members.end() ? nullptr : &*found;
}

const MemberDescription* InterfaceDescription::find(DISPID wanted, WORD kinds) const noexcept {
    for (const MemberDescription& member : members) {
        if (member.id == wanted && (member.kind & kinds)) return &member;
    }
    return nullptr;
}

HRESULT dispatchGetIDsOfNames(const InterfaceDescription& interface, const char16_t* const* names,
                              ULONG count, DISPID* ids) noexcept {
    if (!names || !ids || !count) return E_INVALIDARG;
    std::fill_n(ids, count, DISPID_UNKNOWN);
    const MemberDescription* member = interface.find(TextView(names[0]));
    if (!member) return DISP_E_UNKNOWNNAME;
    ids[0] = member->id;
    HRESULT result = S_OK;
    for (ULONG i = 1; i < count; ++i) {
        const auto& parameters = member->parameters;
        const auto found =
            std::find_if(parameters.begin(), parameters.end(),
                         [&](const ParameterDescription& p) { return sameName(p.name, names[i]); });
        if (found == parameters.end()) {
            result = DISP_E_UNKNOWNNAME;
        } else {
            ids[i] = static_cast<DISPID>(found - parameters.begin());
        }
    }
    return result;
}

CountedPtr<ITypeInfo> createTypeInfo(const InterfaceDescription& interface) noexcept {
    try {
        return CountedPtr<ITypeInfo>(new TypeInfo(interface));
    } catch (const std::bad_alloc&) {
        return {};
    }
}

}  // namespace varnock
