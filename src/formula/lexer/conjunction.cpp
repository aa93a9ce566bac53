/*
 * Splits a condition at its outer "and" operators by looking at tokens alone, without building a
 * tree. TokenLister runs the lexer over the text and records the bracket depth of each token.
 * splitConjunction refuses lists with a weaker operator at depth 0, cuts the rest at "and", and
 * conjunctOf cuts the texts out of the source by token positions, so their spelling is kept.
 */
#include "formula/lexer/conjunction.h"

#include <algorithm>
#include <span>

#include "formula/lexer/lexer.h"

namespace varnock {

namespace {

struct NestedToken {
    FLNodeKind kind;
    LONG start;
    LONG end;
    // The number of brackets around the token.
    int depth;
    const RDFieldDefinition* field;
};
using NestedTokens = std::span<const NestedToken>;

class TokenLister : FLLexer {
public:
    using FLLexer::FLLexer;

    std::optional<std::vector<NestedToken>> list(const CString& text) {
        std::vector<NestedToken> tokens;
        int depth = 0;
        for (begin(text, nullptr); !firstError_ && !atEnd() && !is(FLNodeKind::invalid); nextToken()) {
            // A closing bracket is counted before it is stored and an opening one after, so both
            // get the depth outside them: "(a) and b" has the depths 0 1 0 0 0.
            if ((is(FLNodeKind::closeParenthesis) || is(FLNodeKind::closeBracket)) && --depth < 0) break;
            tokens.push_back({token_.kind, token_.start, token_.end, depth, token_.field});
            if (is(FLNodeKind::openParenthesis) || is(FLNodeKind::openBracket)) ++depth;
        }
        // An invalid token or a surplus closing bracket ends the loop before the end of the text,
        // and so gives none.
        if (firstError_ || !atEnd() || depth != 0) return {};
        return tokens;
    }
};

// Whether a condition that is appended with "and" would apply only to the text after this token. An example
// is an "or" outside all brackets.
bool bindsWeakerThanAnd(const NestedToken& token) {
    // The range test relies on the order of FLNodeKind: a kind inserted between these two counts
    // as weaker than "and".
    return token.depth == 0 &&
           ((token.kind >= FLNodeKind::logicalOr && token.kind <= FLNodeKind::defaultLabel) ||
            token.kind == FLNodeKind::assignment || token.kind == FLNodeKind::sequence);
}

CString sourceOf(const CString& text, NestedTokens tokens) {
    return CString(text.view().substr(static_cast<std::size_t>(tokens.front().start),
                                      static_cast<std::size_t>(tokens.back().end - tokens.front().start)));
}

// Exactly two tokens may have the depth of the first. "(a + b)" has two, but "(a) + (b)" has five,
// so its outer parentheses are not a pair and must stay.
bool isBracketed(NestedTokens tokens) {
    return tokens.size() > 2 && tokens.front().kind == FLNodeKind::openParenthesis &&
           std::ranges::count(tokens, tokens.front().depth, &NestedToken::depth) == 2 &&
           tokens.back().depth == tokens.front().depth;
}

Conjunct conjunctOf(const CString& text, NestedTokens tokens) {
    Conjunct conjunct;
    conjunct.text = sourceOf(text, tokens);
    while (isBracketed(tokens)) tokens = tokens.subspan(1, tokens.size() - 2);
    conjunct.bare = sourceOf(text, tokens);
    if (tokens.size() < 3 || tokens.back().kind != FLNodeKind::field) return conjunct;
    const FLNodeKind comparison = tokens[tokens.size() - 2].kind;
    if (comparison == FLNodeKind::equal || comparison == FLNodeKind::in) {
        // Drops the operator and the field. The size check above leaves at least one token, as
        // sourceOf needs a non-empty list.
        conjunct.compared = sourceOf(text, tokens.first(tokens.size() - 2));
        conjunct.comparedWith = tokens.back().field;
    }
    return conjunct;
}

}  // namespace

std::optional<std::vector<Conjunct>> splitConjunction(FLFormulaInterface& environment, const CString& text) {
    const auto tokens = TokenLister(environment).list(text);
    if (!tokens || std::ranges::any_of(*tokens, bindsWeakerThanAnd)) return {};
    std::vector<Conjunct> conjuncts;
    for (auto first = tokens->begin(); first != tokens->end();) {
        const auto last = std::find_if(first, tokens->end(), [](const NestedToken& token) {
            return token.depth == 0 && token.kind == FLNodeKind::logicalAnd;
        });
        // An empty part, as between two "and" in a row, makes the whole split fail. A text without
        // tokens never gets here and gives an empty vector.
        if (first == last) return {};
        conjuncts.push_back(conjunctOf(text, {first, last}));
        first = last == tokens->end() ? last : last + 1;
    }
    return conjuncts;
}

}  // namespace varnock
