// Conversion of requests and events to bytes for the socket: a length, then the fields in the machine's byte
// order.
#pragma once

#include <algorithm>
#include <cstring>
#include <string_view>
#include <type_traits>

#include "platform/ui/wire.h"

namespace varnock::wire {

inline constexpr std::size_t maxRequestLength = 256 << 20;
inline constexpr std::size_t maxEventLength = 1 << 20;

void fields(auto& io, Item& v) {
    io(v.text, v.secondColumn, v.depth, v.icon);
}
void fields(auto& io, ControlState& v) {
    io(v.key, v.id, v.kind, v.style, v.place, v.visible, v.enabled, v.icon, v.png, v.items, v.header,
       v.secondColumnAt, v.itemWidth, v.least, v.most, v.valueVersion, v.text, v.number, v.selectionStart,
       v.selectionEnd);
}
void fields(auto& io, WindowState& v) {
    io(v.kind, v.caption, v.parent, v.hostWindow, v.asks, v.isBusy, v.placeVersion, v.place, v.hasPosition,
       v.leastSize, v.focusVersion, v.focus, v.beeps, v.file.start, v.file.filter, v.file.extension,
       v.file.places);
}
void fields(auto& io, WindowUpdate& v) {
    io(v.window, v.isClosed, v.state, v.controls, v.removedKeys);
}
void fields(auto& io, Request& v) {
    io(v.updates, v.hostWindowsToCheck);
}
void fields(auto& io, Event& v) {
    io(v.kind, v.window, v.key, v.first, v.second, v.text, v.place, v.valueVersion);
}

class FrameWriter {
public:
    // Appends `content` to `bytes` as one frame.
    template <class Content>
    static void write(Content content, std::string& bytes) {
        const std::size_t start = bytes.size();
        DWORD length = 0;
        FrameWriter{bytes}(length, content);
        length = static_cast<DWORD>(bytes.size() - start - sizeof length);
        std::memcpy(bytes.data() + start, &length, sizeof length);
    }

    void operator()(auto&... values) { (put(values), ...); }

private:
    explicit FrameWriter(std::string& bytes) : bytes_(bytes) {}

    template <class T>
    void put(T& value) {
        if constexpr (std::is_trivially_copyable_v<T>) {
            bytes_.append(reinterpret_cast<const char*>(&value), sizeof value);
        } else if constexpr (requires { value.has_value(); }) {
            bytes_ += char{value.has_value()};
            if (value) put(*value);
        } else if constexpr (requires { value.size(); }) {
            auto count = static_cast<DWORD>(value.size());
            put(count);
            for (auto& element : value) put(element);
        } else {
            fields(*this, value);
        }
    }

    std::string& bytes_;
};

class FrameReader {
public:
    enum class Result { taken, incomplete, malformed };

    // Removes the first frame from the received bytes and stores it in `content`.
    template <class Content>
    static Result take(std::string& bytes, std::size_t longest, Content& content) {
        DWORD length = 0;
        if (bytes.size() < sizeof length) return Result::incomplete;
        std::memcpy(&length, bytes.data(), sizeof length);
        if (length > longest) return Result::malformed;
        if (bytes.size() - sizeof length < length) return Result::incomplete;
        FrameReader reader(std::string_view(bytes).substr(sizeof length, length));
        content = {};
        reader(content);
        if (reader.isShort_ || !reader.rest_.empty()) return Result::malformed;
        bytes.erase(0, sizeof length + length);
        return Result::taken;
    }

    void operator()(auto&... values) { (get(values), ...); }

private:
    explicit FrameReader(std::string_view bytes) : rest_(bytes) {}

    template <class T>
    T next() {
        T value{};
        get(value);
        return value;
    }

    template <class T>
    void get(T& value) {
        if constexpr (std::is_same_v<T, bool>) {
            value = next<BYTE>() != 0;
        } else if constexpr (std::is_trivially_copyable_v<T>) {
            isShort_ = isShort_ || rest_.size() < sizeof value;
            if (isShort_) return;
            std::memcpy(&value, rest_.data(), sizeof value);
            rest_.remove_prefix(sizeof value);
        } else if constexpr (requires { value.has_value(); }) {
            if (next<bool>()) get(value.emplace());
        } else if constexpr (requires { value.size(); }) {
            // Reads elements one by one, so that a wrong count can't allocate more memory than there are
            // bytes.
            for (DWORD left = next<DWORD>(); left > 0 && !isShort_; --left)
                value.push_back(next<typename T::value_type>());
        } else {
            fields(*this, value);
        }
    }

    std::string_view rest_;
    bool isShort_ = false;
};

// Combines two updates, with the same result as if `later` were applied after `update`.
inline void merge(WindowUpdate& update, WindowUpdate later) {
    update.isClosed = later.isClosed;
    update.state = std::move(later.state);
    for (ControlState& control : later.controls) {
        const auto same = std::ranges::find(update.controls, control.key, &ControlState::key);
        if (same == update.controls.end()) {
            update.controls.push_back(std::move(control));
            continue;
        }
        if (!control.items) control.items = std::move(same->items);
        *same = std::move(control);
    }
    for (const DWORD key : later.removedKeys) {
        std::erase_if(update.controls, [key](const ControlState& control) { return control.key == key; });
        update.removedKeys.push_back(key);
    }
}

}  // namespace varnock::wire
