// The part of the lexer for literals, field references and names, which both syntaxes share.
#include <cmath>

#include "fields/definitions/formula_field_base.h"
#include "fields/values/engine_number.h"
#include "formula/builtin_functions/function_names.h"
#include "formula/environment/formula_interface.h"
#include "formula/errors/evaluation_errors.h"
#include "formula/errors/formula_error.h"
#include "formula/function_libraries/manager_module.h"
#include "formula/lexer/keywords.h"
#include "formula/lexer/lexer.h"
#include "formula/lexer/moment_text.h"
#include "platform/text/characters.h"

namespace varnock {

namespace {

// This limits the collected characters, not the source text: a doubled quote counts as one.
constexpr LONG maxStringLiteralLength = 65534;
constexpr LONG maxDateTime = 254;
constexpr LONG maxFieldNameLength = 256;
constexpr LCID literalLocale = 1033;

}  // namespace

// Closes the token as invalid at the current position before the report. Its constant false lets
// `collectQuoted` pass it straight on.
bool FLLexer::failLiteral(ErrorNumber error) {
    endToken(FLNodeKind::invalid);
    return reportError(error);
}

// Expects `current_` on the opening quote. True only means that the length was in bounds:
// `current_` may then be the closing quote or a line feed, so callers must check which one ended
// the loop.
bool FLLexer::collectQuoted(char16_t quote, LONG longest, ErrorNumber tooLong) {
    advance();
    buffer_.clear();
    // A quote ends the text only if no second one follows. For `""""` the second quote sees the
    // third as lookahead, so one quote is stored and both are skipped; the fourth then closes the
    // literal.
    while (current_ != u'\n' && (current_ != quote || lookahead_ == quote)) {
        // Checked before the append, so a text of exactly `longest` characters still passes.
        if (buffer_.size() == static_cast<std::size_t>(longest)) return failLiteral(tooLong);
        buffer_ += current_;
        if (current_ == quote) advance();
        advance();
    }
    return true;
}

void FLLexer::readString() {
    // The closing quote must match the opening one, so the other kind can stand inside undoubled.
    const char16_t quote = current_;
    if (!collectQuoted(quote, maxStringLiteralLength, formulaErrors::stringTooLong)) return;
    if (current_ != quote) {
        failLiteral(quote == u'"' ? formulaErrors::doubleQuoteMissing : formulaErrors::singleQuoteMissing);
        return;
    }
    endTokenAfter(FLNodeKind::string);
    token_.type = FLType::string;
    token_.text = TextView(buffer_);
    token_.value = FLValue::string(token_.text);
}

void FLLexer::readDateTime() {
    if (!collectQuoted(u'#', maxDateTime, formulaErrors::dateTimeTooLong)) return;
    if (current_ != u'#') {
        failLiteral(formulaErrors::hashMissing);
        return;
    }
    // Steps past the closing `#` before the conversion, so that the token covers the whole literal
    // even when the conversion fails.
    advance();
    // Always uses the same locale, so that date literals don't depend on the user's settings.
    std::optional<FLValue> moment = readMomentText(buffer_, literalLocale);
    if (!moment) {
        failLiteral(formulaErrors::dateTimeNotUnderstood);
        return;
    }
    endToken(FLNodeKind::dateTime);
    token_.type = FLType::dateTime;
    token_.value = std::move(*moment);
}

void FLLexer::readField() {
    advance();
    buffer_.clear();
    // Unlike quotes, a closing brace can't be doubled, so the first one always ends the name.
    while (current_ != u'\n' && current_ != u'}') {
        if (buffer_.size() == static_cast<std::size_t>(maxFieldNameLength)) {
            failLiteral(formulaErrors::fieldNameTooLong);
            return;
        }
        buffer_ += current_;
        advance();
    }
    if (current_ != u'}') {
        failLiteral(formulaErrors::braceMissing);
        return;
    }
    advance();
    RDFieldDefinition* field = nullptr;
    // The lookup returns a true value on failure, hence the test without negation. The pointer is
    // checked as well, so a field token always has a field.
    if (environment_.findFieldByName(TextView(buffer_), field) || !field) {
        failLiteral(formulaErrors::fieldUnknown);
        return;
    }
    endToken(FLNodeKind::field);
    token_.field = field;
}

// Takes digits, at most one point and more digits, but no sign or exponent: `1.2.3` ends after
// `1.2`, and `1e5` after `1`.
void FLLexer::readNumber() {
    buffer_.clear();
    const auto collectDigits = [this] {
        for (; isAsciiDigit(current_); advance()) buffer_ += current_;
    };
    collectDigits();
    if (current_ == u'.') {
        buffer_ += current_;
        advance();
        collectDigits();
    }
    bool isValid = false;
    const double engineNumber = parseEngineNumber(buffer_, isValid);
    // Catches a literal too large for an engine number before it can become a token value.
    if (!std::isfinite(engineNumber)) {
        failLiteral(evaluationErrors::numericOverflow);
        return;
    }
    endToken(FLNodeKind::number);
    token_.type = FLType::number;
    token_.value = FLValue::number(engineNumber);
}

void FLLexer::readName() {
    // The first character is taken untested, so the caller must already know that it can begin a
    // name.
    do {
        // Tested before each further character: a name of 254 characters passes, and the 255th
        // fails.
        if (position_ - token_.start == maxNameLength) {
            failLiteral(formulaErrors::nameTooLong);
            return;
        }
        advance();
    } while (isAlphaOrDigitChar(current_) || current_ == u'_');
    // Must come before `classifyName`, because `token_.end` delimits the name.
    endToken(FLNodeKind::name);
    classifyName(reader_->part(token_.start, token_.end));
}

// The order of the lookups sets the precedence: keywords and boolean words win over declared
// variables, and a variable hides a function of the same name. A name that nothing matches stays a
// plain `name` token with its text.
void FLLexer::classifyName(TextView name) {
    if (lookupKeyword(name)) return;
    LONG truth = 0;
    if (booleanWords().find(name, truth)) {
        token_.kind = FLNodeKind::boolean;
        token_.type = FLType::boolean;
        token_.value = FLValue::boolean(truth != 0);
        return;
    }
    token_.text = name;
    if (const DeclaredVariables::Variable* variable = variables_.find(name)) {
        token_.kind = FLNodeKind::variable;
        token_.type = variable->type;
        token_.scope = variable->scope;
        return;
    }
    if (lookupFunctionName(name)) return;

    RDFieldDefinition* field = nullptr;
    // Custom functions are found under their name with a leading `!`.
    const bool found = !environment_.findFieldByName(u"!" + token_.text, field) && field;
    // The formula being read is excluded, so a custom function can't call itself by name; its own
    // name goes on to the library lookup.
    if (found && field->getKind() == FieldKind::customFunction && field != formula_) {
        token_.kind = FLNodeKind::functionName;
        token_.functionId = functionIds::customFunctionCall;
        token_.field = field;
        return;
    }
    WORD index = 0;
    if (callFXManagerLookUpUF(token_.text, index)) {
        token_.kind = FLNodeKind::functionName;
        token_.functionId = functionIds::libraryFunctionCall;
        token_.libraryFunction = index;
    }
}

}  // namespace varnock
