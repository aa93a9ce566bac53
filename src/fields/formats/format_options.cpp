/*
 * Packs flags into masks and compares sets of format options for merging. The comparisons look
 * first at the option masks, which tell what each set defines, and go through the option table
 * only if both sets define the bit. The base class holds no formulas, so its setter and getter do
 * nothing until a derived class overrides them.
 */
#include "fields/formats/format_options.h"

namespace varnock {

VARNOCK_CLASS_RECORD(RDFormatOptionsBase, CZObject)

DWORD maskOf(std::initializer_list<std::pair<DWORD, bool>> bits) noexcept {
    DWORD mask = 0;
    for (const auto& [bit, isSet] : bits) mask |= isSet ? bit : 0;
    return mask;
}

BYTE packFlags(std::initializer_list<bool> flags) noexcept {
    DWORD packed = 0, bit = 1;
    for (const bool flag : flags) {
        packed |= flag ? bit : 0;
        bit <<= 1;
    }
    // The flags true, false, true give 1 + 4 = 5. Flags after the eighth are lost in the cast.
    return static_cast<BYTE>(packed);
}

bool FormatOption::isDifferent(const RDFormatOptionsBase& a, const RDFormatOptionsBase& b) const {
    return text ? text(a) != text(b) : number(a) != number(b);
}

bool RDFormatOptionsBase::isOptionDifferent(DWORD bit, const RDFormatOptionsBase& other) const {
    if (!(optionMask_ & bit)) return false;
    return !(other.optionMask_ & bit) || isOptionValueDifferent(bit, other);
}

bool RDFormatOptionsBase::isOptionOverridden(DWORD bit, const RDFormatOptionsBase& other) const {
    if (!(other.optionMask_ & bit)) return false;
    return !(optionMask_ & bit) || isOptionValueDifferent(bit, other);
}

bool RDFormatOptionsBase::isOptionValueDifferent(DWORD bit, const RDFormatOptionsBase& other) const {
    for (const FormatOption& option : options()) {
        // Options that share a bit count as one: a single different value is enough.
        if ((option.bit & bit) && option.isDifferent(*this, other)) return true;
    }
    return false;
}

bool RDFormatOptionsBase::clearOptionIfDifferent(DWORD bit, const RDFormatOptionsBase& other) {
    if (!isOptionDifferent(bit, other)) return false;
    // Only the bit goes; the option's value stays in its member.
    optionMask_ &= ~bit;
    return true;
}

void RDFormatOptionsBase::setConditionFormula(RDFormulaFieldDefinition*, ConditionId) {}

RDFormulaFieldDefinition* RDFormatOptionsBase::getConditionFormula(ConditionId) const {
    return nullptr;
}

ErrorNumber RDFormatOptionsBase::loadArchive(CArchive& archive) {
    ArchiveFields fields(archive, CZObject::loadArchive(archive));
    // The version comes before the fields of derived classes, so it has to be read here.
    fields.version();
    return fields.error();
}

}  // namespace varnock
