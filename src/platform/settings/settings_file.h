// A file of typed values by section and name, which both ignore case. Texts have double quotes, numbers have
// none:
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

// Returns a form of the name that is the same for names that differ only in case.
std::u16string foldName(TextView name);
std::u16string foldName(std::string_view name);

class SettingsFile {
public:
    using Value = std::variant<CString, DWORD>;

    // If the path is empty, there are no values, and writing fails.
    explicit SettingsFile(std::string path) : ownPath_(path), path_(std::move(path)) {}

    // Returns a value, or none. Reads the file again if another process has changed it.
    std::optional<Value> value(TextView section, TextView name);
    // Returns a text as UTF-8. The heap of memory/heap.h calls this function at its first allocation, so code
    // that holds `lock_` must not allocate from that heap.
    std::optional<std::string> narrowText(TextView section, TextView name);
    // Writes a value. Removes the name if `value` is none, and the section with those below it
    // ("section\\...") if `name` is none. Keeps the file's other lines, owner and permissions. Readers never
    // see a half-written file.
    bool write(TextView section, std::optional<TextView> name, const std::optional<Value>& value);
    // Returns false if the file exists but this user can't read it, so its values are unknown.
    bool isReadable();
    // Returns the names of the section's values, spelled as in the file.
    std::vector<CString> names(TextView section);
    // Sets another path, for tests. An empty path restores the original one.
    void setPath(std::string path);

private:
    using StoredValue = std::variant<std::string, DWORD>;
    template <class Content>
    struct Named {
        std::string name;
        Content content;
    };
    using Section = std::map<std::u16string, Named<StoredValue>>;
    // The inode, size and change time of the file that was read last.
    struct Version {
        std::uint64_t file = 0, size = 0, seconds = 0, nanoseconds = 0;
        friend bool operator==(const Version&, const Version&) = default;
    };

    static StoredValue parseValue(std::string_view text);
    std::optional<StoredValue> storedValue(TextView section, TextView name);
    // Reads the file if it has changed. Returns false, and drops all values, if it exists but can't be read.
    bool refresh();
    // Returns an empty text if the file doesn't exist yet, or none if it can't be read.
    std::optional<std::string> readContent() const;
    void parse(std::string_view content);

    std::mutex lock_;
    const std::string ownPath_;
    std::string path_;
    Version version_;
    std::map<std::u16string, Named<Section>> sections_;
};

}  // namespace varnock
