/*
 * Reads the committed state of a file as a tree of elements, and writes a changed tree as the next
 * state. New bytes collect in a workspace, which is made when first needed. A commit completes the
 * workspace, offers it to the target, and only after that makes it the committed state. The next
 * change then starts with a new workspace.
 */
#include "platform/storage/root_file.h"

#include "platform/storage/compound_writer.h"

namespace varnock {

namespace {

constexpr DWORD defaultSectorSize = 512;
constexpr DWORD largeSectorSize = 4096;
// The largest file with sectors of the default size. Larger files need large sectors.
constexpr std::uint64_t maxFileSizeWithDefaultSectors = 0x7FFF0000;

// Returns how many bytes a commit has to add to the workspace.
std::uint64_t missingSize(const Element& element, const Workspace& workspace) {
    // Content that already has a place in the workspace costs nothing more, so only the rest is
    // added up, through all levels of the tree.
    std::uint64_t total =
        element.content && !element.content->placeIn(workspace) ? element.content->size() : 0;
    for (const auto& [name, child] : element.children) total += missingSize(*child, workspace);
    return total;
}

}  // namespace

HRESULT RootFile::makeWorkspace(DWORD sectorSize) {
    ReplacementFile file;
    if (const HRESULT result = target_->makeFile(file); failed(result)) return result;
    workspace_ = new Workspace(std::move(file), sectorSize);
    return S_OK;
}

// The pointer is borrowed. It is valid until a commit replaces or releases the workspace.
HRESULT RootFile::workspace(Workspace** out) {
    if (!workspace_) {
        if (const HRESULT result = makeWorkspace(defaultSectorSize); failed(result)) return result;
    }
    *out = workspace_.get();
    return S_OK;
}

HRESULT RootFile::readTree(CountedPtr<Element>* root) {
    if (form_ == Form::compound) {
        CountedPtr<CompoundImage> image;
        if (const HRESULT result = CompoundImage::open(committed_, &image); failed(result)) return result;
        return readElements(image, root);
    }
    // Without committed bytes the tree is just an empty root. A plain file appears as a root with
    // one stream that covers all its bytes.
    const CountedPtr<Element> made(new Element(ElementKind::storage));
    if (form_ == Form::plain) {
        std::uint64_t size = 0;
        if (const HRESULT result = committed_->GetSize(&size); failed(result)) return result;
        const CountedPtr<Element> contents(new Element(ElementKind::stream));
        contents->content = new StreamContent(committed_, 0, size);
        made->children.emplace(u"Contents", contents);
    }
    *root = made;
    return S_OK;
}

HRESULT RootFile::commit(const Element& root, DWORD flags) {
    Workspace* present = nullptr;
    if (const HRESULT result = workspace(&present); failed(result)) return result;
    // Estimates the size in 64 bits, because the product can exceed a DWORD. With 4,000,000
    // sectors of 512 bytes and 200,000,000 missing bytes it is 2,248,000,000, more than the limit
    // of 2,147,418,112, so large sectors are needed.
    const std::uint64_t size =
        std::uint64_t{present->endSector()} * present->sectorSize() + missingSize(root, *present);
    if (present->sectorSize() == defaultSectorSize && size > maxFileSizeWithDefaultSectors) {
        // Continues in a new workspace with large sectors. `CompoundWriter` copies the streams of the old
        // workspace.
        if (const HRESULT result = makeWorkspace(largeSectorSize); failed(result)) return result;
    }

    const CountedPtr<Workspace> state = workspace_;
    CompoundWriter writer(*state);
    // Until the target has accepted the new state, `committed_` and `form_` stay as they are.
    // After a failure, `readTree` therefore still starts from the last commit.
    if (const HRESULT result = writer.write(root); failed(result)) return result;
    if (const HRESULT result = target_->accept(*state, flags); failed(result)) return result;
    state->seal();
    writer.adopt();
    committed_ = &state->bytes();
    form_ = Form::compound;
    // Later writes must not go into bytes that are now the committed state, so they get a new
    // workspace.
    workspace_.reset();
    return S_OK;
}

void RootFile::close() noexcept {
    target_->close();
}

}  // namespace varnock
