#include "platform/settings/settings_file.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unicode/uchar.h>
#include <unicode/ustring.h>
#include <unistd.h>

#include <algorithm>
#include <charconv>
#include <filesystem>
#include <fstream>

#include "platform/files/native_path.h"
#include "platform/files/replacement_file.h"
#include "platform/text/code_page.h"

namespace varnock {

namespace {

constexpr std::string_view blanks = " \t\r";

std::string_view trim(std::string_view text) {
    const std::size_t first = text.find_first_not_of(blanks);
    if (first == std::string_view::npos) return {};
    return text.substr(first, text.find_last_not_of(blanks) - first + 1);
}

std::string quote(std::string_view text) {
    std::string result = "\"";
    for (const char c : text) {
        switch (c) {
            case '"':
                result += "\\\"";
                break;
            case '\\':
                result += "\\\\";
                break;
            case '\n':
                result += "\\n";
                break;
            case '\r':
                result += "\\r";
                break;
            default:
                result += c;
        }
    }
    return result + '"';
}

// Removes a quoted text from the start of `text`, and returns it without quotes and escapes.
std::string unquote(std::string_view& text) {
    std::string result;
    std::size_t at = 1;
    for (; at < text.size() && text[at] != '"'; ++at) {
        if (text[at] != '\\' || at + 1 == text.size()) {
            result += text[at];
            continue;
        }
        const char escaped = text[++at];
        if (escaped == 'n') {
            result += '\n';
        } else if (escaped == 'r') {
            result += '\r';
        } else {
            // Keeps a backslash before any other character, because paths may be written with single
            // backslashes.
            if (escaped != '"' && escaped != '\\') result += '\\';
            result += escaped;
        }
    }
    text.remove_prefix(std::min(at + 1, text.size()));
    return result;
}

std::string written(const std::string& text) {
    const bool isPlain = text.find_first_of("=\"[];\r\n") == std::string::npos && trim(text) == text;
    return isPlain ? text : quote(text);
}

// Removes a name and the closing character after it from the start of `line`. Returns the name, or none if
// there is no closing character.
std::optional<std::string> takeName(std::string_view& line, char closing) {
    std::string quoted;
    const bool isQuoted = line.starts_with('"');
    if (isQuoted) quoted = unquote(line);
    const std::size_t end = line.find(closing);
    if (end == std::string_view::npos) return {};
    if (!isQuoted) quoted = trim(line.substr(0, end));
    line.remove_prefix(end + 1);
    return quoted;
}

struct Line {
    enum class Kind { other, section, setting };

    Kind kind = Kind::other;
    std::string name;
    std::string_view value;

    explicit Line(std::string_view text) {
        text = trim(text);
        if (text.starts_with(';')) return;
        const bool isSection = text.starts_with('[');
        if (isSection) text.remove_prefix(1);
        std::optional<std::string> found = takeName(text, isSection ? ']' : '=');
        if (!found) return;
        kind = isSection ? Kind::section : Kind::setting;
        name = std::move(*found);
        value = trim(text);
    }
};

std::string_view takeLine(std::string_view& content) {
    const std::size_t end = std::min(content.find('\n'), content.size());
    const std::string_view line = content.substr(0, end);
    content.remove_prefix(std::min(end + 1, content.size()));
    return line;
}

// Returns the content without a section and the sections below it. Keeps comments.
std::string withoutSection(std::string_view content, const std::u16string& section) {
    std::string result;
    for (bool isRemoved = false; !content.empty();) {
        const std::string_view text = takeLine(content);
        const Line line(text);
        if (line.kind == Line::Kind::section) {
            const std::u16string name = foldName(line.name);
            isRemoved = name == section || name.starts_with(section + u'\\');
        }
        if (!isRemoved || line.kind == Line::Kind::other) result.append(text) += '\n';
    }
    return result;
}

// Returns the content with `setting` as the line of a setting, or without that line if `setting` is empty.
// Keeps all other lines.
std::string withSetting(std::string_view content, const std::string& section, const std::u16string& name,
                        const std::string& setting) {
    const std::u16string wanted = foldName(section);
    std::string result;
    std::optional<std::size_t> place;
    // The place for a new section, in the order of names and above the comments of the next section.
    std::optional<std::size_t> sectionPlace;
    std::size_t lastEnd = 0;
    bool isFound = false;
    for (bool isInside = false; !content.empty();) {
        const std::string_view text = takeLine(content);
        const Line line(text);
        if (line.kind == Line::Kind::section) {
            const std::u16string present = foldName(line.name);
            isInside = present == wanted;
            if (!sectionPlace && present > wanted) sectionPlace = lastEnd;
        }
        if (isInside && line.kind == Line::Kind::setting && foldName(line.name) == name) {
            if (!std::exchange(isFound, true)) place = result.size();
            continue;
        }
        result.append(text) += '\n';
        if (line.kind == Line::Kind::other) continue;
        lastEnd = result.size();
        if (isInside && !isFound) place = lastEnd;
    }
    if (setting.empty()) return result;
    if (place) return result.insert(*place, setting);
    return result.insert(sectionPlace.value_or(result.size()), '[' + written(section) + "]\n" + setting);
}

// A lock that only one writer can hold. It uses a file next to the settings, because writers replace the
// settings file itself.
class WriterLock {
public:
    explicit WriterLock(const std::string& path)
        : descriptor_(::open((path + ".lock").c_str(), O_CREAT | O_RDWR | O_CLOEXEC, 0600)) {
        if (descriptor_ >= 0) ::flock(descriptor_, LOCK_EX);
    }
    ~WriterLock() {
        if (descriptor_ >= 0) ::close(descriptor_);
    }
    WriterLock(const WriterLock&) = delete;
    WriterLock& operator=(const WriterLock&) = delete;
    bool isHeld() const { return descriptor_ >= 0; }

private:
    int descriptor_;
};

}  // namespace

std::u16string foldName(std::string_view name) {
    std::u16string wide(name.size(), u'\0');
    int32_t length = 0;
    UErrorCode status = U_ZERO_ERROR;
    u_strFromUTF8WithSub(wide.data(), static_cast<int32_t>(wide.size()), &length, name.data(),
                         static_cast<int32_t>(name.size()), 0xFFFD, nullptr, &status);
    wide.resize(U_SUCCESS(status) ? static_cast<std::size_t>(length) : 0);
    return foldName(wide);
}

std::u16string foldName(TextView name) {
    // Folding the case turns one unit into three at most.
    std::u16string folded(name.size() * 3, u'\0');
    UErrorCode status = U_ZERO_ERROR;
    const int32_t length = u_strFoldCase(folded.data(), static_cast<int32_t>(folded.size()), name.data(),
                                         static_cast<int32_t>(name.size()), U_FOLD_CASE_DEFAULT, &status);
    folded.resize(U_SUCCESS(status) ? static_cast<std::size_t>(length) : 0);
    return folded;
}

void SettingsFile::setPath(std::string path) {
    const std::lock_guard hold(lock_);
    path_ = path.empty() ? ownPath_ : std::move(path);
    version_ = {};
    sections_.clear();
}

std::optional<SettingsFile::Value> SettingsFile::value(TextView section, TextView name) {
    const std::optional<StoredValue> found = storedValue(section, name);
    if (!found) return {};
    if (const auto* text = std::get_if<std::string>(&*found)) return fromUtf8(*text);
    return std::get<DWORD>(*found);
}

std::optional<std::string> SettingsFile::narrowText(TextView section, TextView name) {
    const std::optional<StoredValue> found = storedValue(section, name);
    const auto* text = found ? std::get_if<std::string>(&*found) : nullptr;
    return text ? std::optional(*text) : std::nullopt;
}

std::optional<SettingsFile::StoredValue> SettingsFile::storedValue(TextView section, TextView name) {
    const std::lock_guard hold(lock_);
    refresh();
    if (sections_.empty()) return {};
    const auto inSections = sections_.find(foldName(section));
    if (inSections == sections_.end()) return {};
    const Section& values = inSections->second.content;
    const auto found = values.find(foldName(name));
    if (found == values.end()) return {};
    return found->second.content;
}

bool SettingsFile::isReadable() {
    const std::lock_guard hold(lock_);
    return refresh();
}

std::vector<CString> SettingsFile::names(TextView section) {
    std::vector<std::string> stored;
    {
        const std::lock_guard hold(lock_);
        refresh();
        if (const auto found = sections_.find(foldName(section)); found != sections_.end()) {
            for (const auto& [folded, value] : found->second.content) stored.push_back(value.name);
        }
    }
    std::vector<CString> texts;
    for (const std::string& name : stored) texts.push_back(fromUtf8(name));
    return texts;
}

bool SettingsFile::write(TextView section, std::optional<TextView> name, const std::optional<Value>& value) {
    const std::lock_guard hold(lock_);
    if (path_.empty()) return false;
    std::error_code ignored;
    std::filesystem::create_directories(std::filesystem::path(path_).parent_path(), ignored);
    const std::string place = behindLinks(path_);
    const WriterLock turn(place);
    // Fails if the file can't be read, because writing would lose all its other values.
    const std::optional<std::string> content = turn.isHeld() ? readContent() : std::nullopt;
    if (!content) return false;
    std::string changed;
    if (!name) {
        changed = withoutSection(*content, foldName(section));
    } else {
        std::string setting;
        if (value) {
            const auto* text = std::get_if<CString>(&*value);
            setting = written(toUtf8(*name)) + " = " +
                      (text ? quote(toUtf8(*text)) : std::to_string(std::get<DWORD>(*value))) + '\n';
        }
        changed = withSetting(*content, toUtf8(section), foldName(*name), setting);
    }
    // Makes the next reader load the file, whether or not the write succeeds.
    version_ = {};
    ReplacementFile file;
    return !file.create(place) && !file.write(changed.data(), changed.size()) &&
           !file.replaceTarget(ReplacementFile::Safety::ofContent);
}

SettingsFile::StoredValue SettingsFile::parseValue(std::string_view text) {
    if (text.starts_with('"')) return unquote(text);
    const bool isHexadecimal = text.starts_with("0x");
    const char* first = text.data() + (isHexadecimal ? 2 : 0);
    const char* end = text.data() + text.size();
    DWORD number = 0;
    const auto parsed = std::from_chars(first, end, number, isHexadecimal ? 16 : 10);
    if (parsed.ec == std::errc() && parsed.ptr == end) return number;
    return std::string(text);
}

bool SettingsFile::refresh() {
    struct stat status;
    Version now;
    const int failure = path_.empty() ? ENOENT : ::stat(path_.c_str(), &status) == 0 ? 0 : errno;
    if (!failure) {
        now = {status.st_ino, static_cast<std::uint64_t>(status.st_size),
               static_cast<std::uint64_t>(status.st_mtim.tv_sec),
               static_cast<std::uint64_t>(status.st_mtim.tv_nsec)};
    }
    if (!failure && now == version_) return true;
    sections_.clear();
    version_ = {};
    if (failure) return failure == ENOENT;
    const std::optional<std::string> content = readContent();
    if (!content) return false;
    parse(*content);
    version_ = now;
    return true;
}

std::optional<std::string> SettingsFile::readContent() const {
    struct stat status;
    if (::stat(path_.c_str(), &status) != 0)
        return errno == ENOENT ? std::optional<std::string>("") : std::nullopt;
    std::ifstream file(path_, std::ios::binary);
    std::string content(static_cast<std::size_t>(status.st_size), '\0');
    file.read(content.data(), static_cast<std::streamsize>(content.size()));
    if (!file.is_open() || file.bad()) return {};
    content.resize(static_cast<std::size_t>(file.gcount()));
    return content;
}

void SettingsFile::parse(std::string_view content) {
    Section* section = nullptr;
    while (!content.empty()) {
        const Line line(takeLine(content));
        if (line.kind == Line::Kind::section) {
            section = &sections_.try_emplace(foldName(line.name), line.name, Section()).first->second.content;
        } else if (section && line.kind == Line::Kind::setting) {
            section->insert_or_assign(foldName(line.name),
                                      Named<StoredValue>{line.name, parseValue(line.value)});
        }
    }
}

}  // namespace varnock
