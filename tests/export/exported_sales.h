// The sales report with the request that exports it.
#pragma once

#include <gmock/gmock.h>

#include <set>
#include <sstream>

#include "export/request/export_request.h"
#include "format/designs.h"
#include "platform/drawing/picture_decoder.h"
#include "support/outside_readers.h"

namespace varnock {

using ::testing::HasSubstr;
using ::testing::Not;

class ExportedSales : public PagedSales<> {
public:
    using PagedSales::PagedSales;

    // Exports to the file `name` in the report's folder.
    HRESULT tryExport(ExportFormatType type, const std::string& name) {
        options.formatType = type;
        options.destinationType = ExportDestinationType::diskFile;
        options.diskFileName = folder.text(name);
        return request.exportReport(Variant(false), {});
    }
    // Exports to the file `name`, expects success, and returns the path of the file.
    std::string exportAs(ExportFormatType type, const std::string& name = "out") {
        EXPECT_EQ(tryExport(type, name), S_OK) << lastErrorChain();
        EXPECT_EQ(request.status(), PrintingProgress::completed) << lastErrorChain();
        return folder.path(name);
    }
    std::string textAs(ExportFormatType type) {
        exportAs(type);
        return folder.read("out");
    }
    // Returns the names of all files in the report's folder, even hidden ones, except the database.
    std::set<std::string> files() const {
        std::set<std::string> names;
        for (const auto& entry : std::filesystem::directory_iterator(folder.path()))
            names.insert(entry.path().filename());
        names.erase("sales.db");
        return names;
    }

    const TempFolder& folder = data().folder;
    ExportRequest request{*data().document};
    ExportOptionValues& options = request.getExportOptionValues();
};

// Returns what a Python script prints about a file, which it knows as `path`.
inline std::string askPython(const TempFolder& folder, const std::string& path, const std::string& script) {
    folder.write("reader.py", "import sys\npath = sys.argv[1]\n" + script);
    return runShell("/usr/bin/python3 -X utf8 " + folder.path("reader.py") + " " + path);
}

inline std::multiset<std::string> wordsOf(const std::string& text) {
    std::istringstream stream(text);
    return {std::istream_iterator<std::string>(stream), {}};
}

// Returns the texts in the page's body, separated by spaces, or the parser's complaint if the markup isn't
// well formed.
inline std::string textOfHtml(const TempFolder& folder, const std::string& path) {
    return askPython(folder, path, R"(
import xml.etree.ElementTree as tree
body = tree.parse(path).find('{*}body')
for style in body.findall('{*}style'): style.clear()
print(' '.join(body.itertext())))");
}

// Returns the rows of a workbook's first sheet, with "|" between their cells.
inline std::string rowsOfSheet(const TempFolder& folder, const std::string& path) {
    return askPython(folder, path, R"(
import xlrd
sheet = xlrd.open_workbook(path).sheets()[0]
for row in range(sheet.nrows): print(*sheet.row_values(row), sep='|'))");
}

// Returns the first PNG in the markup, or none if that is damaged.
inline BitmapPtr pictureIn(const TempFolder& folder, const std::string& path) {
    const std::string png = askPython(folder, path, R"(
import base64, re
sys.stdout.buffer.write(base64.b64decode(re.search(r'iVBOR[A-Za-z0-9+/=\s]+', open(path).read())[0])))");
    const GlobalBlockPtr packed =
        decodePicture({reinterpret_cast<const BYTE*>(png.data()), png.size()}).bitmap;
    return packed ? Bitmap::fromPacked(packed->bytes()) : nullptr;
}

}  // namespace varnock
