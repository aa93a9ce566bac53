// A small document that isn't a report, for tests of the classes that store documents. It has a text, binary
// data, pictures and subdocuments.
#pragma once

#include "foundation/document/document.h"
#include "foundation/document/ole_item.h"
#include "foundation/errors/error_chain.h"
#include "foundation/records/record_fields.h"

namespace varnock {

class NoteDocument : public CZDoc {
public:
    NoteDocument() = default;
    NoteDocument(CZDoc& parent, DWORD number) : CZDoc(parent, number) {}

    CString text;
    std::string data;  // saved in its own stream
    std::vector<std::unique_ptr<CZOleItem>> pictures;

    CZDoc* createSubdocumentObject(DWORD number) override { return new NoteDocument(*this, number); }
    NoteDocument* child(std::size_t index) const { return static_cast<NoteDocument*>(subdocuments()[index]); }

    void deleteContents() override {
        text.clear();
        data.clear();
        pictures.clear();
        CZDoc::deleteContents();
    }

    void loadContents(bool discardSavedData) override {
        auto file = std::make_unique<CZOleStreamFile>();
        check(file->openStream(*rootStorage(), contents, stgm::read | stgm::shareExclusive));
        TslvStream stream(std::move(file), TslvStream::reportVersion);
        stream.setDocument(this);
        check(stream.readFileHeader());
        check(loadDocumentRecord(stream));
        check(loadRecord(stream, note, *this));
        check(stream.endCompressedRead());
        if (dataNumber_) {
            const auto saved = openBinaryData(dataNumber_, stgm::read | stgm::shareExclusive);
            if (!saved) throwErrorCode(errors::fileNotFound);
            data.resize(saved->getLength());
            std::uint32_t done = 0;
            check(saved->read(data.data(), static_cast<std::uint32_t>(data.size()), done));
        }
        check(loadSubdocuments(discardSavedData));
    }

    void saveToStorage(DWORD flags) override {
        if (!data.empty()) {
            if (!dataNumber_) dataNumber_ = nextBinaryDataNumber();
            const auto saved = openBinaryData(dataNumber_, newStream);
            if (!saved) throwErrorCode(errors::fileFailed);
            check(saved->write(data.data(), static_cast<std::uint32_t>(data.size())));
        }
        auto file = std::make_unique<CZOleStreamFile>();
        check(file->createStream(*rootStorage(), contents, newStream));
        TslvStream stream(std::move(file), TslvStream::reportVersion);
        stream.setDocument(this);
        check(stream.writeFileHeader());
        check(saveDocumentRecord(stream));
        check(saveRecord(stream, note, *this));
        check(stream.commitCompressed());
        check(stream.flush());
        check(saveSubdocuments(flags));
        COleException::throwIfFailed(rootStorage()->Commit(commitOnlyIfCurrent));
    }

    void fields(RecordFields& record) {
        record.string(text);
        record.int32(dataNumber_);
        record.list16(pictures, [&](std::unique_ptr<CZOleItem>& picture) {
            if (!picture) picture = std::make_unique<CZOleItem>(this);
            record.custom([&](TslvStream& stream) { return picture->load(stream); },
                          [&](TslvStream& stream) { return picture->save(stream); });
        });
    }

private:
    static constexpr TextView contents = u"Contents";
    static constexpr DWORD newStream = stgm::create | stgm::readWrite | stgm::shareExclusive;
    static constexpr RecordKind note{.tag = 90, .width = LengthWidth::four};

    static void check(ErrorNumber error) {
        if (error) throwErrorCode(error);
    }

    DWORD dataNumber_ = 0;
};

}  // namespace varnock
