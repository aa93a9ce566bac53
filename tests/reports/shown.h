// The values that exported files and pages show for each figure.
#pragma once

#include <varnock.h>

#include <cmath>

#include "reports/answers.h"
#include "reports/building.h"
#include "support/outside_readers.h"

namespace varnock::reports {

// A cursor that moves through a text from mark to mark.
class Reader {
public:
    explicit Reader(std::string text) : text_(std::move(text)) {}

    // Moves behind the next `mark`. Returns false if there is none, or if `end` comes first.
    bool skipTo(std::string_view mark, std::string_view end = {}) {
        const std::size_t found = text_.find(mark, at_);
        if (found == std::string::npos || (!end.empty() && text_.find(end, at_) < found)) return false;
        at_ = found + mark.size();
        return true;
    }
    // Returns the text up to the next `mark`, and moves behind that.
    std::string until(std::string_view mark) {
        const std::size_t start = at_;
        return skipTo(mark) ? text_.substr(start, at_ - mark.size() - start) : "";
    }
    bool isAtEnd() const { return at_ == text_.size(); }
    double number() const { return std::atof(text_.c_str() + at_); }

private:
    std::string text_;
    std::size_t at_ = 0;
};

inline void replaceAll(std::string& text, std::string_view mark, std::string_view other) {
    for (std::size_t at = 0; (at = text.find(mark, at)) != std::string::npos; at += other.size())
        text.replace(at, mark.size(), other);
}

inline std::string withoutMarkup(std::string text) {
    for (std::size_t at = 0; (at = text.find('<', at)) != std::string::npos;)
        text.erase(at, text.find('>', at) + 1 - at);
    for (const auto& [name, letter] :
         {std::pair("&lt;", "<"), {"&gt;", ">"}, {"&quot;", "\""}, {"&#39;", "'"}, {"&amp;", "&"}})
        replaceAll(text, name, letter);
    return text;
}

inline std::string nameOfPicture(const std::string& bytes) {
    return "picture " + std::to_string(std::hash<std::string>()(bytes) % 10000);
}

// Returns the figures of an XML export, which is made record by record: the values themselves, or formatted
// ones if `asShown`.
inline Figures figuresOfXml(const std::string& xml, bool asShown = false) {
    Figures figures;
    const char* const mark = asShown ? "<FormattedValue>" : "<Value>";
    for (Reader reader(xml); reader.skipTo(" Name=\"F");) {
        std::vector<std::string>& values = figures[static_cast<int>(reader.number())];
        reader.skipTo("Kind=\"");
        const std::string kind = reader.until("\"");
        if (kind == "Grid") {
            while (reader.skipTo("<Cell>", "</FormattedGrid>")) {
                std::string value;
                if (reader.skipTo("<TextValue>", "</Cell>")) value = withoutMarkup(reader.until("</"));
                if (reader.skipTo(mark, "</Cell>"))
                    value = asShown ? reader.until("</") : rounded(reader.number());
                values.push_back(value);
            }
        } else if (kind == "Chart") {
            values.push_back(
                reader.skipTo("<Base64>", "</FormattedPicture>") ? nameOfPicture(reader.until("<")) : "");
        } else if (kind == "Text") {
            reader.skipTo("<TextValue>");
            values.push_back(withoutMarkup(reader.until("</")));
        } else {
            reader.skipTo("Type=\"");
            const std::string type = reader.until("\"");
            std::string value;
            if (reader.skipTo(mark, "</FormattedField>")) value = withoutMarkup(reader.until("</"));
            const bool isNumber = !asShown && !value.empty() && (type == "number" || type == "currency");
            values.push_back(isNumber ? rounded(std::stod(value)) : value);
        }
    }
    return figures;
}

// The values of a file. `sorted` makes those of different formats comparable.
using Values = std::vector<std::string>;
inline Values sorted(Values values) {
    std::erase(values, "");
    std::ranges::sort(values);
    return values;
}
inline Values valuesOfXml(const std::string& xml, bool asShown) {
    Values values;
    for (const char* mark : {asShown ? "<FormattedValue>" : "<Value>", "<TextValue>"}) {
        for (Reader reader(xml); reader.skipTo(mark);) values.push_back(withoutMarkup(reader.until("</")));
    }
    return sorted(values);
}
inline Values wordsOf(std::string text) {
    // The first three are invisible marks for the direction of writing.
    for (const char* mark : {"\u202a", "\u202b", "\u202c", "\n", "\f", "<", ">"}) replaceAll(text, mark, " ");
    Values words;
    for (Reader reader(text + " "); !reader.isAtEnd();) words.push_back(reader.until(" "));
    return sorted(words);
}
inline Values valuesOfWorkbook(const std::string& file) {
    Values values;
    for (Reader reader(runShell(R"py(/usr/bin/python3 -X utf8 -c "
import sys, xlrd
book = xlrd.open_workbook(sys.argv[1], formatting_info=True)
for row in book.sheet_by_index(0).get_rows():
    for cell in row:
        isShare = '%' in book.format_map[book.xf_list[cell.xf_index].format_key].format_str
        print(xlrd.xldate.xldate_as_datetime(cell.value, 0).date() if cell.ctype == 3 else
              '%.15g' % (cell.value * (100 if isShare else 1)) if cell.ctype == 2 else cell.value)
" )py" + file));
         !reader.isAtEnd();)
        values.push_back(reader.until("\n"));
    return sorted(values);
}
inline Values valuesOfTable(const std::string& text, char separator) {
    Values values(1);
    bool isQuoted = false;
    for (const char c : text) {
        if (c == '"' && separator == ',') isQuoted = !isQuoted;
        if (!isQuoted && (c == separator || c == '\r' || c == '\n')) {
            values.emplace_back();
        } else {
            values.back() += c;
        }
    }
    for (std::string& value : values) {
        if (separator != ',' || !value.starts_with('"')) continue;
        value = value.substr(1, value.size() - 2);
        replaceAll(value, "\"\"", "\"");
    }
    return sorted(values);
}

// Returns the figures of an HTML export, which is made from pages: the distance from the left identifies a
// figure. Leaves out empty ones.
inline Figures figuresOfPages(const std::string& html) {
    const auto placeAt = [](const Reader& reader) {
        return static_cast<int>(std::lround(reader.number() * 20) - margin) / figureWidth;
    };
    std::map<std::string, int> places;
    for (Reader reader(html); reader.skipTo(".page .");) {
        const std::string name = reader.until("{");
        if (reader.skipTo("left:", "}")) places[name] = placeAt(reader);
    }
    Figures figures;
    for (Reader reader(html); reader.skipTo("<img ");) {
        reader.skipTo("left:");
        const int place = placeAt(reader);
        reader.skipTo("src=\"");
        figures[place].push_back(nameOfPicture(reader.until("\"")));
    }
    for (Reader reader(html); reader.skipTo(" class=\"_");) {
        const std::string classes = "_" + reader.until("\"");
        reader.skipTo(">");
        std::string text;
        // Each line of a text may have a <div> of its own.
        for (int open = 1; open > 0; --open) {
            const std::string part = reader.until("</div>");
            for (Reader inner(part); inner.skipTo("<div");) ++open;
            const std::string line = withoutMarkup(part);
            text += (text.empty() || line.empty() ? "" : " ") + line;
        }
        const auto place = places.find(classes.substr(classes.find(' ') + 1));
        if (place != places.end() && !text.empty()) figures[place->second].push_back(text);
    }
    return figures;
}

}  // namespace varnock::reports
