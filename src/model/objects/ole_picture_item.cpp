/*
 * Stores the item of an OLE object in record 189, reads it from there or from an archive, and
 * reports size changes to the owning object. Both ways of loading replace an unreadable item with
 * an empty picture and tell the user, unless the machine itself failed. The record path still
 * returns the error, whereas the archive path swallows it, so that loading goes on.
 */
#include "model/objects/ole_picture_item.h"

#include "foundation/document/document.h"
#include "foundation/drawing/twips_mapping.h"
#include "foundation/errors/error_chain.h"
#include "foundation/errors/machine_failures.h"
#include "foundation/records/record_stream.h"
#include "foundation/text/message_box.h"
#include "model/objects/ole_object.h"
#include "platform/storage/read_failures.h"

namespace varnock {

VARNOCK_STORED_CLASS_RECORD(RDOleItem, CZOleItem)

namespace {

constexpr WORD itemRecord = 189;
constexpr LONG brokenItemCaption = 17202;
constexpr LONG brokenItemText = 17203;
constexpr DWORD exclamationIcon = 48;
constexpr SIZE iconSize{360, 360};

}  // namespace

bool RDOleItem::getExtentInTwips(SIZE& size) const {
    const SIZE extent = picture().extent;
    // One missing dimension makes the whole extent unknown: 500 by 0 gives false and the icon size
    // of 360 by 360.
    const bool isKnown = extent.cx > 0 && extent.cy > 0;
    size = isKnown ? hiMetricToTwips(extent) : iconSize;
    return isKnown;
}

ErrorNumber RDOleItem::save(TslvStream& stream) {
    if (ErrorNumber error = stream.beginRecord(itemRecord, TslvStream::reportVersion, LengthWidth::one))
        return error;
    const ErrorNumber error = CZOleItem::save(stream);
    // Ends the record even after a failed save; the first error is the one returned.
    const ErrorNumber closed = stream.endRecord();
    return error ? error : closed;
}

ErrorNumber RDOleItem::load(TslvStream& stream) {
    WORD version = TslvStream::reportVersion;
    if (ErrorNumber error = stream.openRecord(itemRecord, version)) return error;
    const ErrorNumber error = CZOleItem::load(stream);
    const ErrorNumber closed = stream.closeRecord();
    if (!error) return closed;
    if (!isFailureOfMachine(error)) becomeEmptyPicture();
    return error;
}

ErrorNumber RDOleItem::read(TslvStream& stream, std::unique_ptr<RDOleItem>& item) {
    item = std::make_unique<RDOleItem>(dynamic_cast<CZDoc*>(stream.document()));
    const ErrorNumber error = item->load(stream);
    // Drops the empty picture that `load` may have left, so the caller gets either an item or an
    // error.
    if (error) item.reset();
    return error;
}

// Replaces an object that can't be read by an empty picture, so that the rest of an old report can be opened.
void RDOleItem::Serialize(CArchive& archive) {
    try {
        CZOleItem::Serialize(archive);
    } catch (const COleException& failure) {
        if (isFailureOfMachine(failure.status)) throw;
        becomeEmptyPicture();
    }
}

void RDOleItem::becomeEmptyPicture() {
    createStatic({});
    messageBoxFromIds(brokenItemCaption, brokenItemText, exclamationIcon);
}

void RDOleItem::OnChange(ItemChange change, DWORD detail) {
    CZOleItem::OnChange(change, detail);
    const bool changesPicture = change == ItemChange::changed || change == ItemChange::changedState ||
                                change == ItemChange::changedAspect;
    // An item has no owner while `read` loads it, so there is nothing to fit yet.
    if (owner_ && changesPicture) owner_->refitToItem();
}

}  // namespace varnock
