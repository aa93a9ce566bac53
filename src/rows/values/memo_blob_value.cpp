#include "rows/values/memo_blob_value.h"

namespace varnock {

void DSMemoBlobValue::setMemoData(CString text) {
    freeData();
    size_ = static_cast<DWORD>((text.view().size() + 1) * sizeof(char16_t));
    text_ = std::move(text);
}

void DSMemoBlobValue::setBlobData(GlobalBlockPtr blob) {
    freeData();
    size_ = blob ? static_cast<DWORD>(blob->size()) : 0;
    blob_ = std::move(blob);
}

void DSMemoBlobValue::setSource(DWORD size, Reader reader) {
    freeData();
    size_ = size;
    if (size > 0) reader_ = std::move(reader);
}

void DSMemoBlobValue::freeData() {
    size_ = 0;
    text_.clear();
    blob_.reset();
    reader_ = nullptr;
}

ErrorNumber DSMemoBlobValue::load() {
    if (!reader_) return errors::none;
    if (isBlobType(type_)) {
        GlobalBlockPtr blob = GlobalBlock::allocate(size_);
        if (!blob) return errors::memoryFull;
        if (ErrorNumber error = reader_(blob->bytes())) return error;
        setBlobData(std::move(blob));
        return errors::none;
    }
    CString text;
    char16_t* units = text.writable(static_cast<LONG>(size_ / sizeof(char16_t) + 1));
    units[text.length() - 1] = 0;
    if (ErrorNumber error = reader_({reinterpret_cast<BYTE*>(units), size_})) return error;
    // Cuts the text at its first zero, which may come early or be missing in a damaged file.
    text.truncate(static_cast<LONG>(TextView(text.c_str()).size()));
    setMemoData(std::move(text));
    return errors::none;
}

std::span<const BYTE> DSMemoBlobValue::bytes() const noexcept {
    if (size_ == 0 || reader_) return {};
    if (blob_) return std::as_const(*blob_).bytes();
    return {reinterpret_cast<const BYTE*>(text_.c_str()), size_};
}

}  // namespace varnock
