#include <gmock/gmock.h>

#include <thread>

#include "platform/base/byte_fields.h"
#include "platform/settings/registry.h"
#include "platform/storage/whole_streams.h"
#include "platform/threads/message_queue.h"
#include "support/note_document.h"
#include "support/shown_messages.h"
#include "support/temp_folder.h"
#include "support/text.h"

namespace varnock {
namespace {

constexpr CLSID noteClass{1, 1, 1, {'n', 'o', 't', 'e'}};
constexpr CLSID newNoteClass{2, 1, 1, {'n', 'o', 't', 'e'}};
constexpr CLSID unknownClass{3, 1, 1, {'n', 'o', 't', 'e'}};

class DocumentObjects : public testing::Test {
protected:
    TempFolder folder;
    ShownMessages shown;
    CountedPtr<NoteDocument> document{new NoteDocument};

    void SetUp() override {
        serveNoteFilesBy(1);
        ASSERT_TRUE(document->newDocument());
    }
    void TearDown() override { registry::setFile({}); }

    // Registers two classes of notes and chooses the one that opens files of notes.
    void serveNoteFilesBy(int number) {
        const auto id = [](int n) {
            return "{0000000" + std::to_string(n) + "-0001-0001-6E6F-746500000000}";
        };
        std::string settings = "[SOFTWARE\\Classes\\.note\\CLSID]\n= \"" + id(number) + "\"\n";
        for (const int served : {1, 2}) {
            settings += "[SOFTWARE\\Classes\\CLSID\\" + id(served) +
                        "\\InprocServer32]\n= \"" TEST_MODULES "note_server.dll\"\n";
        }
        registry::setFile(folder.write("registry" + std::to_string(number) + ".ini", settings));
    }
    CZOleItem& add(NoteDocument& to) {
        to.pictures.push_back(std::make_unique<CZOleItem>(&to));
        return *to.pictures.back();
    }
    CZOleItem& addNote() {
        CZOleItem& item = add(*document);
        EXPECT_TRUE(item.createRebinding({.classId = noteClass}));
        return item;
    }
    CountedPtr<NoteDocument> open(const CString& path) {
        CountedPtr<NoteDocument> opened(new NoteDocument);
        EXPECT_EQ(opened->openReport(path, AccessMode::edit, false), errors::none);
        return opened;
    }
    static LONG length(const CZOleItem& item) { return item.picture().extent.cx - 1; }
};

TEST_F(DocumentObjects, CanBeRunChangedSavedAndLoaded) {
    CZOleItem& made = addNote();
    EXPECT_TRUE(made.activate());
    EXPECT_EQ(length(made), 1) << "the picture must follow the object";
    const CString path = folder.text("report");
    ASSERT_TRUE(document->saveDocument(path, 0));
    EXPECT_FALSE(made.isModified());
    document->closeDocument();

    const CountedPtr<NoteDocument> report = open(path);
    CZOleItem& item = *report->pictures.at(0);
    EXPECT_EQ(item.kind(), ItemKind::embedded);
    EXPECT_EQ(length(item), 1);
    EXPECT_FALSE(item.isRunning()) << "opening a report must not run its objects";
    ASSERT_TRUE(item.activate());
    EXPECT_TRUE(item.isModified());
    ASSERT_TRUE(report->saveDocument(path, 0)) << "the report must be saved while the object runs";
    EXPECT_FALSE(item.isModified());
    EXPECT_EQ(length(*open(path)->pictures.at(0)), 2);

    EXPECT_TRUE(item.activate());
    EXPECT_EQ(item.reloadObject(), errors::none);
    EXPECT_EQ(length(item), 2);
    // If the program of an object ends by itself, its changes remain in the report.
    EXPECT_TRUE(item.activate());
    EXPECT_TRUE(item.activate(1));
    EXPECT_FALSE(item.isRunning());
    report->setModified(false, true);
    report->updateModifiedFlag();
    EXPECT_TRUE(report->isModified());
    ASSERT_TRUE(report->saveDocument(path, 0));
    EXPECT_EQ(length(*open(path)->pictures.at(0)), 3);
    EXPECT_FALSE(item.activate(7));
    EXPECT_EQ(item.lastStatus(), E_INVALIDARG);
    EXPECT_FALSE(item.isRunning());
}

TEST_F(DocumentObjects, AreSavedWithAReportInsideAnotherFile) {
    CZOleItem& item = addNote();
    CountedPtr<IStorage> own, other;
    ASSERT_EQ(StgCreateDocfile({}, stgm::create | stgm::transacted | stgm::readWrite, own.out()), S_OK);
    ASSERT_EQ(StgCreateDocfile({}, stgm::create | stgm::transacted | stgm::readWrite, other.out()), S_OK);
    ASSERT_EQ(document->saveToGivenStorage(own.get(), false), errors::none);
    EXPECT_TRUE(item.isModified()) << "saving a copy must leave the object modified";
    ASSERT_EQ(document->saveCompleted(own.get()), errors::none);
    EXPECT_FALSE(item.isModified());
    ASSERT_TRUE(item.activate());
    ASSERT_EQ(document->saveToGivenStorage(own.get(), true), errors::none);
    EXPECT_FALSE(item.isModified());
    ASSERT_TRUE(item.close());
    EXPECT_EQ(document->saveToGivenStorage(other.get(), false), errors::none);
    const CountedPtr<NoteDocument> read(new NoteDocument);
    ASSERT_EQ(read->loadFromGivenStorage(other.get()), errors::none);
    EXPECT_EQ(length(*read->pictures.at(0)), 1);
    EXPECT_TRUE(read->pictures[0]->activate());
    EXPECT_EQ(length(*read->pictures[0]), 2);
}

TEST_F(DocumentObjects, LinksFollowTheirSource) {
    const CString source = folder.write("a.note", "four");
    CZOleItem& made = add(*document);
    ASSERT_TRUE(made.createRebinding({.path = source, .linked = true}));
    EXPECT_EQ(length(made), 4);
    made.setLinkUpdate(LinkUpdate::always);
    const CString path = folder.text("report");
    ASSERT_TRUE(document->saveDocument(path, 0));
    document->closeDocument();

    folder.write("a.note", "sixsix");
    const CountedPtr<NoteDocument> report = open(path);
    CZOleItem& link = *report->pictures.at(0);
    EXPECT_EQ(length(link), 6) << "opening the report must update the link";
    EXPECT_TRUE(link.isModified());

    folder.write("a.note", "by now eleven");
    serveNoteFilesBy(2);
    EXPECT_FALSE(link.updateLink());
    EXPECT_EQ(link.lastStatus(), OLE_E_CLASSDIFF);
    EXPECT_EQ(length(link), 6);
    const CZOleLinkInfo links(*report, true);
    EXPECT_THAT(links.links(), testing::ElementsAre(&link));
    EXPECT_TRUE(links.updateLink(link));
    EXPECT_EQ(length(link), 13);
    EXPECT_TRUE(link.updateLink()) << "the link must now know the new class of its source";

    std::filesystem::remove(folder.path("a.note"));
    EXPECT_FALSE(links.updateLink(link));
    EXPECT_FALSE(link.updateLinkRebinding());
    EXPECT_EQ(link.lastStatus(), STG_E_FILENOTFOUND);
    EXPECT_EQ(length(link), 13) << "the last picture must stay";
    link.setLinkSource(folder.write("b.note", "b"));
    ASSERT_TRUE(report->saveDocument(path, 0));
    CString name;
    const CountedPtr<NoteDocument> again = open(path);
    EXPECT_TRUE(again->pictures.at(0)->getLinkSource(name));
    EXPECT_EQ(name, folder.text("b.note"));
    EXPECT_EQ(length(*again->pictures.at(0)), 1);

    EXPECT_TRUE(add(*report).createRebinding({.classId = noteClass, .path = name, .linked = true}));
    EXPECT_FALSE(add(*report).createRebinding({.path = source, .linked = true}));
    EXPECT_EQ(shown.texts.size(), 1u);
}

TEST_F(DocumentObjects, LinksMayNameAPartOfAFile) {
    const auto nameOf = [](DWORD kind, std::initializer_list<std::span<const BYTE>> rest) {
        FieldWriter name;
        for (const DWORD field : {kind, DWORD(0), DWORD(0xC0), DWORD(0x46000000)}) name.value(field);
        for (const auto bytes : rest) name.bytes(bytes);
        return name.written();
    };
    const CString path = folder.write("a.note", "four");
    LinkSource source = linkToFile(path);
    // The name of the part, in the form that links use: "!" as narrow text, then "part" as narrow and as wide
    // text.
    const BYTE delimiter[]{2, 0, 0, 0, '!', 0};
    const BYTE part[]{13, 0, 0, 0, 'p', 'a', 'r', 't', 0, 'p', 0, 'a', 0, 'r', 0, 't', 0};
    const BYTE count[]{2, 0, 0, 0};
    source.names[2] = nameOf(0x309, {count, source.names[2], nameOf(0x304, {delimiter, part})});
    CountedPtr<IStorage> place;
    const DWORD mode = stgm::create | stgm::readWrite | stgm::shareExclusive;
    ASSERT_EQ(document->rootStorage()->CreateStorage(u"Embedding 1", mode, place.out()), S_OK);
    ASSERT_EQ(writeLinkSource(*place, source), S_OK);
    place.reset();

    CZOleItem& item = add(*document);
    ASSERT_EQ(item.loadObject(), errors::none);
    CString name;
    EXPECT_TRUE(item.getLinkSource(name));
    EXPECT_EQ(name, path + u"!part");
    EXPECT_TRUE(CZOleLinkInfo::monikerSourceExists(item.linkSource()->moniker));
    EXPECT_TRUE(item.updateLink());
    EXPECT_EQ(length(item), 9);
}

TEST_F(DocumentObjects, ThatCannotBeRunKeepTheirPicture) {
    addNote().activate();
    const CString path = folder.text("report");
    ASSERT_TRUE(document->saveDocument(path, 0));
    document->closeDocument();

    const auto damage = [&](const CLSID& id, std::span<const BYTE> note) {
        CountedPtr<IStorage> root, place;
        const DWORD mode = stgm::readWrite | stgm::shareExclusive;
        ASSERT_EQ(StgOpenStorage(path, mode, root.out()), S_OK);
        ASSERT_EQ(root->OpenStorage(u"Embedding 1", mode, place.out()), S_OK);
        ASSERT_EQ(place->SetClass(id), S_OK);
        ASSERT_EQ(writeElement(*place, u"Note", note), S_OK);
    };
    const struct {
        CLSID id;
        BYTE first;
        HRESULT expected;
    } cases[] = {{noteClass, 0, STG_E_INVALIDHEADER}, {unknownClass, '#', REGDB_E_CLASSNOTREG}};
    for (const auto& [id, first, expected] : cases) {
        damage(id, {&first, 1});
        const CountedPtr<NoteDocument> report = open(path);
        CZOleItem& item = *report->pictures.at(0);
        EXPECT_FALSE(item.activate());
        EXPECT_EQ(item.lastStatus(), expected);
        EXPECT_FALSE(item.convertTo(unknownClass));
        EXPECT_EQ(item.classId(), id);
        EXPECT_EQ(length(item), 1);
        ASSERT_TRUE(report->saveDocument(path, 0));
        CountedPtr<IStorage> place;
        item.handsOffStorage();
        ASSERT_EQ(report->rootStorage()->OpenStorage(u"Embedding 1", stgm::readWrite | stgm::shareExclusive,
                                                     place.out()),
                  S_OK);
        EXPECT_EQ(readElement(*place, u"Note"), std::vector<BYTE>{first});
    }
}

TEST_F(DocumentObjects, AnObjectThatCannotBeSavedKeepsTheOldOne) {
    const CString path = folder.text("report");
    CZOleItem& item = add(*document);
    ASSERT_TRUE(item.createRebinding({.path = folder.write("a.note", "full")}));
    EXPECT_EQ(item.kind(), ItemKind::embedded);
    ASSERT_TRUE(document->saveDocument(path, 0));
    document->SetPathName(path);
    ASSERT_TRUE(item.activate());
    EXPECT_FALSE(document->saveDocument(path, 0));
    EXPECT_TRUE(item.isModified());
    EXPECT_EQ(length(*open(path)->pictures.at(0)), 4);
    ASSERT_TRUE(item.activate());
    EXPECT_TRUE(document->saveDocument(path, 0)) << "the second save must work";
    EXPECT_EQ(length(*open(path)->pictures.at(0)), 6);

    EXPECT_FALSE(add(*document).createRebinding({.path = folder.write("b.note", "full!")}));
    EXPECT_EQ(document->pictures.back()->lastStatus(), STG_E_MEDIUMFULL);
}

TEST_F(DocumentObjects, AreChangedByCommands) {
    struct View : DocumentView {
        using DocumentView::DocumentView;
        COleClientItem* selectedItem() const override { return selected; }
        COleClientItem* selected = nullptr;
    } view(*document);
    struct Answers : ObjectDialogs {
        void editLinks(const COleUILinkInfo& links) override { linksShown += links.links().size(); }
        std::optional<ItemConversion> askConversion(const COleClientItem&) override { return conversion; }
        std::size_t linksShown = 0;
        std::optional<ItemConversion> conversion;
    };
    CZOleItem& item = addNote();
    EXPECT_FALSE(CZDoc::canUseObject(view));
    document->onFirstVerb(view);
    view.selected = &item;
    EXPECT_TRUE(CZDoc::canUseObject(view));
    document->onFirstVerb(view);
    EXPECT_EQ(length(item), 1);
    document->onConvertObject(view);

    const auto answers = std::make_shared<Answers>();
    const auto former = setObjectDialogs(answers);
    document->onConvertObject(view);
    EXPECT_EQ(item.classId(), noteClass) << "a cancelled conversion must change nothing";
    answers->conversion = ItemConversion{.classId = unknownClass};
    document->onConvertObject(view);
    EXPECT_EQ(shown.texts.size(), 1u);
    answers->conversion = ItemConversion{.classId = newNoteClass};
    document->onConvertObject(view);
    EXPECT_EQ(item.classId(), newNoteClass);
    EXPECT_EQ(length(item), 1);
    answers->conversion = ItemConversion{.toPicture = true};
    document->onConvertObject(view);
    EXPECT_EQ(item.kind(), ItemKind::picture);
    EXPECT_EQ(length(item), 1);
    EXPECT_FALSE(CZDoc::canUseObject(view));

    EXPECT_FALSE(document->canEditLinks());
    EXPECT_TRUE(add(*document).create({.path = folder.write("a.note", ""), .linked = true}));
    document->onEditLinks();
    EXPECT_EQ(answers->linksShown, 1u);
    setObjectDialogs(former);
}

TEST_F(DocumentObjects, CannotBeSavedWhileTheSystemShutsDown) {
    struct SystemEnd : MessageReceiver {
        explicit SystemEnd(CZDoc& asked) : document(asked) {}
        WordParam onMessage(DWORD, WordParam, WordParam) override { return document.saveModified(); }
        CZDoc& document;
    } receiver(*document);
    const auto askToClose = [&] {
        std::optional<WordParam> answer;
        std::thread sender([&] {
            answer = receiver.send(1);
            receiver.post(2);
        });
        Message message;
        for (int handled = 0; handled < 2; ++handled) {
            EXPECT_TRUE(MessageQueue::current().get(message));
            if (message.number == 1) MessageQueue::current().dispatch(message);
        }
        sender.join();
        return answer;
    };
    EXPECT_EQ(askToClose(), 0u) << "without a running object, there is no special question";
    EXPECT_TRUE(shown.texts.empty());
    addNote();
    EXPECT_FALSE(document->saveModified());
    EXPECT_TRUE(shown.texts.empty());
    EXPECT_EQ(askToClose(), 1u);
    EXPECT_THAT(shown.texts, testing::ElementsAre(u"ActiveX objects cannot be saved while exiting Windows!\n"
                                                  u"Discard all changes to Untitled?"));
}

}  // namespace
}  // namespace varnock
