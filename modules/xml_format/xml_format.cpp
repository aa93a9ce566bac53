// Export as XML: groups and areas are nested as in the report, and each field has its plain and its formatted
// value. Elements have the names of the report's tags.
#include <algorithm>
#include <unordered_map>

#include "kit/format_entries.h"
#include "kit/markup.h"
#include "kit/plain_values.h"
#include "kit/table_job.h"
#include "platform/drawing/jpeg_files.h"

namespace varnock::kit {

namespace {

// Returns a valid name, whatever the report's author has typed.
std::string xmlName(ExportText given, std::string_view usual) {
    std::u16string name = given ? given : u"";
    const auto isLetter = [](char16_t c) {
        return c == u'_' || (c >= u'A' && c <= u'Z') || (c >= u'a' && c <= u'z') ||
               (c >= 0xC0 && c <= 0x2FF && c != 0xD7 && c != 0xF7) || (c >= 0x386 && c <= 0x1FFF) ||
               (c >= 0x3001 && c <= 0xD7FF);
    };
    for (char16_t& c : name) {
        if (!isLetter(c) && !(c >= u'0' && c <= u'9') && c != u'-' && c != u'.') c = u'_';
    }
    if (name.empty()) return std::string(usual);
    return (isLetter(name[0]) && !name.starts_with(u"xmlns") ? "" : "_") + escaped(name);
}

std::string_view typeName(std::uint16_t type) {
    if (isText(type)) return "string";
    if (isNumber(type)) return type == exportCurrency ? "currency" : "number";
    return type == exportBoolean ? "boolean"
           : type == exportDate  ? "date"
           : type == exportTime  ? "time"
                                 : "dateTime";
}

class XmlJob final : public RecordJob {
public:
    XmlJob(const ExportReportRecord& report, const void* given)
        : RecordJob(report, {u"XML", u"application/xml", u"xml"},
                    Options(given, ExportXmlOptions{0, nullptr, true}, &ExportXmlOptions::fileName)) {
        useOwnFile(options.as<ExportXmlOptions>().fileName);
    }

private:
    // Names and escaped values.
    using Attributes = std::vector<std::pair<std::string, std::string>>;
    struct Element {
        std::string name;
        std::string opening;
    };

    void start() override {
        out() << "<?xml version=\"1.0\" encoding=\"UTF-8\"?>\n";
        open(Services(system()), &report(), report().tag, "FormattedReport", [&] {
            return Attributes{{"Title", escaped(report().title)}};
        });
    }
    void end() override {
        while (!open_.empty()) close();
    }

    // Opens the element of a record. Its text is cached, because the record is written again and again, and
    // changes only if its tag shows a field.
    template <class GetAttributes>
    void open(const Services& services, const void* record, const ExportXmlTagRecord* tag,
              std::string_view defaultName, const GetAttributes& getAttributes) {
        Element& element = elements_[record];
        const std::span given(tag ? tag->attributes : nullptr, tag ? tag->attributeCount : 0);
        if (element.name.empty() || std::ranges::any_of(given, &ExportXmlAttributeRecord::fieldObject))
            element = makeElement(services, tag, defaultName, getAttributes());
        open(element);
    }
    void open(const Element& element) {
        out() << beginLine().append(element.opening);
        open_.push_back(&element);
    }
    // Makes an element. Attributes that the report's author has given the tag replace those of the same name.
    Element makeElement(const Services& services, const ExportXmlTagRecord* tag, std::string_view defaultName,
                        Attributes attributes) const {
        for (const ExportXmlAttributeRecord* given :
             std::span(tag ? tag->attributes : nullptr, tag ? tag->attributeCount : 0)) {
            std::string name = xmlName(given->name, "Attribute");
            std::erase_if(attributes, [&](const auto& other) { return other.first == name; });
            std::u16string value = given->isFromField ? u"" : given->value;
            if (given->fieldObject && given->fieldObject->kind == exportFieldObject) {
                const auto& field =
                    *static_cast<const ExportFieldValueRecord*>(given->fieldObject->kindRecord);
                appendShown(value, services.shown(field, services.valueOf(field)));
            }
            attributes.emplace_back(std::move(name), escaped(value));
        }
        Element element{xmlName(tag ? tag->name : nullptr, defaultName), "<"};
        element.opening += element.name;
        for (const auto& [attribute, value] : attributes)
            element.opening += joined({" ", attribute, "=\"", value, "\""});
        element.opening += ">\n";
        return element;
    }
    void close() {
        const Element& element = *open_.back();
        open_.pop_back();
        out() << beginLine().append("</").append(element.name).append(">\n");
    }
    // Writes an element without inner elements. `append` adds the content to the line.
    template <class Append>
    void leafWith(std::string_view name, const Append& append) {
        append(beginLine().append("<").append(name).append(">"));
        out() << line_.append("</").append(name).append(">\n");
    }
    void leaf(std::string_view name, TextView text) {
        leafWith(name, [&](std::string& line) { appendEscaped(line, text); });
    }
    std::string& beginLine() { return line_.assign(open_.size(), ' '); }

    void beginGroup(AreaWalker& walker, std::uint16_t level) override {
        const ExportCallbacks& table = walker.services().table();
        ExportGroupPath path{};
        require(table.getGroupPath(table.context, level - 1, &path));
        std::string numbers;
        for (const std::uint32_t number : std::span(path.numbers, path.count))
            numbers += (numbers.empty() ? "" : "-") + std::to_string(number);
        const ExportAreaRecord* area = walker.findArea(exportGroupHeader, level);
        if (!area) area = walker.findArea(exportGroupFooter, level);
        const ExportAreaPairRecord* const pair = area ? area->pair : nullptr;
        elements_[pair].name.clear();
        open(walker.services(), pair, pair ? pair->tag : nullptr, "FormattedAreaPair", [&] {
            return Attributes{{"Type", "Group"}, {"Level", std::to_string(level)}, {"Path", numbers}};
        });
    }
    void endGroup(AreaWalker&, std::uint16_t) override { close(); }

    void beginArea(AreaWalker& walker, const ExportAreaRecord& area) override {
        constexpr const char* types[] = {"PageHeader",  "ReportHeader", "GroupHeader",  "Details",
                                         "GroupFooter", "PageFooter",   "ReportFooter", "PageFooter"};
        open(walker.services(), &area, area.tag, "FormattedArea", [&] {
            return Attributes{{"Type", types[area.code]}};
        });
    }
    void endArea(AreaWalker&, const ExportAreaRecord&) override { close(); }

    void writeSection(AreaWalker& walker, const ExportAreaRecord&, const ExportSectionRecord& section,
                      const ExportSectionOptionsRecord&) override {
        open(walker.services(), &section, section.tag, "FormattedSection", [] { return Attributes(); });
        for (const ExportObjectRecord* object : std::span(section.objects, section.objectCount)) {
            const bool isDrawing = object->kind == exportLineObject || object->kind == exportBoxObject;
            if (!isDrawing && walker.services().formatOf(*object).shown) writeObject(walker, *object);
        }
        close();
    }

    void writeObject(AreaWalker& walker, const ExportObjectRecord& object) {
        constexpr const char* kinds[] = {"Field",     "Blob", "Text",  "Line", "Box",    "Picture",
                                         "Subreport", "Grid", "Chart", "Map",  "Heading"};
        const Services& services = walker.services();
        const auto* field = object.kind == exportFieldObject
                                ? static_cast<const ExportFieldValueRecord*>(object.kindRecord)
                                : nullptr;
        open(services, &object, object.tag, "FormattedReportObject", [&] {
            Attributes attributes{{"Name", escaped(object.name)}, {"Kind", kinds[object.kind]}};
            if (field) {
                attributes.emplace_back("FieldName", escaped(field->field->name));
                attributes.emplace_back("Type", typeName(field->field->valueType));
            }
            return attributes;
        });
        if (field) {
            const ExportText displayString = services.displayStringOf(object);
            writeValue(services, *field, services.valueOf(*field), displayString);
        } else if (object.kind == exportTextObject) {
            std::u16string text;
            appendRuns(text, services.textOf(*static_cast<const ExportTextRecord*>(object.kindRecord)));
            leaf("TextValue", text);
        } else if (object.kind == exportSubreportObject) {
            writeSubreport(walker, object);
        } else if (object.kind == exportGridObject) {
            writeGrid(services, object);
        } else if (object.kind == exportBlobObject || object.kind == exportOleObject ||
                   object.kind == exportChartObject || object.kind == exportMapObject) {
            writePicture(services.table(), object);
        }
        close();
    }

    // Writes nothing if the value is null.
    void writeValue(const Services& services, const ExportFieldValueRecord& field, const void* value,
                    ExportText displayString = nullptr) {
        if (!value) return;
        shown_.assign(displayString ? displayString : u"");
        if (!displayString) appendShown(shown_, services.shown(field, value));
        leaf("FormattedValue", shown_);
        // If a formula shows a text in place of the value, leaves out the plain value: the formula may be
        // there to hide it.
        if (displayString) return;
        leafWith("Value", [&, type = field.field->valueType](std::string& line) {
            if (isText(type))
                appendEscaped(line, static_cast<ExportText>(value));
            else
                appendPlainValue(line, type, value);
        });
    }

    void writeSubreport(AreaWalker& walker, const ExportObjectRecord& object) {
        const ExportCallbacks& table = walker.services().table();
        if (ExportText name = nullptr; table.getSubreportName(table.context, &object, &name) == exportDone)
            leaf("Caption", name);
        walker.walkSubreport(*static_cast<const ExportSubreportRecord*>(object.kindRecord));
    }

    void writeGrid(const Services& services, const ExportObjectRecord& grid) {
        const ExportGridCellTable* table =
            services.cellsOf(*static_cast<const ExportGridRecord*>(grid.kindRecord));
        if (!table) return;
        static const Element rowElement{"Row", "<Row>\n"}, cellElement{"Cell", "<Cell>\n"};
        for (const std::vector<TableCell>& row : rowsOfGrid(grid, *table)) {
            open(rowElement);
            for (const TableCell& cell : row) {
                open(cellElement);
                if (cell.value) {
                    writeValue(services, *cell.field, cell.value, cell.text ? cell.text->data() : nullptr);
                } else if (cell.text) {
                    leaf("TextValue", *cell.text);
                }
                close();
            }
            close();
        }
    }

    // Writes a picture. Bitmaps and charts become PNG files, and photographs lose their notes on where and by
    // whom they were taken. Any other content of a blob is unchanged.
    void writePicture(const ExportCallbacks& table, const ExportObjectRecord& object) {
        const Handle handle = askService(
            table, object.kind == exportBlobObject ? table.getBlobPicture : table.getObjectPicture, &object);
        if (const MetafilePtr drawing = HandleTable::instance().take<Metafile>(handle))
            return writeBytes(pngOf(*drawing));
        const GlobalBlockPtr block = HandleTable::instance().take<GlobalBlock>(handle);
        if (!block) return;
        std::vector<BYTE> file = pngOf(block->bytes());
        if (file.empty()) file = jpegWithoutNotes(block->bytes());
        writeBytes(file.empty() ? block->bytes() : std::span<const BYTE>(file));
    }
    void writeBytes(std::span<const BYTE> bytes) {
        leafWith("Base64", [&](std::string& line) { line += base64(bytes); });
    }

    // The elements, by the records that they describe.
    std::unordered_map<const void*, Element> elements_;
    std::vector<const Element*> open_;
    // These are members, so that their memory is reused.
    std::string line_;
    std::u16string shown_;
};

constexpr ExportFormat xml = formatEntry(u"XML", 0, exportKindRecordsWithLayout);
constexpr const ExportFormat* formats[] = {&xml};

}  // namespace

const FormatModule formatModule{
    0x0806, formats,
    [](const ExportReportRecord& report, std::uint32_t, const void* options) -> std::unique_ptr<FormatJob> {
        return std::make_unique<XmlJob>(report, options);
    }};

}  // namespace varnock::kit
