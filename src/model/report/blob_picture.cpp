// Pictures inside large values of the database, which may have other things around them.
#include "fields/definitions/field_definition.h"
#include "foundation/drawing/global_memory.h"
#include "model/report/report_definition.h"
#include "platform/drawing/picture_decoder.h"
#include "platform/drawing/placeable_metafile.h"

namespace varnock {

namespace {

constexpr int mostParts = 100;

bool isPictureBlob(const GlobalBlock& block) {
    return isValidDib(&block) || decodePicture(block.bytes()).bitmap ||
           placeableMetafileToEnhanced(block.bytes());
}

}  // namespace

GlobalBlockPtr RDReportDefinition::findPictureInBlob(RDFieldDefinition& field) const {
    if (field.valueType() != ValueType::blob || !database_) return nullptr;
    const std::unique_ptr<BlobReader> reader = database_->openBlob(field);
    for (int i = 0; reader && i < mostParts; ++i) {
        GlobalBlockPtr part;
        if (reader->readNext(part) || !part) break;
        if (isPictureBlob(*part)) return part;
    }
    return nullptr;
}

}  // namespace varnock
