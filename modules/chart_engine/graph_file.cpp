// The lines of a graph file:
// graph <version> <file number>
// a <attribute> <object> <series> <group> <the value's 16-bit words, without the zeros at its end>
// t <title> <text>
// n <series> <groups>
// s <series> <text>
// g <group> <text>
// v <series> <group> <value>
// end
#include <algorithm>
#include <charconv>

#include "graph.h"
#include "platform/text/code_page.h"

namespace varnock::chart {
namespace {

constexpr int graphFileVersion = 1;
// Limits the memory for attributes, because a line of a few bytes can stand for a value of hundreds.
constexpr std::size_t maxAttributesOfFile = 1 << 17;

void addNumber(std::string& file, auto number) {
    char digits[32];
    file += ' ';
    file.append(digits, std::to_chars(digits, std::end(digits), number).ptr);
}

void addLine(std::string& file, std::string_view word, auto... numbers) {
    if (!file.empty()) file += '\n';
    file += word;
    (addNumber(file, numbers), ...);
}

void addText(std::string& file, std::string_view word, int index, const CString& text) {
    if (text.empty()) return;
    addLine(file, word, index);
    file += ' ';
    for (char c : toUtf8(text)) {
        if (c == '\n' || c == '\\') file += '\\';
        file += c == '\n' ? 'n' : c;
    }
}

class GraphLine {
public:
    explicit GraphLine(std::string_view line) : rest_(line) {}

    std::string_view word() {
        const std::string_view word = rest_.substr(0, rest_.find(' '));
        rest_.remove_prefix(std::min(rest_.size(), word.size() + 1));
        return word;
    }
    bool read(auto&... numbers) { return (readOne(numbers) && ...); }
    bool atEnd() const { return rest_.empty(); }
    CString text() const {
        std::string plain;
        for (std::size_t i = 0; i < rest_.size(); ++i) {
            const bool isEscaped = rest_[i] == '\\' && i + 1 < rest_.size();
            if (isEscaped) ++i;
            plain += isEscaped && rest_[i] == 'n' ? '\n' : rest_[i];
        }
        return fromUtf8(plain);
    }

private:
    bool readOne(auto& number) {
        const std::string_view digits = word();
        const auto [end, error] = std::from_chars(digits.data(), digits.data() + digits.size(), number);
        return error == std::errc() && end == digits.data() + digits.size();
    }

    std::string_view rest_;
};

bool readAttribute(GraphLine& line, Graph& graph) {
    short attribute;
    Element element;
    if (!line.read(attribute, element.object, element.series, element.group)) return false;
    std::vector<WORD> words(Graph::sizeOf(attribute) / sizeof(WORD));
    // Skips attributes that a later version has added.
    if (words.empty()) return true;
    for (WORD& word : words) {
        if (!line.atEnd() && !line.read(word)) return false;
    }
    return line.atEnd() && graph.write(attribute, element, words.data());
}

}  // namespace

std::string graphFileOf(const Graph& graph, short fileNumber, bool withData) {
    std::string file;
    addLine(file, "graph", graphFileVersion, fileNumber);
    // The attributes are sorted, so that a value for all series is read before those of single series, which
    // it would otherwise remove.
    for (const auto& [key, bytes] : graph.attributes()) {
        addLine(file, "a", key.attribute, key.element.object, key.element.series, key.element.group);
        std::vector<WORD> words(bytes.size() / sizeof(WORD));
        std::memcpy(words.data(), bytes.data(), bytes.size());
        while (!words.empty() && words.back() == 0) words.pop_back();
        for (WORD word : words) addNumber(file, word);
    }
    for (int title = 0; title < int(Title::count); ++title)
        addText(file, "t", title, graph.title(Title(title)));
    if (withData) {
        addLine(file, "n", graph.seriesCount(), graph.groupCount());
        for (int group = 0; group < graph.groupCount(); ++group)
            addText(file, "g", group, graph.groupLabel(group));
        for (int series = 0; series < graph.seriesCount(); ++series) {
            addText(file, "s", series, graph.seriesLabel(series));
            for (int group = 0; group < graph.groupCount(); ++group) {
                if (const auto value = graph.value(series, group)) addLine(file, "v", series, group, *value);
            }
        }
    }
    addLine(file, "end\n");
    return file;
}

std::optional<Graph> graphFromFile(std::string_view file, short fileNumber) {
    const auto nextLine = [&] {
        const std::string_view line = file.substr(0, file.find('\n'));
        file.remove_prefix(std::min(file.size(), line.size() + 1));
        return GraphLine(line);
    };
    int a = 0, b = 0;
    GraphLine head = nextLine();
    if (head.word() != "graph" || !head.read(a, b) || a != graphFileVersion || b != fileNumber)
        return std::nullopt;

    Graph graph;
    bool isSized = false;
    while (!file.empty()) {
        GraphLine line = nextLine();
        const std::string_view word = line.word();
        bool isSound = false;
        if (word == "end") {
            return graph;
        } else if (word == "a") {
            isSound = readAttribute(line, graph) && graph.attributes().size() <= maxAttributesOfFile;
        } else if (word == "t") {
            isSound = line.read(a) && a >= 0 && a < int(Title::count);
            if (isSound) graph.setTitle(Title(a), line.text());
        } else if (word == "n") {
            isSound = line.read(a, b) && !std::exchange(isSized, true);
            if (isSound) graph.resize(a, b);
        } else if (word == "s") {
            isSound = line.read(a) && graph.setSeriesLabel(a, line.text());
        } else if (word == "g") {
            isSound = line.read(a) && graph.setGroupLabel(a, line.text());
        } else if (word == "v") {
            double value;
            isSound = line.read(a, b, value) && graph.setValue(a, b, value);
        }
        if (!isSound) break;
    }
    return std::nullopt;
}

}  // namespace varnock::chart
