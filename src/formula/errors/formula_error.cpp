#include "formula/errors/formula_error.h"

#include <algorithm>
#include <new>

#include "fields/definitions/formula_field_base.h"
#include "foundation/text/message_texts.h"
#include "platform/text/characters.h"

namespace varnock {

VARNOCK_CLASS_RECORD(FLFormulaErrorInfo, CZErrorInfo)

namespace {

bool isOfWord(char16_t character) {
    return isAlphaOrDigitChar(character) || character == u'_' || character == u'.';
}

bool isQuote(char16_t character) {
    return character == u'"' || character == u'\'';
}

// Returns what the text begins with: a field in braces, a text or date in quotes, a name, a number, or any
// other character.
TextView firstWord(TextView text) {
    constexpr std::size_t longest = 60;
    const char16_t first = text[0];
    text = text.substr(
        0, std::min<std::size_t>(std::ranges::find_if(text, isLineBreak) - text.begin(), longest));
    if (first == u'{' || first == u'#' || isQuote(first))
        return text.substr(0, std::min(text.find(first == u'{' ? u'}' : first, 1), text.size() - 1) + 1);
    const auto begin = text.begin() + (first == u'$');
    const auto length =
        static_cast<std::size_t>(std::find_if_not(begin, text.end(), isOfWord) - text.begin());
    return text.substr(0, std::max<std::size_t>(length, 1));
}

CString placeInText(TextView text, LONG start) {
    const auto at = std::min(static_cast<std::size_t>(start), text.size());
    const TextView rest = text.substr(at);
    if (trimmed(rest).empty()) return u"At the end of the formula";
    const auto line = static_cast<LONG>(1 + std::ranges::count(text.substr(0, at), u'\n'));
    CString place;
    if (isLineBreak(rest[0])) {
        formatMessageArgs(place, u"At the end of line %1l", {line});
    } else {
        const CString word(firstWord(rest));
        // Names in formulas have no point, so this is a column as SQL writes it.
        const bool lacksBraces = isAlphaChar(rest[0]) && word.find(u'.') > 0;
        formatMessageArgs(place,
                          isQuote(rest[0]) ? u"At %1s (line %2l)"
                          : lacksBraces    ? u"At '%1s' (line %2l; a field is written {%1s})"
                                           : u"At '%1s' (line %2l)",
                          {word, line});
    }
    return place;
}

}  // namespace

FLFormulaErrorInfo::FLFormulaErrorInfo(ErrorNumber code, const RDFormulaFieldDefinitionBase* formula,
                                       LONG start, LONG end, CZErrorInfoPtr cause, CString detail)
    : CZErrorInfo(code, std::move(cause), std::move(detail)),
      formula_(formula),
      sourceStart_(start),
      sourceEnd_(end) {
    if (!formula) return;
    formulaOwner_ = formula->owner();
    formulaName_ = formula->getName();
}

CString FLFormulaErrorInfo::formatMessage() const {
    const CString text = CZErrorInfo::formatMessage();
    if (text.empty() || place_.text.empty()) return text;
    return text + u"\n" + place_.text + (isOfOther_ ? u" in " + place_.formulaName : CString()) + u".";
}

void FLFormulaErrorInfo::noteOuter(const FLFormulaErrorInfo& outer) {
    if (!place_.text.empty()) {
        isOfOther_ = isOfOther_ || outer.formula_ != place_.formula;
    } else if (outer.formula_ != formula_) {
        // Reports the place in the outer formula where this formula is called, because this formula's own
        // text is right: it was called with wrong values.
        place_ = outer.place_;
    }
}

CZErrorInfoPtr createFormulaError(ErrorNumber error, const RDFormulaFieldDefinitionBase* formula, LONG start,
                                  LONG end, const CZErrorInfoPtr& cause, const CString& detail) {
    if (!error) return {};
    try {
        auto* const info = new FLFormulaErrorInfo(error, formula, start, end, cause, detail);
        CZErrorInfoPtr record(info);
        // Adds the place in the text if the formula isn't compiled yet, because then the error is in its
        // text.
        if (formula && !formula->isCompiled() && end > 0) info->setPlace(placeInText(formula->text(), start));
        for (CZErrorInfo* inner = cause.get(); inner; inner = inner->cause().get()) {
            if (auto* const ofFormula = objectCast<FLFormulaErrorInfo>(inner)) ofFormula->noteOuter(*info);
        }
        return record;
    } catch (const std::bad_alloc&) {
    } catch (const CMemoryException&) {
    }
    return cause ? cause : sharedErrorInfo(errors::memoryFull);
}

ErrorNumber setFormulaError(ErrorNumber error, const RDFormulaFieldDefinitionBase* formula, LONG start,
                            LONG end, ErrorNumber cause, const CString& detail) {
    if (!error) return error;
    CZErrorInfoPtr causeRecord;
    if (cause) causeRecord = ensureCurrentError(cause);
    setCurrentError(createFormulaError(error, formula, start, end, causeRecord, detail)).ignore();
    return error;
}

ErrorNumber setFormulaTextError(ErrorNumber error, const RDFormulaFieldDefinitionBase* formula, TextView text,
                                LONG start, LONG end, ErrorNumber cause, const CString& detail) {
    setFormulaError(error, formula, start, end, cause, detail).ignore();
    if (auto* const info = objectCast<FLFormulaErrorInfo>(getCurrentError().get()))
        info->setPlace(placeInText(text, start));
    return error;
}

}  // namespace varnock
