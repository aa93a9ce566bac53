#include "database/engine/debug_files.h"

#include <fcntl.h>
#include <unistd.h>

#include <cstdio>
#include <filesystem>

#include "foundation/settings/app_settings.h"
#include "platform/text/code_page.h"

namespace varnock {

namespace {

class DebugXmlFile {
public:
    using Attributes = std::initializer_list<std::pair<const char*, std::string>>;

    // Always creates a new file that only its owner can read, and follows no symbolic link, because all users
    // can write to the folder.
    DebugXmlFile(const char* fileName, const char* root) {
        std::error_code noFolder;
        const std::filesystem::path path = std::filesystem::temp_directory_path(noFolder) / fileName;
        unlink(path.c_str());
        const int descriptor = open(path.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0600);
        if (descriptor >= 0) file_ = fdopen(descriptor, "w");
        if (descriptor >= 0 && !file_) close(descriptor);
        write("<?xml version=\"1.0\" encoding=\"UTF-8\"?>\n");
        begin(root);
    }
    ~DebugXmlFile() {
        while (!open_.empty()) end();
        if (file_) std::fclose(file_);
    }
    DebugXmlFile(const DebugXmlFile&) = delete;
    DebugXmlFile& operator=(const DebugXmlFile&) = delete;

    void element(const char* name, Attributes attributes) { write(start(name, attributes) + "/>\n"); }
    void begin(const char* name, Attributes attributes = {}) {
        write(start(name, attributes) + ">\n");
        open_.push_back(name);
    }
    void end() {
        const std::string name = open_.back();
        open_.pop_back();
        write(std::string(open_.size(), '\t') + "</" + name + ">\n");
    }

private:
    std::string start(const char* name, Attributes attributes) const {
        std::string text = std::string(open_.size(), '\t') + "<" + name;
        for (const auto& [attribute, value] : attributes) {
            text += std::string(" ") + attribute + "=\"";
            for (const char c : value) {
                if (std::string_view("<>&\"\t\r\n").find(c) != std::string_view::npos) {
                    text += "&#" + std::to_string(c) + ";";
                } else {
                    text += static_cast<BYTE>(c) < ' ' ? '?' : c;
                }
            }
            text += '"';
        }
        return text;
    }
    void write(const std::string& text) {
        if (file_) std::fputs(text.c_str(), file_);
    }

    std::FILE* file_ = nullptr;
    std::vector<const char*> open_;
};

std::string debugCode(auto code) {
    return std::to_string(static_cast<std::int64_t>(code));
}

std::string debugName(const QEOperand& operand) {
    return toUtf8(operand.expression ? operand.expression->text : operand.column.fullName());
}

std::string debugText(const QEValue& value) {
    char text[64];
    const QEMoment& at = value.moment;
    if (value.kind == QEValue::Kind::text) return toUtf8(value.text);
    if (value.kind == QEValue::Kind::bytes) return debugCode(value.bytes.size()) + " bytes";
    if (value.isMoment()) {
        std::snprintf(text, sizeof text, "%04d-%02d-%02d %02d:%02d:%02d", at.year, at.month, at.day,
                      at.seconds / 3600, at.seconds / 60 % 60, at.seconds % 60);
        return text;
    }
    std::snprintf(text, sizeof text, "%.17g", value.real);
    return value.kind == QEValue::Kind::real ? text : debugCode(value.integer);
}

void writeDebugLinks(DebugXmlFile& file, const std::vector<QELink>& links) {
    for (const QELink& link : links) {
        file.element("link", {{"from", toUtf8(link.from.fullName())},
                              {"to", toUtf8(link.to.fullName())},
                              {"operator", debugCode(link.comparison)},
                              {"join", debugCode(link.joinType)}});
    }
}

void writeDebugFilter(DebugXmlFile& file, const QEFilter& filter) {
    if (filter.kind == QEFilter::Kind::condition) {
        return file.element("condition", {{"field", debugName(filter.condition.operand)},
                                          {"operator", debugCode(filter.condition.comparison)}});
    }
    file.begin(filter.kind == QEFilter::Kind::all ? "all" : "any");
    for (const QEFilter& part : filter.parts) writeDebugFilter(file, part);
    file.end();
}

bool readDebugSwitch(TextView name) {
    constexpr TextView section = u"QueryEngine";
    return getAppProfileInt(section, name, static_cast<LONG>(readAppRegistryDword(section, name, 0))) != 0;
}

}  // namespace

const QEDebugSwitches& queryEngineDebugSwitches() {
    static const QEDebugSwitches switches{readDebugSwitch(u"WriteQueryInfoToXml"),
                                          readDebugSwitch(u"WriteRowsetToXml"),
                                          readDebugSwitch(u"WriteSessionToXml")};
    return switches;
}

void writeQueryInfoXml(const QEQuery& query) {
    DebugXmlFile file("qequeryinfo.xml", "query");
    for (const QEOperand& field : query.fields)
        file.element("field", {{"name", debugName(field)}, {"summary", debugCode(field.summary)}});
    for (const QEOperand& group : query.groups) file.element("group", {{"name", debugName(group)}});
    for (const QESortKey& key : query.sorts)
        file.element("sort", {{"name", debugName(key.operand)}, {"descending", debugCode(key.descending)}});
    writeDebugLinks(file, query.links);
    writeDebugFilter(file, query.selection);
    for (const QEArgument& argument : query.arguments)
        file.element("parameter",
                     {{"table", toUtf8(argument.tableAlias)}, {"name", toUtf8(argument.parameter)}});
    file.element("options",
                 {{"distinct", debugCode(query.distinct)}, {"limit", debugCode(query.recordLimit)}});
}

void writeRowsetXml(const QEQuery& query, QERowset& rowset) {
    DebugXmlFile file("qerowset.xml", "rowset");
    for (HRESULT moved = S_OK; succeeded(moved) && !rowset.isAtEnd(); moved = rowset.moveNext()) {
        file.begin("row");
        for (std::size_t i = 0; i < query.fields.size(); ++i) {
            if (const QEValue& value = rowset.row()[i]; !value.isNull())
                file.element("column", {{"name", debugName(query.fields[i])}, {"value", debugText(value)}});
        }
        file.end();
    }
}

void writeSessionXml(const QESession& session) {
    DebugXmlFile file("qesession.xml", "session");
    for (const QETablePtr& table : session.tables) {
        file.begin("table", {{"alias", toUtf8(table->alias)},
                             {"location", toUtf8(table->location())},
                             {"kind", debugCode(table->kind)},
                             {"command", toUtf8(table->commandText)},
                             {"driver", toUtf8(table->connection->driverName())},
                             {"connection", toUtf8(table->connection->connectionString())}});
        for (const QEField& field : table->fields)
            file.element("field", {{"name", toUtf8(field.name)},
                                   {"type", debugCode(field.type)},
                                   {"length", debugCode(field.length)}});
        for (const QEParameter& parameter : table->parameters)
            file.element("parameter",
                         {{"name", toUtf8(parameter.name)}, {"type", debugCode(parameter.type)}});
        file.end();
    }
    writeDebugLinks(file, session.links);
}

}  // namespace varnock
