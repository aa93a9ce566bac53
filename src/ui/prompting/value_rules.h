// The rules for what users may enter for a parameter, and for how its values are shown.
#pragma once

#include "fields/definitions/parameter_settings.h"
#include "ui/prompting/edit_mask.h"

namespace varnock {

// A date, a time or both. Missing parts are 0.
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
        std::optional<LONG> position{};  // of the first wrong character; none if the whole text is wrong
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
    // Returns the current moment, or the nearest to it within the limits.
    ValueCopy presentMoment() const;

    // Returns why the text is refused, or none if it is valid. If `value` is given, the text isn't parsed.
    std::optional<Refusal> validate(TextView text, ValueCopy value = {}) const;
    // Returns a message that tells which type of value is expected.
    CString typeHint() const;
    // Returns the value's text, with all decimals and with the mask's literals.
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
