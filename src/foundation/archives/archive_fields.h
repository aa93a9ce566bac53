// Reads objects from the archives of the oldest report files. Each class lists its fields once:
//
//     ErrorNumber RDLineObject::loadArchive(CArchive& archive) {
//         ArchiveFields fields(archive, RDDrawingObject::loadArchive(archive));
//         const WORD version = fields.version(0x0501);
//         fields.int16(style_);         // reads 16 bits, whatever the member's type
//         fields.rect(area_);
//         fields.object(formula_);      // owned by this object, with a std::unique_ptr or CountedPtr
//         fields.reference(section_);   // owned by another object: a plain pointer
//         fields.skip16();
//         if (version > 0x0500) fields.string(name_);
//         return fields.error();
//     }
//
// After the first error, `error` returns it, and the remaining fields keep their values.
#pragma once

#include "foundation/archives/archive_values.h"
#include "foundation/archives/side_archives.h"
#include "foundation/containers/pointer_array.h"
#include "foundation/containers/value_arrays.h"
#include "foundation/objects/stored_value.h"

namespace varnock {

class ArchiveFields {
public:
    static constexpr WORD firstVersion = 0x0500;

    // `base` is the error that reading the base class returned. If the archive is being written, `error`
    // returns notSupported.
    explicit ArchiveFields(CArchive& archive, ErrorNumber base = errors::none)
        : archive_(archive), error_(archive.isLoading() ? base : errors::notSupported) {}

    ErrorNumber error() const noexcept { return error_; }
    void fail(ErrorNumber error) {
        if (!error_) error_ = error;
    }

    // Reads the version number of a class; its base classes store their own. Sets an error unless the number
    // is at least `oldest` and at most `newest`.
    WORD version(WORD newest = firstVersion, WORD oldest = firstVersion) {
        WORD stored = 0;
        int16(stored);
        if (stored < oldest || stored > newest) fail(errors::wrongVersion);
        return stored;
    }

    // Read a number of 8, 16, 32 or 64 bits into an integer, enumeration or boolean of any width.
    template <class T>
    void int8(T& value) {
        number<BYTE>(value);
    }
    template <class T>
    void int16(T& value) {
        number<WORD>(value);
    }
    template <class T>
    void int32(T& value) {
        number<DWORD>(value);
    }
    template <class T>
    void int64(T& value) {
        number<std::uint64_t>(value);
    }
    void float64(double& value) { number<double>(value); }
    void skip16() { skip<WORD>(); }
    void skip32() { skip<DWORD>(); }

    void string(CString& text) {
        read([&] { text = archive_.readString(); });
    }
    // Reads a flag, and the text only if the flag is 0. Otherwise, `text` stays unchanged.
    void optionalString(CString& text) {
        bool missing = true;
        int16(missing);
        if (!missing) string(text);
    }
    void strings(CZStringArray& texts) {
        texts.removeAll();
        list([&] { texts.add(archive_.readString()); });
    }
    // Reads the two numbers of a point or size.
    template <class T>
    void pair(T& first, T& second) {
        int32(first);
        int32(second);
    }
    void rect(RECT& rectangle) {
        pair(rectangle.left, rectangle.top);
        pair(rectangle.right, rectangle.bottom);
    }

    // Reads an object that the member will own; null if the file has none.
    template <class Owner>
    void object(Owner& owner) {
        run([&] { return archiveReadObjectSafe(archive_, owner); });
    }
    template <class T>
    void reference(T*& object) {
        run([&] { return archiveReadObjectSafe(archive_, object); });
    }
    // Reads an object that this class doesn't use. The archive keeps it, because later parts of the file may
    // refer to it.
    void skipObject() {
        read([&] { archive_.ReadObject(nullptr); });
    }
    // Reads a 32-bit count, then the objects. After an error, `owners` has those that were read before it.
    template <class Owner>
    void objects(std::vector<Owner>& owners) {
        owners.clear();
        list([&] {
            Owner owner;
            object(owner);
            if (!error_) owners.push_back(std::move(owner));
        });
    }
    template <class T>
    void references(CZTypedPtrArray<T>& objects) {
        objects.removeAll();
        list([&] {
            T* object = nullptr;
            reference(object);
            if (!error_) objects.add(object);
        });
    }

    // Read objects that a member will own. The member gets them when the whole archive has been read, because
    // a file may contain the owner inside the object that it owns. After that, the archive runs the actions
    // given to `whenRead`.
    template <class T>
    void objectLater(std::unique_ptr<T>& owner) {
        T* object = nullptr;
        reference(object);
        later(CArchive::Step::take, [&owner, &archive = archive_, number = archive_.numberOf(object)] {
            owner = take<T>(archive, number);
        });
    }
    template <class T>
    void objectsLater(std::vector<std::unique_ptr<T>>& owners) {
        std::vector<DWORD> numbers;
        list([&] {
            T* object = nullptr;
            reference(object);
            if (object) numbers.push_back(archive_.numberOf(object));
        });
        later(CArchive::Step::take, [&owners, &archive = archive_, numbers = std::move(numbers)] {
            owners.clear();
            for (const DWORD number : numbers) owners.push_back(take<T>(archive, number));
        });
    }
    template <class Action>
    void whenRead(Action&& action) {
        later(CArchive::Step::goOn, [action = std::forward<Action>(action)] { orThrow(action()); });
    }
    // Assigns the objects and runs the actions that `objectLater`, `objectsLater` and `whenRead` have
    // delayed. Only the archive's outermost object may call this, if it needs its complete members earlier.
    void completeParts() {
        read([&] { archive_.runWaiting(); });
    }

    // Reads a member that has its own `loadArchive`.
    template <class T>
    void part(T& member) {
        run([&] { return member.loadArchive(archive_); });
    }
    // Calls `read` with the archive, for values that no other function here can read. `read` returns an error
    // number.
    template <class Read>
    void custom(Read&& read) {
        run([&] { return read(archive_); });
    }
    // Reads fields that later versions store in a separate side archive, if the file has it:
    // `fields.side(1282, [&](ArchiveFields& more) { more.int16(limit_); });`
    template <class Read>
    void side(WORD id, Read&& read) {
        if (error_) return;
        const CZErrorInfoPtr before = getCurrentError();
        CArchive* beside = sideArchive(archive_, id);
        // Restores the previous error, because a file without this side archive is sound.
        if (!beside) {
            setCurrentError(before).ignore();
            return;
        }
        ArchiveFields more(*beside);
        read(more);
        fail(more.error());
    }

private:
    template <class Action>
    void later(CArchive::Step step, Action&& action) {
        read([&] { archive_.whenRead(step, std::forward<Action>(action)); });
    }
    // Takes ownership of the object with this number; null for 0, which means no object.
    template <class T>
    static std::unique_ptr<T> take(CArchive& archive, DWORD number) {
        if (number == 0) return nullptr;
        CObject* object = archive.objectAt(number);
        if (!object || !archive.giveObject(object, ObjectOwner::one)) {
            throw CArchiveException(CArchiveException::Cause::badIndex);
        }
        return std::unique_ptr<T>(static_cast<T*>(object));
    }
    template <class Operation>
    void run(Operation&& operation) {
        // The operation may read fields itself. If one of them has failed, `fail` keeps that field's error.
        if (!error_) fail(operation());
    }
    template <class Operation>
    void read(Operation&& operation) {
        run([&] { return guarded(operation); });
    }
    template <class Stored, class T>
    void number(T& value) {
        read([&] { value = fromStored<T>(archive_.readValue<Stored>()); });
    }
    template <class Stored>
    void skip() {
        read([&] { archive_.readValue<Stored>(); });
    }
    template <class Element>
    void list(Element&& element) {
        DWORD count = 0;
        int32(count);
        for (; count > 0 && !error_; --count) read(element);
    }

    CArchive& archive_;
    ErrorNumber error_;
};

}  // namespace varnock
