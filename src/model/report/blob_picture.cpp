// Finds a picture among the large values of a database field.
#include "fields/definitions/field_definition.h"
#include "foundation/drawing/global_memory.h"
#include "model/report/report_definition.h"
#include "platform/drawing/packed_bitmap.h"

namespace varnock {

namespace {

constexpr int maxParts = 100;

// Whether the block begins like a picture. Nothing is decoded.
bool isPictureBlob(const GlobalBlock& block) {
    using namespace std::string_view_literals;
    const std::string_view bytes(reinterpret_cast<const char*>(block.bytes().data()), block.bytes().size());
    constexpr std::string_view beginnings[] = {
        "\xD7\xCD\xC6\x9A"sv,    // a placeable metafile
        "\x01\0\x09\0\0\x01"sv,  // a plain metafile of version 1
        "\x01\0\x09\0\0\x03"sv,  // a plain metafile of version 3
        "\x15\x1C"sv,            // an object of another program
        "\xC5\xD0\xD3\xC6"sv,    // PostScript with a preview
        "\x89PNG\r\n\x1A\n"sv,  "\xFF\xD8\xFF"sv, "II*\0"sv, "MM\0*"sv,
    };
    constexpr std::size_t fileHeaderLength = 14;
    constexpr std::size_t enhancedSignatureAt = 40;
    const auto begins = [&](std::string_view start) {
        return bytes.size() > start.size() && bytes.starts_with(start);
    };
    return isValidDib(&block) || std::ranges::any_of(beginnings, begins) ||
           (begins("BM") && bytes.size() > fileHeaderLength &&
            readPackedBitmap(block.bytes().subspan(fileHeaderLength))) ||
           (bytes.size() > enhancedSignatureAt + 4 && bytes.substr(enhancedSignatureAt, 4) == " EMF");
}

}  // namespace

GlobalBlockPtr RDReportDefinition::findPictureInBlob(RDFieldDefinition& field) const {
    if (field.valueType() != ValueType::blob || !database_) return nullptr;
    const std::unique_ptr<BlobReader> reader = database_->openBlob(field);
    for (int i = 0; reader && i < maxParts; ++i) {
        GlobalBlockPtr part;
        if (reader->readNext(part) || !part) break;
        if (isPictureBlob(*part)) return part;
    }
    return nullptr;
}

}  // namespace varnock
