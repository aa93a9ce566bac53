// The usual summary (title, author and so on), stored where file managers and other programs look for it.
#pragma once

#include "foundation/document/property_set.h"

namespace varnock {

class CZSummaryInfo : public CZPropertySet {
    VARNOCK_RUNTIME_CLASS(CZSummaryInfo)

    enum class Id : DWORD {
        codePage = 1,
        title = 2,
        subject = 3,
        author = 4,
        keywords = 5,
        comments = 6,
        documentTemplate = 7,
        lastAuthor = 8,
        revisionNumber = 9,
        editingTime = 10,
        lastPrinted = 11,
        created = 12,
        lastSaved = 13,
        pageCount = 14,
        wordCount = 15,
        characterCount = 16,
        thumbnail = 17,
        applicationName = 18,
    };

    CZSummaryInfo();

    // For the text properties, 2 to 9 and 18. Returns an empty text for properties of other types.
    CString getStringProperty(Id id) const;
    bool setProperty(Id id, TextView text);

    CString getTitle() const { return getStringProperty(Id::title); }
    CString getSubject() const { return getStringProperty(Id::subject); }
    CString getAuthor() const { return getStringProperty(Id::author); }
    CString getKeywords() const { return getStringProperty(Id::keywords); }
    CString getComments() const { return getStringProperty(Id::comments); }
    bool setTitle(TextView text) { return setProperty(Id::title, text); }
    bool setAuthor(TextView text) { return setProperty(Id::author, text); }
    bool setComments(TextView text) { return setProperty(Id::comments, text); }

    // Sets the page, word or character count.
    bool setCount(Id id, LONG count);

    // `clipboardData` is a format tag followed by the picture. If it is empty, the thumbnail is removed.
    bool setThumbnail(std::span<const BYTE> clipboardData);
    std::span<const BYTE> getThumbnail() const;

    // Sets the properties of a new document.
    void startNew();
    // Updates the date, the revision number, the last author and the editing time. Called before each save.
    void prepareSave();
    bool writeToStorage(IStorage& storage) const;
    // Leaves the summary unchanged if it fails.
    bool readFromStorage(IStorage& storage);

    // Returns the day number of the creation date, or -1.
    LONG getCreateDay() const;

private:
    CZPropertySection& summary();
    const CZPropertySection* findSummary() const;

    std::uint64_t editingSince_;
};

}  // namespace varnock
