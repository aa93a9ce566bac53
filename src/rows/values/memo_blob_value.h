// The values that are too large for a record's image: memos, blobs and long texts.
#pragma once

#include <functional>
#include <span>

#include "fields/value_types.h"
#include "foundation/errors/error_number.h"
#include "platform/memory/global_blocks.h"
#include "platform/text/string.h"

namespace varnock {

// A memo, a blob or a long text. It is in memory, or still in the saved data. Copies share the memory. A new
// object is a null.
class DSMemoBlobValue {
public:
    // Fills all of `buffer`. Must keep alive what it reads from.
    using Reader = std::function<ErrorNumber(std::span<BYTE> buffer)>;

    explicit DSMemoBlobValue(ValueType type = ValueType::string, DWORD slotOffset = 0)
        : type_(type), slotOffset_(slotOffset) {}

    ValueType valueType() const noexcept { return type_; }
    // The offset of the field's slot in the record's image.
    DWORD slotOffset() const noexcept { return slotOffset_; }
    // In bytes, including the terminating zero of a text; 0 for a null.
    DWORD size() const noexcept { return size_; }
    bool isLoaded() const noexcept { return !reader_; }

    // Each of these replaces the previous value.
    void setMemoData(CString text);
    void setBlobData(GlobalBlockPtr blob);
    // Sets a source that `load` reads. The caller must check that it has `size` bytes.
    void setSource(DWORD size, Reader reader);
    void freeData();

    // Reads the value from its source, unless it is already in memory.
    ErrorNumber load();
    // These are empty until the value is loaded.
    const CString& getMemoData() const noexcept { return text_; }
    const GlobalBlockPtr& getBlobData() const noexcept { return blob_; }
    std::span<const BYTE> bytes() const noexcept;

private:
    ValueType type_;
    DWORD slotOffset_;
    DWORD size_ = 0;
    CString text_;
    GlobalBlockPtr blob_;
    Reader reader_;
};

}  // namespace varnock
