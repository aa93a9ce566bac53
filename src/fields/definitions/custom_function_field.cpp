/*
 * Keeps the descriptions and default values of a custom function's arguments matched to its
 * signature while its text changes. `info_` holds them by position, as they are stored;
 * `argumentInfo_` holds them by name and type, and keeps entries for arguments that have left the
 * signature. For a function with an owner, `setCompiledSignature` merges the old entries with the
 * new signature and writes the result to both. Loading and copying fill `info_` first and then ask
 * for the signature, which may compile the function.
 */
#include "fields/definitions/custom_function_field.h"

#include <algorithm>

#include "fields/definitions/field_records.h"
#include "fields/manager/field_manager.h"
#include "foundation/text/text_compare.h"

namespace varnock {

VARNOCK_CLASS_RECORD(RDCustomFunctionFieldDefinition, RDFormulaFieldDefinitionBase)

namespace {

constexpr RecordKind customFunctionRecord{.tag = 335, .width = LengthWidth::four};

// The type counts as well as the name: "Rate" and "rate" of one type are the same argument, but
// "rate" with another type is a new one.
bool isSameArgument(TextView name, FLType::Code type, const FLFunctionArgument& argument) {
    return type == argument.type && compareStringsNoCase(name, argument.name) == 0;
}

// Descriptions may be fewer than the arguments. With two descriptions, the argument at position 2
// gets empty texts.
FLFunctionArgumentInfo describe(std::size_t position, const FLFunctionArgument& argument,
                                const std::vector<RDArgumentDescription>& descriptions) {
    FLFunctionArgumentInfo info{static_cast<WORD>(position), argument.name, argument.type, {}, {}};
    if (position < descriptions.size()) {
        info.description = descriptions[position].description;
        info.defaultValues = descriptions[position].defaultValues;
    }
    return info;
}

}  // namespace

RDCustomFunctionFieldDefinition::RDCustomFunctionFieldDefinition(RDFieldManagerBase* owner,
                                                                 const CString& name)
    : RDFormulaFieldDefinitionBase(owner) {
    formulaKind_ = FormulaKind::customFunction;
    setName(name);
}

// A function without an owner isn't compiled, so the result is null until a signature is set.
// After a failure nothing is stored, and the next call tries again.
const FLFunctionSignature* RDCustomFunctionFieldDefinition::getCompiledSignature() {
    // Compiles the function to get its signature. Ignores the error, which is reported when the function is
    // compiled for other reasons.
    if (!compiledSignature_ && owner()) compile().ignore();
    return compiledSignature_.get();
}

void RDCustomFunctionFieldDefinition::setCompiledSignature(std::unique_ptr<FLFunctionSignature> signature) {
    compiledSignature_ = std::move(signature);
    // The signature must be stored before the merge, because the merge gets back to
    // `getCompiledSignature`, which would otherwise start to compile again.
    if (compiledSignature_ && owner()) mergeArgumentInfo(*compiledSignature_);
}

// Leaves `argumentInfo_` alone, because the next merge needs the former arguments to recognize
// moved and renamed ones.
void RDCustomFunctionFieldDefinition::discardCompiledCode() {
    RDFormulaFieldDefinitionBase::discardCompiledCode();
    compiledSignature_.reset();
}

// Expects the descriptions in the order of the signature's arguments. If there is no signature,
// only `info_` changes.
void RDCustomFunctionFieldDefinition::setArgumentDescriptions(
    std::vector<RDArgumentDescription> descriptions) {
    info_.argumentDescriptions = std::move(descriptions);
    syncArgumentInfo();
}

// Also finds arguments that are no longer in the signature, so the index can differ from the
// argument's position.
LONG RDCustomFunctionFieldDefinition::findArgumentInfo(const FLFunctionArgument& argument) const {
    const auto found = std::ranges::find_if(argumentInfo_, [&](const FLFunctionArgumentInfo& info) {
        return isSameArgument(info.name, info.type, argument);
    });
    return found == argumentInfo_.end() ? -1 : static_cast<LONG>(found - argumentInfo_.begin());
}

// Copies the descriptions from `info_` to `argumentInfo_`.
void RDCustomFunctionFieldDefinition::syncArgumentInfo() {
    const FLFunctionSignature* signature = getCompiledSignature();
    if (!signature) return;
    // Must be read before the loop, since the first `push_back` makes the list non-empty.
    const bool isFirst = argumentInfo_.empty();
    for (std::size_t i = 0; i < signature->arguments.size(); ++i) {
        const FLFunctionArgument& argument = signature->arguments[i];
        FLFunctionArgumentInfo info = describe(i, argument, info_.argumentDescriptions);
        if (isFirst) {
            argumentInfo_.push_back(std::move(info));
            continue;
        }
        const LONG known = findArgumentInfo(argument);
        // An unknown argument means that the list hasn't been merged with this signature. The
        // entries before it stay updated, the later ones stay as they were.
        if (known < 0) return;
        argumentInfo_[static_cast<std::size_t>(known)] = std::move(info);
    }
}

// Adapts the argument descriptions to a new signature. An argument keeps its description and default values
// if it has moved, was renamed at its position, or was removed earlier and added again.
void RDCustomFunctionFieldDefinition::mergeArgumentInfo(const FLFunctionSignature& signature) {
    const std::vector<FLFunctionArgument>& arguments = signature.arguments;
    std::vector<FLFunctionArgumentInfo> old;
    for (FLFunctionArgumentInfo& info : argumentInfo_) {
        // Copies the entry before its position is overwritten, because `renamedFrom` compares the
        // former positions. Entries left unmarked by the loop below are those of removed
        // arguments.
        if (info.position != FLFunctionArgumentInfo::notInSignature) old.push_back(info);
        info.position = FLFunctionArgumentInfo::notInSignature;
    }
    const bool wasEmpty = argumentInfo_.empty();
    // Stored descriptions have no argument names, so an equal count is the only sign that they
    // belong to these arguments.
    const bool fitsDescriptions = arguments.size() == info_.argumentDescriptions.size();

    // Finds the argument that stood at this position with the same type and whose name is gone
    // from the signature. If (a, b) becomes (a, c) with equal types, c takes over the description
    // of b. If (a, b) becomes (c, a), c gets nothing, because a has only moved.
    const auto renamedFrom = [&](std::size_t position) {
        return std::ranges::find_if(old, [&](const FLFunctionArgumentInfo& info) {
            return info.position == position && info.type == arguments[position].type &&
                   std::ranges::none_of(arguments, [&](const FLFunctionArgument& argument) {
                       return isSameArgument(info.name, info.type, argument);
                   });
        });
    };
    std::vector<RDArgumentDescription> descriptions;
    for (std::size_t i = 0; i < arguments.size(); ++i) {
        RDArgumentDescription description;
        const LONG known = findArgumentInfo(arguments[i]);
        if (known >= 0) {
            FLFunctionArgumentInfo& info = argumentInfo_[static_cast<std::size_t>(known)];
            info.position = static_cast<WORD>(i);
            description = {info.description, info.defaultValues};
        } else {
            // The first merge has no former arguments to compare with, so it takes the
            // descriptions from `info_` by position.
            if (wasEmpty) {
                if (fitsDescriptions) description = info_.argumentDescriptions[i];
            } else if (const auto before = renamedFrom(i); before != old.end()) {
                description = {before->description, before->defaultValues};
            }
            // Adds an entry even for a renamed argument. The entry with the old name stays, so
            // that changing the name back finds it.
            argumentInfo_.push_back({static_cast<WORD>(i), arguments[i].name, arguments[i].type,
                                     description.description, description.defaultValues});
        }
        descriptions.push_back(std::move(description));
    }
    // `info_` gets one description for each argument, in the new order, which drops those of
    // removed arguments there.
    setArgumentDescriptions(std::move(descriptions));
}

void RDCustomFunctionFieldDefinition::copyFrom(const RDCustomFunctionFieldDefinition& other) {
    if (this == &other) return;
    setFormulaText(other.text(), other.syntax());
    info_ = other.info_;
    // May compile the new text and rewrites entries, so `argumentInfo_` is assigned after it. That
    // assignment also brings the other function's entries for removed arguments.
    syncArgumentInfo();
    argumentInfo_ = other.argumentInfo_;
    signature_ = other.signature_ ? std::make_unique<FLFunctionSignature>(*other.signature_) : nullptr;
}

RDCustomFunctionFieldDefinition* RDCustomFunctionFieldDefinition::cloneCustomFunction() const {
    auto* manager = objectCast<RDFieldManager>(owner());
    RDCustomFunctionFieldDefinition* clone = nullptr;
    // A nonzero error from `createCustomFunction` ends the copy before `clone` is used.
    if (!manager || manager->createCustomFunction(storedName(), clone)) return nullptr;
    clone->copyFrom(*this);
    return clone;
}

void RDCustomFunctionFieldDefinition::update(CZObject* sender, DWORD hint1, WordParam hint2) {
    const auto* changed =
        hint1 == hint::textChanged ? objectCast<RDCustomFunctionFieldDefinition>(sender) : nullptr;
    // Looks for the sender among the used fields before the base class handles the change, so that
    // the result doesn't depend on what that does to them. For other hints `changed` is null and
    // the loop doesn't run.
    bool isUsed = false;
    for (std::size_t i = 0; changed && i < getUsedFieldCount(); ++i)
        isUsed = isUsed || getUsedField(i) == changed;
    RDFormulaFieldDefinitionBase::update(sender, hint1, hint2);
    // Notifies the formulas that call this function, so that they drop their code as well.
    if (isUsed && owner() && !owner()->defersCompiling()) notifyDependants(hint::textChanged);
}

// The order of the calls is the layout of the record. A record that ends after the base fields
// leaves `info_` as it is.
void RDCustomFunctionFieldDefinition::fields(RecordFields& record) {
    baseFields(record);
    record.whileBytesRemain();
    if (!record.more()) return;
    record.string(info_.repositoryReference);
    record.int32(info_.repositoryItemNumber);
    record.int16(info_.exposedInExperts);
    record.int16(info_.takenFromRepository);
    record.string(info_.category);
    record.string(info_.author);
    // Holds the place of a string that has no member here, so that the synopsis after it is read
    // from the right position.
    record.spareString();
    record.string(info_.synopsis);
    record.string(info_.helpText);
    std::vector<RDArgumentDescription>& arguments = info_.argumentDescriptions;
    record.list16(arguments, [&](RDArgumentDescription& argument) { record.string(argument.description); });
    record.int16(info_.madeInReport);
    // The default values follow in a second pass, with one list per argument and no count of their
    // own. For two arguments the order is two descriptions, the flag, then two lists, so the
    // descriptions must come first.
    for (RDArgumentDescription& argument : arguments) {
        record.list16(argument.defaultValues, [&](CString& text) { record.string(text); });
    }
}

RecordKind RDCustomFunctionFieldDefinition::recordKind() const {
    return customFunctionRecord;
}

ErrorNumber RDCustomFunctionFieldDefinition::load(TslvStream& stream) {
    if (ErrorNumber error = RDFieldDefinition::load(stream)) return error;
    // If no signature can be had, the loaded descriptions wait in `info_` for the first merge.
    syncArgumentInfo();
    return errors::none;
}

ErrorNumber RDCustomFunctionFieldDefinition::loadArchive(CArchive&) {
    return errors::notSupported;
}

ErrorNumber RDCustomFunctionFieldDefinition::writeDescription(TslvStream&) const {
    return errors::notSupported;
}

}  // namespace varnock
