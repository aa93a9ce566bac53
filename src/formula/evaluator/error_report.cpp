// Errors of running formulas, with the values of fields, variables and expressions when the error occurred.
#include <algorithm>
#include <utility>

#include "fields/definitions/formula_field_base.h"
#include "formula/evaluator/run.h"
#include "formula/evaluator/value_text.h"

namespace varnock {

namespace {

constexpr TextView nullText = u"<null>";
constexpr TextView hiddenText = u"***";

class Reporting {
public:
    explicit Reporting(bool& flag) noexcept : flag_(flag) { flag_ = true; }
    ~Reporting() { flag_ = false; }
    Reporting(const Reporting&) = delete;
    Reporting& operator=(const Reporting&) = delete;

private:
    bool& flag_;
};

CString textOf(const FLValue& value) {
    return value.isNone() ? CString(nullText) : toFormulaText(value);
}

}  // namespace

bool FLEvaluator::Run::raiseError(ErrorNumber error) {
    return raiseError(error, {});
}

bool FLEvaluator::Run::raiseError(ErrorNumber error, const CString& detail) {
    return raiseErrorAt(error, detail, source_);
}

bool FLEvaluator::Run::raiseErrorAt(ErrorNumber error, const CString& detail, FLValue::Source source) {
    if (!error) return false;
    const ErrorNumber earlier = std::exchange(lastError_, error);
    // Keeps only the number of an error that occurs while `collectValues` reads the values that describe
    // another error, because describing each error could cause the next one.
    if (evaluator_.isReporting_) return false;
    const CZErrorInfoPtr cause = earlier ? ensureCurrentError(earlier) : CZErrorInfoPtr();
    std::vector<FLErrorValueItem> items;
    {
        const Reporting reporting(evaluator_.isReporting_);
        items = collectValues();
    }
    const CZErrorInfoPtr info = createFormulaError(error, formula_, source.start, source.end, cause, detail);
    if (auto* formulaError = objectCast<FLFormulaErrorInfo>(info.get())) {
        for (FLErrorValueItem& item : items) formulaError->addValueItem(std::move(item));
    }
    setCurrentError(info).ignore();
    return false;
}

bool FLEvaluator::Run::raiseOutsideError(ErrorNumber error) {
    const CZErrorInfoPtr own = getCurrentError();
    if (own && own->code() == error) lastError_ = error;
    return raiseError(error);
}

std::vector<FLErrorValueItem> FLEvaluator::Run::collectValues() {
    using Kind = FLErrorValueItem::Kind;
    std::vector<FLErrorValueItem> items;
    if (!formula_) return items;
    // Hides the values that a secret formula uses, because they could reveal the secret.
    const bool hidesValues = formula_->isSecret();
    const auto shown = [hidesValues](CString text) {
        return hidesValues ? CString(hiddenText) : std::move(text);
    };

    // Leaves out the fields while the formula is being compiled: its list of fields is still that of its old
    // text.
    const std::size_t fieldCount = formula_->isCompiled() ? formula_->getUsedFieldCount() : 0;
    for (std::size_t i = 0; i < fieldCount; ++i) {
        const RDFieldDefinition* field = formula_->getUsedField(i);
        if (!field || field->getKind() == FieldKind::customFunction) continue;
        FLValue value;
        if (readField(RecordPlace::current, *field, value)) value = FLValue();
        items.push_back({field->getFormulaForm(), shown(textOf(value)), Kind::field});
    }
    for (const FLFormulaVariable* variable : formula_->variables()) {
        const FLFormulaVariableValue* holder = variables_ ? variables_->findValue(*variable) : nullptr;
        FLValue value;
        if (holder) value = holder->value.isNone() ? initialValue(variable->type()) : holder->value;
        items.push_back({variable->name(), shown(textOf(value)), Kind::variable});
    }
    for (const FLValue* value = top_; value-- != frame_.base && frame_.base;) {
        const FLValue::Source source = value->source();
        CString name = formula_->text().mid(source.start, source.end - source.start);
        CString text = textOf(*value);
        const bool isListed = std::ranges::any_of(items, [&](const auto& item) { return item.name == name; });
        if (name.empty() || name == text || isListed) continue;
        items.push_back({std::move(name), shown(std::move(text)), Kind::expression});
    }
    return items;
}

}  // namespace varnock
