/*
 * Saves and loads the embedded and linked objects of a document, makes static items from picture
 * files, and updates links. A picture file is tried as a metafile first and then as a bitmap, and
 * both ways end in `createStatic`. When the class of a link's source has changed, the item binds
 * to the source again and repeats the failed call once. `CZOleLinkInfo` updates links through the
 * same path, and can first check that their sources exist.
 */
#include "foundation/document/ole_item.h"

#include <algorithm>

#include "foundation/document/document.h"
#include "foundation/document/document_messages.h"
#include "foundation/drawing/global_memory.h"
#include "foundation/drawing/twips_mapping.h"
#include "foundation/errors/error_chain.h"
#include "foundation/errors/machine_failures.h"
#include "foundation/files/disk_file.h"
#include "foundation/files/named_files.h"
#include "foundation/text/message_box.h"
#include "platform/base/byte_order.h"
#include "platform/drawing/placeable_metafile.h"

namespace varnock {

VARNOCK_STORED_CLASS_RECORD(CZOleItem, COleClientItem)

namespace {

ErrorNumber readFile(TextView path, std::vector<BYTE>& bytes) {
    CZFile file;
    if (ErrorNumber error = file.open(path, CFile::modeRead | CFile::shareDenyWrite)) return error;
    bytes.resize(file.getLength());
    std::uint32_t done = 0;
    const ErrorNumber error = file.read(bytes.data(), static_cast<std::uint32_t>(bytes.size()), done);
    // Cuts the buffer to what was really read, so that a short read leaves no zero bytes at its
    // end.
    bytes.resize(done);
    return error;
}

}  // namespace

CZOleItem::CZOleItem(CZDoc* document) : COleClientItem(document) {}

ErrorNumber CZOleItem::save(TslvStream& stream) {
    // `load` reads these three values in the same order and widths, followed by the object itself.
    if (ErrorNumber error = stream.writeInt32(itemNumber())) return error;
    if (ErrorNumber error = stream.writeInt16(hasMoniker())) return error;
    if (ErrorNumber error = stream.writeInt32(drawAspect())) return error;
    return saveObject();
}

ErrorNumber CZOleItem::load(TslvStream& stream) {
    // Reads into local variables, so that a failed read leaves the item's place unchanged. The
    // place is set before the object is loaded.
    DWORD number = 0;
    bool moniker = false;
    DrawAspect aspect{};
    if (ErrorNumber error = stream.readInt32(number)) return error;
    if (ErrorNumber error = stream.readInt16(moniker)) return error;
    if (ErrorNumber error = stream.readInt32(aspect)) return error;
    setPlace(number, moniker, aspect);
    return loadObject();
}

ErrorNumber CZOleItem::saveObject() {
    return guarded([&] { saveItem(); });
}

ErrorNumber CZOleItem::loadObject() {
    return guarded([&] { loadItem(); });
}

ErrorNumber CZOleItem::createFromPictureFile(TextView path) {
    std::vector<BYTE> bytes;
    // Gives up here just for failures of the machine. After others it goes on, and
    // `loadPictureFile` below tries the path itself and gives the error to return.
    if (ErrorNumber error = readFile(path, bytes); isFailureOfMachine(error))
        return setError(error, errors::none, path);
    const auto made = [](bool success) { return success ? errors::none : errors::memoryFull; };
    // The size is checked first, because the key takes four bytes. If a file has the key but can't
    // be converted, it isn't tried as another metafile, but goes on to the bitmap reader.
    if (bytes.size() >= 4 && loadLittle<DWORD>(bytes.data()) == placeableMetafileKey) {
        if (MetafilePtr picture = placeableMetafileToEnhanced(bytes)) {
            return made(createFromEnhMetafile(std::move(picture)));
        }
    } else if (MetafilePtr picture = Metafile::fromBits(bytes)) {
        const bool enhanced = picture->form() == Metafile::Form::enhanced;
        // An enhanced metafile is used as it is, while an older one is converted from the bytes of
        // the file.
        return made(enhanced ? createFromEnhMetafile(std::move(picture)) : createFromMetafile(bytes));
    }

    CZGlobalMemory bitmap;
    JpegSourcePtr jpeg;
    if (ErrorNumber error = bitmap.loadPictureFile(path, &jpeg)) {
        // Too little memory says nothing about the file, so the path is added just to other
        // errors.
        return error == errors::memoryFull ? error : setError(error, errors::none, path);
    }
    return made(createFromDib(bitmap.detach(), std::move(jpeg)));
}

bool CZOleItem::createFromEnhMetafile(MetafilePtr metafile) {
    if (!metafile) return false;
    // Must be read before the metafile is moved into the new item, which leaves the pointer empty.
    const SIZE extent{metafile->frame().width(), metafile->frame().height()};
    createStatic({.extent = extent, .metafile = std::move(metafile)});
    return true;
}

bool CZOleItem::createFromMetafile(std::span<const BYTE> windowsMetafile, SIZE extent) {
    return createFromEnhMetafile(convertToEnhancedMetafile(windowsMetafile, extent));
}

bool CZOleItem::createFromDib(GlobalBlockPtr bitmap, JpegSourcePtr jpeg) {
    if (!isValidDib(bitmap.get())) return false;
    // Converts twips to hundredths of a millimetre: a bitmap one inch wide has 1440 twips, which
    // become 2540.
    const SIZE extent = twipsToHiMetric(CZGlobalMemory(bitmap).getSizeInTwips());
    createStatic({.extent = extent, .bitmap = std::move(bitmap), .jpeg = std::move(jpeg)});
    return true;
}

bool CZOleItem::getLinkSource(CString& name) const {
    const LinkSource* source = linkSource();
    // Leaves `name` unchanged if there is no link or its source has no name.
    if (!source || source->moniker.displayName.empty()) return false;
    name = source->moniker.displayName;
    return true;
}

bool CZOleItem::drawStretched(DeviceContext& context, const RECT& target) {
    // Drawing may lead back to this item. The inner call then draws nothing and reports success,
    // which ends the recursion.
    if (drawing_) return true;
    drawing_ = true;
    bool drawn = false;
    // Catches exceptions, so that `drawing_` is reset below. Otherwise the item would stay blank
    // from then on. After an exception the result is false.
    guarded([&] {
        const StretchModeGuard smooth(context, context.toDevice(POINT{target.left, target.top}));
        drawn = picture().draw(context, target);
    }).ignore();
    drawing_ = false;
    return drawn;
}

bool CZOleItem::createRebinding(const ItemCreation& wanted) {
    if (create(wanted)) return true;
    // Just a changed class is worth a second attempt, and it is made once. After any other
    // failure, or if binding fails, the user gets a message.
    if (lastStatus() == OLE_E_CLASSDIFF && bindLinkSource() && create(wanted)) return true;
    reportObjectFailure(*this);
    return false;
}

bool CZOleItem::updateLinkRebinding() {
    if (updateLink()) return true;
    // Works like `createRebinding`, but leaves it to the caller to report a failure.
    return lastStatus() == OLE_E_CLASSDIFF && bindLinkSource() && updateLink();
}

void reportObjectFailure(COleClientItem& item) {
    // Shows the general message just if the item hasn't taken the failure itself.
    if (item.takeFailure(item.lastStatus())) return;
    messageBoxFromIds(messages::generalCaption, messages::objectFailed, messageBoxStyle::exclamation);
}

bool CZOleLinkInfo::updateLink(COleClientItem& link) const {
    const LinkSource* source = link.linkSource();
    // A missing source fails at once, without an attempt to reach it.
    if (checkSources_ && source && !monikerSourceExists(source->moniker)) return false;
    auto* own = objectCast<CZOleItem>(&link);
    return own ? own->updateLinkRebinding() : link.updateLink();
}

bool CZOleLinkInfo::monikerSourceExists(const Moniker& moniker) {
    switch (moniker.kind) {
        case Moniker::Kind::composite:
            // Each part must exist. For an object within a file, the file is looked up, while a
            // part of a kind not listed here passes by default.
            return std::ranges::all_of(moniker.parts, monikerSourceExists);
        case Moniker::Kind::file:
            return !moniker.displayName.empty() && fileExists(moniker.displayName);
        case Moniker::Kind::url:
            // A web address isn't looked up but counts as missing, so with `checkSources_` set
            // such a link isn't updated.
            return false;
        default:
            return true;
    }
}

}  // namespace varnock
