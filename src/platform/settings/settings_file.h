// A file of typed values by section and name, both ignoring case. Texts stand in double quotes, numbers bare:
//     [SOFTWARE\Quillmark\9.0\Varnock Reports]
//     CommonFiles = "/opt/varnock"
//     Destinations = 1
#pragma once

#include <map>
#include <mutex>
#include <optional>
#include <string>
#include <variant>
#include <vector>

#include "platform/text/string.h"

namespace varnock {

// The form in which names are compared that ignore case.
std::u16string foldName(TextView name);
std::u16string foldName(std::string_view name);

class SettingsFile {
public:
    using Value = std::variant<CString, DWORD>;

    // Without a path there are no values, and none can be written.
    explicit SettingsFile(std::string path) : ownPath_(path), path_(std::move(path)) {}

    // Changes by other processes are seen at once.
    std::optional<Value> value(TextView section, TextView name);
    // A text as UTF-8. Like everything that is done under the lock, this takes no memory from the replaceable
    // heap, which looks for its own module here.
    std::optional<std::string> narrowText(TextView section, TextView name);
    // Without a name the section is removed with those below it ("section\\..."), without a value the name.
    // The file keeps its other lines, its owner and its rights, and is never seen half written.
    bool write(TextView section, std::optional<TextView> name, const std::optional<Value>& value);
    // False only for a file that this user can't read: it may hold anything.
    bool isReadable();
    // The names of the section's values, as they were written.
    std::vector<CString> names(TextView section);
    // For tests; empty brings the first path back.
    void setPath(std::string path);

private:
    using StoredValue = std::variant<std::string, DWORD>;
    template <class Content>
    struct Named {
        std::string name;
        Content content;
    };
    using Section = std::map<std::u16string, Named<StoredValue>>;
    // Size, change time and number of the file that was read last.
    struct Version {
        std::uint64_t file = 0, size = 0, seconds = 0, nanoseconds = 0;
        friend bool operator==(const Version&, const Version&) = default;
    };

    static StoredValue parseValue(std::string_view text);
    std::optional<StoredValue> storedValue(TextView section, TextView name);
    // False, without values, for a file that is there but can't be read.
    bool refresh();
    // An empty text for a file that doesn't exist yet, none for one that can't be read.
    std::optional<std::string> readContent() const;
    void parse(std::string_view content);

    std::mutex lock_;
    const std::string ownPath_;
    std::string path_;
    Version version_;
    std::map<std::u16string, Named<Section>> sections_;
};

}  // namespace varnock
