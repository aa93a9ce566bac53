// Reads and writes group options in the saved data of the oldest files. Fields are stored by their positions
// in the field manager, because they aren't objects of that archive.
#include "fields/manager/field_manager.h"
#include "fields/manager/stored_references.h"
#include "foundation/archives/archive_values.h"
#include "model/report/report_definition.h"

namespace varnock {

namespace {

constexpr WORD archiveVersion = 1280;

// Reads or writes one value after the other, depending on the archive's direction. Throws like the archive.
class ArchivedValues {
public:
    // Binds to the caller's archive without owning it, so the archive must outlive this object.
    explicit ArchivedValues(CArchive& archive) : archive_(archive) {}

    bool loading() const { return archive_.isLoading(); }
    // Stores a value in two bytes, whatever the size of `T`. Reading extends the sign, so a LONG
    // must lie between -32768 and 32767 to come back unchanged. A bool becomes true for any stored
    // number but 0.
    template <class T>
    void int16(T& value) {
        if (loading()) {
            value = static_cast<T>(archive_.readValue<std::int16_t>());
        } else {
            archive_.writeValue(static_cast<WORD>(value));
        }
    }
    // Only reading can fail here, because writing leaves the local number as it was.
    void version() {
        WORD version = archiveVersion;
        int16(version);
        if (version != archiveVersion) check(errors::wrongVersion);
    }
    void string(CString& text) {
        if (loading()) {
            text = archive_.readString();
        } else {
            archive_.writeString(text);
        }
    }
    // Turns an error code into an exception, so that one failing step ends the whole sequence.
    static void check(ErrorNumber error) {
        if (error) throwErrorCode(setError(error));
    }

private:
    CArchive& archive_;
};

}  // namespace

ErrorNumber RDValueRangeList::serializeArchive(CArchive& archive) {
    return guarded([&] {
        ArchivedValues values(archive);
        values.version();
        WORD count = static_cast<WORD>(ranges.size());
        // More than 65535 ranges don't fit the stored count: 65536 would become 0.
        if (count != ranges.size()) values.check(errors::notSupported);
        values.int16(count);
        // Creates the ranges one by one, so that a damaged count fails at the end of the archive.
        std::vector<RDValueRange> loaded;
        for (WORD i = 0; i < count; ++i) {
            bool isThere = true;
            values.int16(isThere);
            // An absent element has nothing after its flag, so fewer ranges than `count` may be
            // loaded.
            if (!isThere) continue;
            values.version();
            // The reference holds only until the next `emplace_back`, which may move the ranges.
            RDValueRange& range = values.loading() ? loaded.emplace_back() : ranges[i];
            values.string(range.name);
            values.string(range.formula);
        }
        values.int16(othersMode);
        if (!values.loading()) return;
        dropUnknownMode();
        // Replaces the ranges only after everything has been read, so an earlier error leaves the
        // old ones in place.
        ranges = std::move(loaded);
    });
}

// Both directions run through the same calls, so their order is the stored format.
ErrorNumber RDGroupOptions::serializeArchive(CArchive& archive) {
    if (!report_ || !report_->getFieldManager()) return errors::notSupported;
    const RDFieldManager& manager = *report_->getFieldManager();
    return guarded([&] {
        ArchivedValues values(archive);
        const auto reference = [&](FieldReference& slot) {
            if (!values.loading()) return values.check(writeFieldReferenceToArchive(archive, slot.get()));
            RDFieldDefinition* field = nullptr;
            values.check(readFieldReferenceFromArchive(archive, manager, field));
            setStoredField(slot, field);
        };

        values.version();
        reference(conditionField_);
        values.int16(condition_);
        values.int16(sortDirection_);
        // The direction is stored twice. When loading, the second value is read only to move past
        // it.
        QVSortDirection again = sortDirection_;
        values.int16(again);
        // Judges field, condition and direction together, so all three must have been read.
        if (values.loading()) dropUnsoundOrder();
        RDGroupAreaPair* owner = ownerGroup_;
        if (values.loading()) {
            values.check(archiveReadObjectSafe(archive, owner));
        } else {
            values.check(archiveWriteObjectSafe(archive, owner));
        }
        bool hasGroups = specifiedGroups_ != nullptr;
        values.int16(hasGroups);
        if (values.loading()) specifiedGroups_ = hasGroups ? std::make_unique<RDValueRangeList>() : nullptr;
        if (hasGroups) {
            const ErrorNumber error = specifiedGroups_->serializeArchive(archive);
            // Keeps `specifiedGroups_` either null or filled, as `checkSpecifiedOrder` expects.
            // Comes before the check, so that a failed read leaves no empty list either.
            if (specifiedGroups_->ranges.empty()) specifiedGroups_.reset();
            values.check(error);
        }
        CString others = specifiedOthersName_;
        values.string(others);
        if (values.loading()) setSpecifiedOthersName(others);
        values.int16(topN_);
        values.int16(discardOtherGroups_);
        values.string(topNOthersName_);
        reference(groupNameField_);
        reference(orderFormula_);
        // Comes last, because attached options now derive their name field and order formula from
        // the values above. With those two slots still empty, it would look up or create fields
        // for them.
        if (values.loading()) setOwnerGroup(owner);
    });
}

}  // namespace varnock
