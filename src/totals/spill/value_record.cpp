#include "totals/spill/value_record.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "fields/values/stored_parts.h"
#include "platform/text/code_page.h"
#include "rows/values/field_values.h"
#include "totals/spill/totaller_errors.h"
#include "totals/summaries/summary_values.h"

namespace varnock {

namespace {

enum class StoredState : BYTE { full = 0, null = 1, zero = 2, compact = 3 };

constexpr std::size_t stateBytes(WORD summaries) {
    return (2 * std::size_t{summaries} + 7) / 8;
}

bool isStoredAsDouble(ValueType type) {
    return type == ValueType::number || type == ValueType::currency;
}

StoredState writeStoredValue(ValueType type, const void* value, SpillWriter& writer) {
    if (!value) return StoredState::null;
    if (isStoredAsDouble(type)) {
        const double number = fieldValueToDouble(type, value);
        if (number == 0) return StoredState::zero;
        if (std::fabs(number) <= std::numeric_limits<float>::max() && static_cast<float>(number) == number) {
            writer.value<DWORD>(std::bit_cast<DWORD>(static_cast<float>(number)));
            return StoredState::compact;
        }
    }
    if (type == ValueType::int32u && readStored<DWORD>(value) <= 0xFFFF) {
        writer.value<WORD>(static_cast<WORD>(readStored<DWORD>(value)));
        return StoredState::compact;
    }
    const DWORD size = sizeOfValue(type, value);
    if (isStringOrMemoValueType(type)) writer.value<DWORD>(size);
    writer.bytes(value, size);
    return StoredState::full;
}

CString readStoredText(SpillReader& reader, const ValueRecordForm& form) {
    if (!form.isOldest) return storedText(reader.bytes(reader.value<DWORD>()), form.hasUnicodeTexts);
    std::vector<BYTE> bytes;
    for (bool ended = false; !ended;) {
        const std::span<const BYTE> character = reader.bytes(form.hasUnicodeTexts ? 2 : 1);
        bytes.insert(bytes.end(), character.begin(), character.end());
        ended = std::ranges::all_of(character, [](BYTE byte) { return byte == 0; });
    }
    return storedText(bytes, form.hasUnicodeTexts);
}

void readStoredValue(SpillReader& reader, const ValueRecordForm& form, StoredState state, WORD index,
                     DSSummaryValues& values) {
    const ValueType type = (*values.infos())[index].resultType();
    // Has room for all types except texts. For `StoredState::zero`, it stays 0, which has only zero bytes in
    // each type.
    double fixed = 0;
    if (state == StoredState::null) return;
    if (state == StoredState::compact && type == ValueType::int32u) {
        const DWORD number = reader.value<WORD>();
        return values.setValue(index, &number);
    }
    if (state == StoredState::compact) {
        if (!reader.check(isStoredAsDouble(type))) return;
        fixed = std::bit_cast<float>(reader.value<DWORD>());
    } else if (state == StoredState::full && isStringOrMemoValueType(type)) {
        return values.setValue(index, readStoredText(reader, form).c_str());
    } else if (state == StoredState::full) {
        std::ranges::copy(reader.bytes(storedLength(type)), reinterpret_cast<BYTE*>(&fixed));
    }
    values.setValue(index, &fixed);
}

}  // namespace

void writeValueRecord(const DSSummaryValues& values, SpillWriter& writer) {
    const std::size_t states = writer.size();
    writer.zeros(stateBytes(values.size()));
    for (WORD i = 0; i < values.size() && !(*values.infos())[i].percentageOff; ++i) {
        const StoredState state =
            writeStoredValue((*values.infos())[i].resultType(), values.getValueSlotAt(i), writer);
        writer[states + i / 4] |= static_cast<BYTE>(static_cast<BYTE>(state) << i % 4 * 2);
    }
}

ErrorNumber readValueRecord(SpillReader& reader, const ValueRecordForm& form, DSSummaryValues& values) {
    values.bind(values.infos());
    // Copies the states of the totals, because `stored` is valid only until the next value is read. A short
    // string allocates no memory.
    const std::span<const BYTE> stored = reader.bytes(stateBytes(values.size()));
    const std::string states(stored.begin(), stored.end());
    for (WORD i = 0; i < values.size() && !reader.error(); ++i) {
        const DSSummaryInfo& info = (*values.infos())[i];
        if (info.percentageOff || (form.isOldest && info.isPercentage())) break;
        const auto state = static_cast<StoredState>(static_cast<BYTE>(states[i / 4]) >> i % 4 * 2 & 3);
        readStoredValue(reader, form, state, i, values);
    }
    return totallerErrors::because(totallerErrors::valuesUnreadable, reader.error());
}

CString storedText(std::span<const BYTE> bytes, bool isUnicode) {
    if (!isUnicode) {
        const std::string text(bytes.begin(), std::ranges::find(bytes, 0));
        return toWideString(text);
    }
    std::u16string text;
    for (; bytes.size() >= 2 && (bytes[0] != 0 || bytes[1] != 0); bytes = bytes.subspan(2)) {
        text.push_back(loadLittle<WORD>(bytes.data()));
    }
    return CString(TextView(text));
}

}  // namespace varnock
