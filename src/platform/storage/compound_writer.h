// Completes a workspace to a whole compound file.
#pragma once

#include "platform/storage/element_tree.h"

namespace varnock {

class CompoundWriter {
public:
    explicit CompoundWriter(Workspace& file) : file_(file) {}
    CompoundWriter(const CompoundWriter&) = delete;
    CompoundWriter& operator=(const CompoundWriter&) = delete;
    // Gives back the room that it took in the workspace, unless that is sealed.
    ~CompoundWriter();

    HRESULT write(const Element& root);
    // After the sealing: streams are read from the written file from now on.
    void adopt() noexcept;

private:
    // Where the bytes of a stream will be found once the file is committed.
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

    // Writes data to new room and answers where they begin. The size is a multiple of the sector's.
    HRESULT place(const void* data, std::uint64_t size, DWORD* firstSector);
    HRESULT write(const void* data, const Extents& target, std::uint64_t start, std::uint64_t size);
    // Enters the extents in the allocation table as one chain.
    DWORD chain(const Extents& extents);
    void mark(const Extents& extents, DWORD value);

    Workspace& file_;
    std::vector<compound::DirectoryEntry> directory_;
    std::vector<StreamContent*> contents_;  // of each entry; none for storages
    std::vector<Place> longStreams_;
    std::vector<Place> shortStreams_;
    std::vector<Extents> taken_;
    std::vector<DWORD> table_;
    compound::Header header_{};
};

}  // namespace varnock
