/*
 * Implements streams as positions in the content of an element. Clones share one `OpenStream`,
 * which holds the element and its bond, while each `Stream` has its own position. Reads go
 * straight to the content. Writes and changes of size go through `change`, which first gives the
 * element content of its own and marks the transaction as changed, so that a commit of the storage
 * picks them up.
 */
#include "platform/storage/open_elements.h"

namespace varnock {

namespace {

// The state that a stream shares with its clones. When the last of them is released, the element can be
// opened again.
struct OpenStream final : Counted<OpenStream> {
    explicit OpenStream(OpenElement opened) : at(std::move(opened)) {}
    ~OpenStream() {
        // Ignores failures to move bytes to the workspace, because the commit writes the rest and can report
        // errors.
        if (at.bond->holds())
            guardedStorage([&] { return at.element->content->settle(*at.transaction->file); });
        // Must come after the check above, which would otherwise always fail and leave the bytes
        // unsettled.
        at.bond->end();
    }

    OpenElement at;
};

class Stream final : public InterfaceObject<IStream> {
public:
    Stream(CountedPtr<OpenStream> stream, std::uint64_t position)
        : stream_(std::move(stream)), at_(stream_->at), position_(position) {}

    // Reports and skips the bytes that were read even if the read then fails. If 10 of 100 bytes
    // arrive before an error, `done` is 10 and the position has moved by 10. A null buffer is
    // allowed only for a count of 0.
    HRESULT Read(void* buffer, ULONG count, ULONG* done) override {
        if (done) *done = 0;
        if (!buffer && count > 0) return STG_E_INVALIDPOINTER;
        if (!at_.bond->holds()) return STG_E_REVERTED;
        if (!at_.mayRead()) return STG_E_ACCESSDENIED;
        const HRESULT result = guardedStorage([&] {
            ULONG read = 0;
            const HRESULT part = at_.element->content->read(position_, buffer, count, &read);
            position_ += read;
            if (done) *done = read;
            return part;
        });
        at_.transaction->file->noteRead(result);
        return result;
    }

    HRESULT Write(const void* buffer, ULONG count, ULONG* done) override {
        if (done) *done = 0;
        if (!buffer && count > 0) return STG_E_INVALIDPOINTER;
        return change([&](StreamContent& content, WorkspaceSource& source) {
            // A write of no bytes still passes through `change`, so a reverted stream or one
            // without write access reports its error.
            if (count == 0) return S_OK;
            const HRESULT result = content.write(position_, buffer, count, source);
            if (failed(result)) return result;
            // The position moves only after success, by the full count. After a failure it is
            // unchanged and `done` stays 0.
            position_ += count;
            if (done) *done = count;
            return S_OK;
        });
    }

    // Moves the position, also past the end, since there is no upper check against the size. A
    // failure leaves it unchanged.
    HRESULT Seek(std::int64_t offset, SeekOrigin origin, std::uint64_t* position) override {
        if (!at_.bond->holds()) return STG_E_REVERTED;
        std::uint64_t base = 0;
        switch (origin) {
            case SeekOrigin::begin:
                break;
            case SeekOrigin::current:
                base = position_;
                break;
            case SeekOrigin::end:
                base = at_.element->content->size();
                break;
            default:
                return STG_E_INVALIDFUNCTION;
        }
        std::int64_t target = 0;
        // Refuses targets that overflow or lie before the start. From position 10, an offset of
        // -11 gives -1 and thus STG_E_INVALIDFUNCTION, while -10 leads to 0.
        if (__builtin_add_overflow(static_cast<std::int64_t>(base), offset, &target) || target < 0) {
            return STG_E_INVALIDFUNCTION;
        }
        position_ = static_cast<std::uint64_t>(target);
        if (position) *position = position_;
        return S_OK;
    }

    HRESULT SetSize(std::uint64_t size) override {
        return change(
            [&](StreamContent& content, WorkspaceSource& source) { return content.setSize(size, source); });
    }

    HRESULT CopyTo(IStream* target, std::uint64_t count, std::uint64_t* read,
                   std::uint64_t* written) override {
        if (read) *read = 0;
        if (written) *written = 0;
        if (!target) return STG_E_INVALIDPOINTER;
        return guardedStorage([&] {
            // Reads the size first, because a stream that is copied to its own end would otherwise grow
            // forever.
            const std::uint64_t size = at_.element->content->size();
            // The inner `min` keeps the subtraction from wrapping around if the position is past
            // the end. With a size of 100, position 120 leaves 0 bytes, and position 80 leaves 20
            // of a requested 50.
            std::uint64_t left = std::min(count, size - std::min(size, position_));
            std::vector<BYTE> buffer(std::min<std::uint64_t>(left, 1 << 18));
            while (left > 0) {
                ULONG got = 0;
                ULONG put = 0;
                const auto part = static_cast<ULONG>(std::min<std::uint64_t>(left, buffer.size()));
                // Uses Read, so the position of this stream moves along, and the bond and the
                // access are checked for each part.
                if (const HRESULT result = Read(buffer.data(), part, &got); failed(result)) return result;
                if (got == 0) break;
                const HRESULT result = target->Write(buffer.data(), got, &put);
                // Counts both sides before looking at the result, so the caller learns how far the
                // copy got. After a failed or short write, `read` can be larger than `written`.
                if (read) *read += got;
                if (written) *written += put;
                if (failed(result)) return result;
                if (put != got) return STG_E_MEDIUMFULL;
                left -= got;
            }
            return S_OK;
        });
    }

    // Do nothing, because streams have no transactions.
    HRESULT Commit(DWORD) override { return at_.bond->holds() ? S_OK : STG_E_REVERTED; }
    HRESULT Revert() override { return at_.bond->holds() ? S_OK : STG_E_REVERTED; }

    // The clone starts at the current position and moves independently. It keeps the element open
    // even after this stream is released.
    HRESULT Clone(IStream** out) override {
        if (!out) return STG_E_INVALIDPOINTER;
        *out = nullptr;
        if (!at_.bond->holds()) return STG_E_REVERTED;
        return guardedStorage([&] {
            *out = CountedPtr<IStream>(new Stream(stream_, position_)).detach();
            return S_OK;
        });
    }

    HRESULT Stat(ElementInfo* info) override { return at_.stat(info); }

private:
    template <class Operation>
    HRESULT change(Operation operation) {
        if (!at_.bond->holds()) return STG_E_REVERTED;
        if (!at_.mayWrite()) return STG_E_ACCESSDENIED;
        return guardedStorage([&] {
            RootFile& file = *at_.transaction->file;
            // Must come before the content is used, because it receives the element's pointer and
            // can replace the content behind it. Trees copied for a transaction must not see the
            // write.
            const HRESULT own = StreamContent::makeOwn(at_.element->content, file);
            if (failed(own)) return own;
            // Set before the operation, so it also covers one that fails after altering part of
            // the content.
            at_.transaction->changed = true;
            return operation(*at_.element->content, file);
        });
    }

    CountedPtr<OpenStream> stream_;
    // Refers into the object that `stream_` keeps alive. `stream_` must stay declared before it,
    // because the constructor initializes this reference through `stream_` after moving from its
    // parameter.
    OpenElement& at_;
    std::uint64_t position_;
};

}  // namespace

CountedPtr<IStream> makeStream(OpenElement opened) {
    return new Stream(new OpenStream(std::move(opened)), 0);
}

}  // namespace varnock
