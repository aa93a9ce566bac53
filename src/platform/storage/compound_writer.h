// The writer that turns a workspace into a complete compound file.
#pragma once

#include "platform/storage/element_tree.h"

namespace varnock {

class CompoundWriter {
public:
    explicit CompoundWriter(Workspace& file) : file_(file) {}
    CompoundWriter(const CompoundWriter&) = delete;
    CompoundWriter& operator=(const CompoundWriter&) = delete;
    // Frees the space that it has used in the workspace, unless the workspace has become the committed file.
    ~CompoundWriter();

    HRESULT write(const Element& root);
    // Makes all streams read from the workspace, after it has become the committed file.
    void adopt() noexcept;

private:
    // The place of a stream's bytes in the committed file.
    struct Place {
        StreamContent* content;
        Extents extents;
    };

    void list(const Element& storage, DWORD entry);
    DWORD link(DWORD first, DWORD count, int level, int fullLevels);
    HRESULT placeLongStreams();
    HRESULT placeShortStreams();
    HRESULT writeShortStreams(const Extents& target, std::vector<DWORD>& shortTable);
    HRESULT writeTable();
    HRESULT writeHeader(const Extents& table, const Extents& master);

    // Writes data to new sectors and returns the first one. `size` must be a multiple of the sector size.
    HRESULT place(const void* data, std::uint64_t size, DWORD* firstSector);
    HRESULT write(const void* data, const Extents& target, std::uint64_t start, std::uint64_t size);
    // Adds the extents to the allocation table as one chain and returns its first sector.
    DWORD chain(const Extents& extents);
    void mark(const Extents& extents, DWORD value);

    Workspace& file_;
    std::vector<compound::DirectoryEntry> directory_;
    std::vector<StreamContent*> contents_;  // one for each entry; null for storages
    std::vector<Place> longStreams_;
    std::vector<Place> shortStreams_;
    std::vector<Extents> taken_;
    std::vector<DWORD> table_;
    compound::Header header_{};
};

}  // namespace varnock
