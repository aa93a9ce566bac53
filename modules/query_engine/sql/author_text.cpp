#include "query_engine/sql/author_text.h"

#include "query_engine/failure.h"

namespace varnock::engine {

namespace {

constexpr TextView parameterMark = u"{?";

// Returns the SQL that replaces a parameter such as {?Name}: a piece for each of its values.
using MarkReplacer = std::function<std::vector<Sql>(TextView name, bool isQuoted)>;

// Returns the name of the parameter with which the text begins.
TextView markedName(TextView text) {
    const std::size_t end = text.find(u'}');
    if (end == TextView::npos || end == parameterMark.size())
        fail(u"A parameter in the SQL text has no name or no closing \"}\". Write it as {?Name}.");
    return text.substr(parameterMark.size(), end - parameterMark.size());
}

[[noreturn]] void failAsNotClosed() {
    fail(u"A literal, quoted name or comment in the SQL text isn't closed.");
}

class AuthorText {
public:
    AuthorText(const Dialect& dialect, MarkReplacer replace)
        : dialect_(dialect), replace_(std::move(replace)) {}

    Sql rewrite(TextView text) {
        while (!text.empty()) {
            if (text.starts_with(parameterMark)) {
                const TextView name = markedName(text);
                appendList(name, false);
                text.remove_prefix(parameterMark.size() + name.size() + 1);
            } else {
                const SqlToken token = dialect_.firstToken(text);
                appendToken(token);
                text.remove_prefix(token.text.size());
            }
        }
        if (depth_ != 0) fail(u"The parentheses in the SQL text don't match.");
        while (result_.text.ends_with(u' ')) result_.text.pop_back();
        result_.isOfAuthor = !result_.empty();
        return std::move(result_);
    }

private:
    void appendToken(const SqlToken& token) {
        using Kind = SqlToken::Kind;
        if (!token.isClosed) failAsNotClosed();
        // Replaces comments with a blank, except those that begin with "+", which are hints for the server.
        if (token.kind == Kind::space || token.kind == Kind::lineComment ||
            (token.kind == Kind::blockComment && !token.text.starts_with(u"/*+"))) {
            if (!result_.empty() && !result_.text.ends_with(u' ')) result_.text += u' ';
        } else if (token.text == u";") {
            ended_ = true;
        } else if ((token.kind == Kind::literal || token.text.front() == u'"') &&
                   token.text.find(parameterMark) != TextView::npos) {
            // Also treats text in double quotes as a literal, as many servers do.
            appendLiteral(token);
        } else {
            depth_ += (token.text == u"(") - (token.text == u")");
            if (depth_ < 0) fail(u"The parentheses in the SQL text don't match.");
            append(token.text);
            previous_ = token.text;
        }
    }

    void append(const Sql& piece) {
        if (ended_) fail(u"The SQL text has more than one statement. Keep the one that returns the rows.");
        result_ += piece;
    }

    void appendList(TextView name, bool isQuoted) {
        Sql list;
        for (const Sql& value : replace_(name, isQuoted)) list.add(value);
        // Adds blanks, so that a written-out value doesn't merge with the text next to it, such as "1-" with
        // "-2".
        append(isSameEngineName(previous_, u"IN") ? u"(" + list + u")" : u" " + list + u" ");
        previous_ = {};
    }

    // Returns a part of a quoted text as a separate literal.
    Sql partOfLiteral(const SqlToken& literal, TextView part) const {
        CString text = part;
        CString mark = literal.text.substr(0, 1);
        if (literal.kind == SqlToken::Kind::quoted) {
            text.replace(u"\"\"", u"\"");
            text.replace(u"'", u"''");
            mark = u"'";
        }
        text = mark + text + mark;
        // Fails if the part ends with a backslash that would escape the closing quote added here.
        const SqlToken whole = dialect_.firstToken(text);
        if (!whole.isClosed || whole.text != text.view()) failAsNotClosed();
        return text;
    }

    void appendLiteral(const SqlToken& literal) {
        TextView content = literal.text.substr(1, literal.text.size() - 2);
        // Removes the N of N'...', which only says that the literal is Unicode.
        if (isSameEngineName(previous_, u"N") && result_.text.ends_with(previous_)) result_.text.pop_back();
        if (content.starts_with(parameterMark) && content.find(u'}') + 1 == content.size())
            return appendList(markedName(content), true);
        Sql whole;
        const auto join = [&](const Sql& part) {
            whole = whole.empty() ? part : dialect_.concatenation(whole, part);
        };
        while (!content.empty()) {
            const TextView before = content.substr(0, content.find(parameterMark));
            if (!before.empty()) join(partOfLiteral(literal, before));
            content.remove_prefix(before.size());
            if (content.empty()) break;
            const TextView name = markedName(content);
            const std::vector<Sql> values = replace_(name, true);
            if (values.size() > 1)
                fail(u"The parameter " + inQuotes(name) +
                     u" is inside a quoted text, so it can have only one value.");
            join(values.front());
            content.remove_prefix(parameterMark.size() + name.size() + 1);
        }
        append(whole);
        previous_ = {};
    }

    const Dialect& dialect_;
    MarkReplacer replace_;
    Sql result_;
    TextView previous_;
    std::ptrdiff_t depth_ = 0;
    bool ended_ = false;
};

}  // namespace

const std::vector<QEValue>& argumentValues(const QEArguments& arguments, const QETable& table,
                                           TextView parameter) {
    static const std::vector<QEValue> null(1);
    const auto found = std::ranges::find_if(arguments, [&](const QEArgument& one) {
        return one.tableAlias == table.alias && isSameEngineName(one.parameter, parameter);
    });
    return found == arguments.end() || found->values.empty() ? null : found->values;
}

std::vector<CString> declaredParameters(TextView command, const Dialect& dialect) {
    std::vector<CString> names;
    AuthorText(dialect, [&](TextView name, bool) {
        if (std::ranges::none_of(names, [&](const CString& known) { return isSameEngineName(known, name); }))
            names.emplace_back(name);
        return std::vector<Sql>{u"?"};
    }).rewrite(command);
    return names;
}

Sql expandCommand(const QETable& command, const QEArguments& arguments, const Dialect& dialect,
                  const ValueWriter& write) {
    const auto replace = [&](TextView name, bool isQuoted) {
        std::vector<Sql> pieces;
        for (const QEValue& value : argumentValues(arguments, command, name))
            pieces.push_back(write(isQuoted ? value : dialect.unquoted(value)));
        return pieces;
    };
    return AuthorText(dialect, replace).rewrite(command.commandText);
}

Sql checkedText(TextView text, const Dialect& dialect) {
    const auto refuse = [](TextView name, bool) -> std::vector<Sql> {
        fail(u"Only commands can have parameters such as " + inQuotes(name) + u".");
    };
    return AuthorText(dialect, refuse).rewrite(text);
}

}  // namespace varnock::engine
