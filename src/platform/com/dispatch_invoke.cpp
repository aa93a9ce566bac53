/*
 * Carries out a host's call by name or number on a described member. dispatchInvoke finds the
 * member, lets ArgumentBinder turn the host's arguments into one value per parameter, adds the
 * address for the result, and calls the member. Afterwards it either turns the thread's error
 * information into an exception for the host, or writes changed arguments back and hands over the
 * result. The binder's values mostly borrow: what had to be converted or created is owned by a
 * parallel array that lives until the call is finished.
 */
#include <array>

#include "platform/com/error_info.h"
#include "platform/com/field_name.h"
#include "platform/com/interface_description.h"

namespace varnock {

namespace {

// The binder's arrays have fixed sizes, so a member's description must not have more parameters
// than this.
constexpr std::size_t maxArguments = 16;

// Follows one level of reference, from an argument that refers to a host's VARIANT to that
// variable.
const VARIANT& followVariantReference(const VARIANT& value) noexcept {
    const bool leads = value.vt == (VT_BYREF | VT_VARIANT) && value.reference;
    return leads ? *static_cast<const VARIANT*>(value.reference) : value;
}

bool isObjectType(VARTYPE type) noexcept {
    return type == VT_DISPATCH || type == VT_UNKNOWN;
}

// Assigns a host's arguments to a member's parameters, and converts them to the parameters' types.
class ArgumentBinder {
public:
    // Keeps references to the description and the arguments, so both must outlive the binder.
    ArgumentBinder(const MemberDescription& member, const DISPPARAMS& given, LCID locale)
        : member_(member), given_(given), locale_(locale) {}

    // First finds the argument for each parameter, then converts them in the order of the
    // parameters. A null entry in `places` means that the host gave no argument.
    HRESULT bind(ULONG* argumentError) noexcept {
        const std::size_t wanted = member_.parameters.size();
        if (given_.namedCount > given_.count) return E_INVALIDARG;
        if (given_.count > wanted) return DISP_E_BADPARAMCOUNT;
        std::array<const VARIANT*, maxArguments> places{};
        const ULONG positional = given_.count - given_.namedCount;
        // Positional arguments are at the end of the array in reverse. With 3 arguments of which 1
        // is named, parameter 0 gets arguments[2] and parameter 1 gets arguments[1].
        for (ULONG i = 0; i < positional; ++i) places[i] = &given_.arguments[given_.count - 1 - i];
        for (ULONG i = 0; i < given_.namedCount; ++i) {
            const DISPID id = given_.named[i];
            // The new value of a property belongs to the last parameter, whatever the number of
            // indexes before it. Other negative ids become huge positions, which the next check
            // refuses.
            const std::size_t position = id == DISPID_PROPERTYPUT ? wanted - 1 : static_cast<std::size_t>(id);
            // An occupied place means that two arguments were given for the same parameter.
            if (position >= wanted || places[position]) {
                reportArgument(&given_.arguments[i], argumentError);
                return DISP_E_PARAMNOTFOUND;
            }
            places[position] = &given_.arguments[i];
        }
        for (std::size_t i = 0; i < wanted; ++i) {
            const HRESULT result = bindOne(i, places[i]);
            if (failed(result)) {
                // A parameter without an argument has no index in the host's array that could be
                // reported.
                if (places[i]) reportArgument(places[i], argumentError);
                return result;
            }
        }
        return S_OK;
    }

    VARIANT* values() noexcept { return values_.data(); }

    // Copies the values written by the member to the host's variables.
    void writeBack() noexcept {
        for (std::size_t i = 0; i < member_.parameters.size(); ++i) {
            if (targets_[i]) storeAt(*targets_[i], owned_[i]);
        }
    }

private:
    // Moves the value to the host's variable, whose old value is freed.
    static void storeAt(const VARIANT& target, Variant& value) noexcept {
        if (target.vt == (VT_BYREF | VT_VARIANT)) {
            VARIANT& variable = *static_cast<VARIANT*>(target.reference);
            variantClear(variable);
            variable = value.detach();
            return;
        }
        // Takes over the old bytes together with their type, so that a text or object in the
        // host's variable is freed when `former` goes out of scope.
        Variant former;
        former.vt = target.vt & ~VT_BYREF;
        const ULONG size = storedSize(former.vt);
        std::memcpy(&former.ui8, target.reference, size);
        std::memcpy(target.reference, &value.ui8, size);
        // The host's variable owns the value now, so it must not be freed here as well.
        value.vt = VT_EMPTY;
    }

    void reportArgument(const VARIANT* argument, ULONG* argumentError) const noexcept {
        // The index refers to the host's array, in its reverse order: the first of 3 positional
        // arguments is reported as 2.
        if (argumentError) *argumentError = static_cast<ULONG>(argument - given_.arguments);
    }

    HRESULT bindOne(std::size_t index, const VARIANT* argument) noexcept {
        const ParameterDescription& parameter = member_.parameters[index];
        VARIANT& value = values_[index];
        variantInit(value);
        if (parameter.passing == ParameterPassing::inOut || parameter.passing == ParameterPassing::out) {
            return bindReference(index, argument);
        }
        const VARTYPE type = parameter.type.type;
        // A host can also skip a parameter by passing the marker for a missing argument. A VARIANT
        // parameter receives that marker unchanged, so that the member can test for it.
        if (!argument || (type != VT_VARIANT && isMissing(*argument))) {
            if (parameter.passing != ParameterPassing::optional) return DISP_E_PARAMNOTOPTIONAL;
            if (type == VT_VARIANT) {
                value = Variant::missing().detach();
            } else {
                value.i4 = parameter.defaultValue;
            }
            return S_OK;
        }
        const VARIANT& source = followVariantReference(*argument);
        // No conversion is needed, so the value is a plain copy that still belongs to the host.
        // Objects are the exception, because the member needs a pointer to the exact interface.
        if (type == VT_VARIANT || source.vt == type) {
            value = source;
            return isObjectType(type) ? bindObject(parameter.type, source, index) : S_OK;
        }
        if (isObjectType(type)) return bindObject(parameter.type, source, index);
        const HRESULT result = variantChangeType(owned_[index], source, 0, type, locale_);
        // Only borrows the converted value, which `owned_` frees with the binder.
        value = owned_[index];
        return result;
    }

    // Sets the value to a pointer to the interface that the parameter asks for. An empty argument
    // or a null object gives a null pointer.
    HRESULT bindObject(const TypeDescription& type, const VARIANT& source, std::size_t index) noexcept {
        Variant object;
        HRESULT result = variantCopyIndirect(object, source);
        if (failed(result)) return result;
        VARIANT& value = values_[index];
        value.reference = nullptr;
        if (object.vt == VT_EMPTY) return S_OK;
        // Wraps a text in an object, because hosts can pass a field by its name to a parameter that accepts
        // any object.
        if (object.vt == VT_BSTR && type.type == VT_DISPATCH && !type.interface) {
            object = Variant(createFieldName(object.textView()).get());
            if (!object.dispatch) return E_OUTOFMEMORY;
        }
        if (!isObjectType(object.vt)) return DISP_E_TYPEMISMATCH;
        if (!object.unknown) return S_OK;
        // Without a described interface, the general one for the parameter's type is enough.
        const IID& wanted = type.interface             ? *type.interface->id
                            : type.type == VT_DISPATCH ? IDispatch::iid
                                                       : IUnknown::iid;
        void* found = nullptr;
        result = object.unknown->QueryInterface(wanted, &found);
        if (failed(result)) return DISP_E_TYPEMISMATCH;
        // Keeps the reference from QueryInterface, which is released with the binder. It also
        // keeps alive an object that was created above for a text.
        owned_[index].vt = VT_UNKNOWN;
        owned_[index].unknown = static_cast<IUnknown*>(found);
        value.reference = found;
        return S_OK;
    }

    // Binds an argument by reference. An `inOut` parameter refers directly to the host's variable if the
    // types match, otherwise to a new variable, whose value `writeBack` moves to the host's. An `out`
    // parameter always refers to a new variable, because members write to it without freeing the old value.
    HRESULT bindReference(std::size_t index, const VARIANT* argument) noexcept {
        const ParameterDescription& parameter = member_.parameters[index];
        const VARTYPE type = parameter.type.type;
        VARIANT& value = values_[index];
        const bool isHosts = argument && argument->vt == (VT_BYREF | type) && argument->reference;
        if (isHosts && parameter.passing == ParameterPassing::inOut) {
            value.reference = argument->reference;
            return S_OK;
        }
        Variant& own = owned_[index];
        // Only an `inOut` parameter starts with the host's value; for `out` the old value is
        // neither read nor converted.
        if (argument && parameter.passing == ParameterPassing::inOut) {
            const HRESULT result =
                type == VT_VARIANT
                    ? variantCopy(own, *argument)
                    : variantChangeType(own, followVariantReference(*argument), 0, type, locale_);
            if (failed(result)) return result;
        }
        const bool isVariable = argument && argument->vt == (VT_BYREF | VT_VARIANT) && argument->reference;
        // Without such a variable there is no target, and writeBack leaves the argument alone. For
        // example, a constant passed to an `inOut` parameter is converted, but the member's change
        // to it is dropped.
        if (isHosts || isVariable) targets_[index] = argument;
        if (type == VT_VARIANT) {
            value.reference = static_cast<VARIANT*>(&own);
        } else {
            // The member writes only the bare value, so the type must already be set for writeBack
            // and for freeing.
            own.vt = type;
            value.reference = &own.ui8;
        }
        return S_OK;
    }

    const MemberDescription& member_;
    const DISPPARAMS& given_;
    LCID locale_;
    // One more element than arguments, for the result's address.
    std::array<VARIANT, maxArguments + 1> values_;
    std::array<Variant, maxArguments> owned_;
    std::array<const VARIANT*, maxArguments> targets_{};
};

void fillException(IErrorInfo& info, HRESULT failure, EXCEPINFO& exception) noexcept {
    // Overwrites the structure without freeing its old texts, so it may be uninitialized.
    exception = {};
    info.GetSource(&exception.source);
    info.GetDescription(&exception.description);
    info.GetHelpFile(&exception.helpFile);
    info.GetHelpContext(&exception.helpContext);
    exception.result = failure;
}

}  // namespace

HRESULT dispatchInvoke(const InterfaceDescription& interface, IUnknown* object, DISPID id, LCID locale,
                       WORD flags, const DISPPARAMS& arguments, VARIANT* result, EXCEPINFO* exception,
                       ULONG* argumentError) noexcept {
    const MemberDescription* member = interface.find(id, flags);
    if (!member || !member->call) return DISP_E_MEMBERNOTFOUND;

    // In "report.Sections(1)", the getter has no parameters, so the argument is for the default member of the
    // collection that the getter returns.
    const bool forDefaultMember = member->kind == DISPATCH_PROPERTYGET && member->parameters.empty() &&
                                  arguments.count && isObjectType(member->result.type);
    // Must outlive the binder, which keeps a reference to it.
    const DISPPARAMS none;
    ArgumentBinder binder(*member, forDefaultMember ? none : arguments, locale);
    HRESULT status = binder.bind(argumentError);
    if (failed(status)) return status;

    Variant answer;
    if (member->result.type != VT_EMPTY) {
        const bool isVariant = member->result.type == VT_VARIANT;
        // The member writes the bare value at the address that follows its parameters, so the type
        // is set in advance. A member that returns a VARIANT writes the type itself.
        if (!isVariant) answer.vt = member->result.type;
        binder.values()[member->parameters.size()].reference =
            isVariant ? static_cast<void*>(&answer) : &answer.ui8;
    }
    // Removes information from an earlier call, which would otherwise be taken for this call's if
    // the member fails without leaving any.
    setErrorInfo(nullptr);
    status = member->call(object, binder.values());
    if (failed(status)) {
        const CountedPtr<IErrorInfo> info = getErrorInfo();
        // Without information the host gets the member's own code. Otherwise it gets
        // DISP_E_EXCEPTION, and the member's code is in the exception's `result`.
        if (!info) return status;
        if (exception) fillException(*info, status, *exception);
        return DISP_E_EXCEPTION;
    }
    // Done only after success, so a failed call doesn't change the variables that are written
    // through `targets_`.
    binder.writeBack();
    if (forDefaultMember) {
        // Passes the host's original arguments on, so their order and any reported index remain
        // valid for the second call.
        const CountedPtr<IDispatch> target = queryInterface<IDispatch>(answer.unknown);
        if (!target) return DISP_E_BADPARAMCOUNT;
        DISPPARAMS rest = arguments;
        return target->Invoke(DISPID_VALUE, IID(), locale, flags, &rest, result, exception, argumentError);
    }
    // Overwrites the host's variable without freeing it, because it may be uninitialized.
    if (result) *result = answer.detach();
    return S_OK;
}

}  // namespace varnock
