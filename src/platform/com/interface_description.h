// Descriptions of automation interfaces: the names, numbers and types of their members, and how to call them.
// The tables are generated from the *.interfaces files; see docs/interfaces.md.
#pragma once

#include <span>

#include "platform/com/dispatch.h"

namespace varnock {

struct InterfaceDescription;

struct EnumerationDescription {
    struct Member {
        TextView name;
        LONG value;
    };
    TextView name;
    std::span<const Member> members;
};

// The type of a parameter or result. Enumerations are VT_I4, interfaces VT_DISPATCH or VT_UNKNOWN;
// `enumeration` or `interface` then describes them.
struct TypeDescription {
    VARTYPE type = VT_EMPTY;
    const EnumerationDescription* enumeration = nullptr;
    const InterfaceDescription* interface = nullptr;
};

enum class ParameterPassing : BYTE {
    in,
    optional,  // may be omitted: a variant is then marked as missing, other types get their default value
    inOut,     // by reference, read and written
    out,       // by reference, written
};

struct ParameterDescription {
    TextView name;
    TypeDescription type;
    ParameterPassing passing = ParameterPassing::in;
    LONG defaultValue = 0;
};

struct MemberDescription {
    DISPID id;
    TextView name;
    WORD kind;  // DISPATCH_METHOD, DISPATCH_PROPERTYGET ...
    WORD slot;
    std::span<const ParameterDescription> parameters;
    // VT_EMPTY for a member without a result.
    TypeDescription result;
    // Calls the member. The arguments have the described types; arguments by reference contain an address. If
    // the member has a result, an additional last argument contains the address for it. None for members that
    // only hosts implement.
    HRESULT (*call)(IUnknown* self, VARIANT* arguments);
};

enum class InterfaceKind : BYTE {
    custom,    // derived from IUnknown, called through slots only
    dual,      // called through slots, by name and by number
    dispatch,  // called by number only: events, which hosts implement
};

struct InterfaceDescription {
    TextView name;
    const IID* id;
    InterfaceKind kind;
    std::span<const MemberDescription> members;

    // None if there is no such member.
    const MemberDescription* find(TextView name) const noexcept;
    const MemberDescription* find(DISPID id, WORD kinds) const noexcept;
};

// A class that hosts know by name, with its default interface and the interface of its events.
struct CoclassDescription {
    TextView name;
    CLSID id;
    const InterfaceDescription* interface;
    const InterfaceDescription* events;
};

// The next two functions implement IDispatch for any described interface. Names are compared without regard
// to case.
HRESULT dispatchGetIDsOfNames(const InterfaceDescription& interface, const char16_t* const* names,
                              ULONG count, DISPID* ids) noexcept;
// `object` points to the described interface. If a member fails and leaves error information, fills
// `exception` and returns DISP_E_EXCEPTION. Returns any other failure unchanged.
HRESULT dispatchInvoke(const InterfaceDescription& interface, IUnknown* object, DISPID id, LCID locale,
                       WORD flags, const DISPPARAMS& arguments, VARIANT* result, EXCEPINFO* exception,
                       ULONG* argumentError) noexcept;

// The type information that hosts get from IDispatch::GetTypeInfo. Differs from the published interface of
// this name, so it has its own id.
class ITypeInfo : public IUnknown {
public:
    static constexpr IID iid{0x5D0B9C1E, 0x7A43, 0x4F26, {0x9E, 0x18, 0x3C, 0x61, 0xD2, 0x0F, 0x84, 0xB7}};

    virtual const InterfaceDescription& Describe() = 0;
    virtual HRESULT GetIDsOfNames(const char16_t* const* names, ULONG count, DISPID* ids) = 0;
    virtual HRESULT Invoke(IUnknown* object, DISPID id, WORD flags, DISPPARAMS* arguments, VARIANT* result,
                           EXCEPINFO* exception, ULONG* argumentError) = 0;
};

// None if memory is exhausted.
CountedPtr<ITypeInfo> createTypeInfo(const InterfaceDescription& interface) noexcept;
// Sets whether type information is cached for later requests.
void keepTypeInfo(bool keep) noexcept;

}  // namespace varnock
