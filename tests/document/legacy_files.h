// Report files of version 4 and earlier, put together record by record.
#pragma once

#include <bit>
#include <cmath>

#include "foundation/buffers/imploder.h"
#include "foundation/files/memory_files.h"
#include "running_report.h"
#include "support/compound_files.h"

namespace varnock::legacy_file {

using Bytes = std::string;

inline Bytes words(std::initializer_list<int> numbers) {
    Bytes bytes;
    for (const int number : numbers) bytes += {static_cast<char>(number), static_cast<char>(number >> 8)};
    return bytes;
}
inline Bytes dword(std::size_t number) {
    return words({static_cast<int>(number), static_cast<int>(number >> 16)});
}
inline Bytes real(double number) {
    const auto bytes = std::bit_cast<std::array<char, sizeof number>>(number);
    return {bytes.begin(), bytes.end()};
}
inline Bytes padded(Bytes bytes, std::size_t size) {
    bytes.resize(size);
    return bytes;
}
inline Bytes chunk(int tag, const Bytes& data = {}) {
    return words({tag, static_cast<int>(data.size())}) + data;
}
inline Bytes text(int tag, const Bytes& characters) {
    return chunk(tag, characters + '\0');
}
inline Bytes imploded(const Bytes& bytes) {
    CZMemoryFile source;
    source.attach({bytes.begin(), bytes.end()}, 0);
    CZMemoryFile destination;
    EXPECT_TRUE(CZImploder(&source, &destination).implode());
    const std::vector<BYTE> packed = destination.detach();
    return {packed.begin(), packed.end()};
}

// --- Fields.

struct Column {
    Bytes name;
    int type;
    int length;
};
inline Bytes describeTable(const Bytes& source, const std::vector<Column>& columns) {
    Bytes bytes = chunk(0x2000, words({0, 1, 0}) + "R") + chunk(0x2003, words({1, 0})) + source +
                  chunk(0x2007, words({static_cast<int>(columns.size())}));
    for (const auto& [name, type, length] : columns)
        bytes += text(0x2008, name) + chunk(0x2009, padded(words({type, length}), 18)) + text(0x203A, "");
    return bytes + chunk(0x200A, words({0})) + chunk(0x200D, words({0}));
}
inline const Column lostColumns[] = {{"region", 11, 8}, {"item", 11, 8}, {"amount", 6, 8}, {"note", 13, 4}};
// Describes a table whose database is missing, so all that a report shows comes from its file.
inline Bytes lostTable() {
    return describeTable(text(0x2006, "PQSODBC.DLL") + text(0x2004, "sales") + text(0x2005, "") +
                             text(0x2011, "sales") + chunk(0x2012, words({1, 0, 0, 1, 0, 0})) +
                             text(0x2019, "ODBC - Gone") + text(0x201A, "Gone") + text(0x201B, "") +
                             text(0x201C, "") + text(0x2021, ""),
                         {std::begin(lostColumns), std::end(lostColumns)});
}

inline Bytes reference(const Bytes& body, int savedOffset = 0, int savedIndex = 0) {
    return chunk(4103, words({0, savedOffset, savedIndex})) + body;
}
inline const Bytes region = reference(text(4104, "sales.region"), 1, 0);
inline const Bytes product = reference(text(4104, "sales:item"), 9, 1);
inline const Bytes amount = reference(text(4140, Bytes(8, 'x') + "sales.amount"), 17, 2);
inline const Bytes note = reference(text(4104, "sales.note"), 25, 3);
inline Bytes literal(const Bytes& characters) {
    return reference(text(4120, characters));
}
inline Bytes sumOf(const Bytes& field, int area = 0xFFFF) {
    return reference(chunk(4112, words({0, 0, 0, 0, area}))) + field;
}

// --- Saved records. Their fields are at the positions that the references above contain.

struct Sale {
    Bytes region;
    Bytes item;
    double amount;
    Bytes note;
};
inline const Sale sales[] = {
    {"South", "plums", 3, ""}, {"North", "apples", 1, "cr\xE8me"}, {"South", "pears", 2, "ripe"}};
inline constexpr int saleSize = 29;

inline Bytes saleImage(const Sale& sale, std::size_t memoPosition) {
    return static_cast<char>(sale.note.empty() ? 7 : 15) + padded(sale.region, 8) + padded(sale.item, 8) +
           real(sale.amount * 100) + dword(memoPosition);
}
inline Bytes memoOf(const Sale& sale) {
    return dword(sale.note.size() + 1) + sale.note + '\0';
}

// Returns the saved data. Its records were last shown in the reverse order of the file.
inline Bytes savedSales(const Bytes& header) {
    Bytes records = header;
    Bytes memos;
    for (const Sale& sale : sales) {
        records += saleImage(sale, memos.size()) + dword(0);
        memos += memoOf(sale);
    }
    return chunk(4142, imploded(records.substr(0, 40))) + chunk(4142, imploded(records.substr(40))) +
           chunk(4143, imploded(memos)) + chunk(4153, imploded(words({0, 2, 0, 1, 0, 0})));
}

// --- Bands.

inline const Bytes font = chunk(4106, padded(padded("Arial", 32) + words({0, 0, 0, 10}), 43));

// Returns a field, which shows numbers without decimals.
inline Bytes item(int left, const Bytes& shown, int textMode = 0) {
    const Bytes place = words({left, 1400, 0, 1, 0, 0, 0, 1, 0, 1}) + '\0' + words({2});
    return chunk(4102, padded(place, 76) + words({textMode, 0})) + font + shown;
}
inline Bytes run(const Bytes& characters) {
    return chunk(4100, words({static_cast<int>(characters.size())})) + font + text(4101, characters + "?");
}
inline Bytes line(std::initializer_list<Bytes> items, std::initializer_list<Bytes> runs = {}) {
    Bytes bytes = chunk(4099, words({static_cast<int>(runs.size()), static_cast<int>(items.size())}));
    for (const auto& parts : {runs, items}) {
        for (const Bytes& part : parts) bytes += part;
    }
    return bytes;
}

struct BandOptions {
    bool visible = true;
    bool suppressesBlankLines = false;
    std::vector<Bytes> graphics{};
};
inline Bytes band(int kind, std::initializer_list<Bytes> lines = {}, const BandOptions& options = {}) {
    Bytes bytes =
        chunk(4098, words({static_cast<int>(lines.size()), kind, options.visible, 0, 0, 0,
                           options.suppressesBlankLines, 0, 0, static_cast<int>(options.graphics.size())}));
    for (const Bytes& part : lines) bytes += part;
    for (const Bytes& part : options.graphics) bytes += part;
    return bytes;
}

inline Bytes graphic(int left, int size, const Bytes& body) {
    return chunk(4123, words({0, 1, 0, 100, 100, 0, 0, 0, 0, 0, 0, left, 0, left + size, size})) + body;
}
inline Bytes oneDot(DWORD colour) {
    return padded(dword(40) + dword(1) + dword(1) + words({1, 24}), 40) + dword(colour);
}
inline Bytes picture() {
    const Bytes bitmap = oneDot(0xFF0000);
    return chunk(4124, dword(bitmap.size()) + dword(0) + words({1})) + text(4125, "logo.bmp") +
           chunk(4126, bitmap);
}
// Returns a chart. Its axis scales itself, so the stored limits may be any numbers, and even NaN.
inline Bytes chart(int type, const Bytes& values) {
    return chunk(4154, dword(9) + words({0, 0xFFFF, type, 0}) + real(0) + real(std::nan(""))) + values +
           chunk(4156, imploded("settings")) + chunk(4155, padded("Harvest", 15));
}

// --- The whole.

struct Report {
    int major = 4;
    Bytes selection{};
    Bytes database = lostTable();
    Bytes printer{};
    Bytes formulas = chunk(4107, words({0}));
    std::vector<Bytes> recordSorts{};
    std::vector<Bytes> groupSorts{};
    std::vector<Bytes> bands{};
    std::vector<Bytes> groups{};
    std::vector<Bytes> lines{};
    std::vector<Bytes> boxes{};
    bool hasData = true;
    // Presence bits and values of the formulas that have the same value for all records.
    Bytes savedHeader{};
    Bytes options{};

    Bytes bytes() const {
        const auto count = [](const std::vector<Bytes>& list) { return static_cast<int>(list.size()); };
        const Bytes version = words({major, 0}) + '\0';
        Bytes file =
            chunk(4096, version + version +
                            words({count(bands), count(groups), count(recordSorts), count(groupSorts),
                                   count(lines), count(boxes), 0, 0, 1, hasData, 1, 1}) +
                            version + dword(2450000) + dword(0) + words({0, saleSize}) +
                            dword(std::size(sales)) + words({0, 0}) + dword(12) + words({0}));
        file += text(4121, "Fruit") + text(4111, selection) + text(4111, "") + chunk(4097, database) +
                printer + chunk(4130, words({360, 400, 360, 400})) + formulas;
        for (const auto* list : {&recordSorts, &groupSorts, &bands, &groups, &lines, &boxes}) {
            for (const Bytes& part : *list) file += part;
        }
        return file + (hasData ? savedSales(savedHeader) : "") + options;
    }
};

}  // namespace varnock::legacy_file
