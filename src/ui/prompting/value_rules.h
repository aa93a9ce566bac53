// What a user may enter for a parameter, and how its values are written for that.
#pragma once

#include "fields/definitions/parameter_settings.h"
#include "ui/prompting/edit_mask.h"

namespace varnock {

// A date, a time or both; what it lacks is 0.
struct PromptMoment {
    static PromptMoment of(ValueType type, const void* value);
    static PromptMoment now();
    ValueCopy asValue(ValueType type) const;
    friend auto operator<=>(const PromptMoment&, const PromptMoment&) = default;

    LONG day = 0;
    LONG seconds = 0;
};

class PromptValueRules {
public:
    struct Refusal {
        CString message;
        std::optional<LONG> position{};  // of the first character at fault; none when all of it is
    };

    PromptValueRules() = default;
    PromptValueRules(ValueType type, const ParameterOptions& options);

    ValueType type() const noexcept { return type_; }
    // Empty for a password.
    const EditMask& mask() const noexcept { return mask_; }
    bool isPassword() const noexcept { return isPassword_; }
    // The limits of a date or time: the parameter's own, or else the widest that a picker can show.
    PromptMoment earliest() const noexcept { return earliest_; }
    PromptMoment latest() const noexcept { return latest_; }
    // Or the nearest to it within the limits.
    ValueCopy presentMoment() const;

    // None for a text that is acceptable. A value that is given isn't read back from its text.
    std::optional<Refusal> validate(TextView text, ValueCopy value = {}) const;
    // Tells what kind of value is wanted.
    CString typeHint() const;
    // With all its decimals, and with the mask's literals.
    CString textOf(const void* value) const;

private:
    std::optional<Refusal> validateNumber(TextView text, const ValueCopy& value) const;
    std::optional<Refusal> validateString(TextView text) const;
    std::optional<Refusal> validateMoment(const ValueCopy& value) const;

    ValueType type_ = ValueType::none;
    EditMask mask_;
    bool isPassword_ = false;
    bool isLimited_ = false;
    double minimum_ = 0;
    double maximum_ = 0;
    PromptMoment earliest_;
    PromptMoment latest_;
    bool hasEarliest_ = false;
    bool hasLatest_ = false;
};

namespace prompt_message {
inline constexpr LONG valueRequired = 18050;
}

}  // namespace varnock
