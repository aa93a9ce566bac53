#include "platform/locale/date_parser.h"

#include <algorithm>

#include "platform/locale/calendars.h"
#include "platform/locale/date_texts.h"
#include "platform/locale/item_table.h"
#include "platform/locale/local_clock.h"
#include "platform/locale/locale_record.h"
#include "platform/text/characters.h"

namespace varnock {

namespace {

constexpr std::size_t maxDateLength = 256;
constexpr int lastYearOfThisCentury = 49;
// The first character of the scripts that write words without blanks between them.
constexpr char16_t firstIdeograph = 0x2E80;

}  // namespace

class DateParser {
public:
    DateParser(const DateTexts& texts, TextView text, WantedMoment wanted)
        : texts_(texts), text_(text), wantsTime_(wanted == WantedMoment::time) {}

    std::optional<DateFields> run() {
        while (skipSeparators(), at_ < text_.size()) {
            if (!(isAsciiDigit(text_[at_]) ? takeNumber() : takeWord())) return std::nullopt;
        }
        if (endsInSeparator_ || !settleHour()) return std::nullopt;
        const bool hasDate = month_ != 0 || count_ > 0;
        if (!hasDate) {
            if (!hasTime_ || hasDayName_) return std::nullopt;
            result_.year = dayZero.year;
            result_.month = dayZero.month;
            result_.day = dayZero.day;
        } else if (!(month_ != 0 ? settleNamedMonth() : settleNumbers())) {
            return std::nullopt;
        }
        return result_;
    }

private:
    using WordKind = DateTexts::WordKind;
    using Order = DateTexts::Order;

    struct Number {
        int value;
        int digits;
        bool mustBeYear() const { return digits > 2 || value > 31; }
    };

    // Skips blanks and at most one separator, such as "/".
    void skipSeparators() {
        bool hasMark = false;
        for (; at_ < text_.size(); ++at_) {
            if (isBlankChar(text_[at_])) continue;
            if (hasMark || at_ == 0 || TextView(u"/-.,").find(text_[at_]) == TextView::npos) break;
            hasMark = true;
        }
        endsInSeparator_ = hasMark && at_ == text_.size() && text_.back() != u'.';
    }

    Number readDigits() {
        Number number{0, 0};
        for (; at_ < text_.size() && isAsciiDigit(text_[at_]); ++at_) {
            number.value = std::min(number.value, 99999) * 10 + (text_[at_] - u'0');
            ++number.digits;
        }
        return number;
    }

    bool isDigitAt(std::size_t index) const { return index < text_.size() && isAsciiDigit(text_[index]); }

    bool takeNumber() {
        const Number number = readDigits();
        const char16_t next = at_ < text_.size() ? text_[at_] : u'\0';
        const std::size_t wanted = month_ != 0 ? 2 : 3;
        const bool isTime = next == u':' || (next == texts_.timeSeparator_ &&
                                             (count_ == wanted || wantsTime_) && isDigitAt(at_ + 1));
        if (isTime) return takeTime(number);
        const bool isBesideDate = count_ == wanted || (count_ == 0 && month_ == 0);
        if (!hasTime_ && isBesideDate && isHourBefore()) {
            result_.hour = number.value;
            hasTime_ = true;
            return number.digits <= 2;
        }
        const TextView sign = texts_.monthSign_;
        if (!sign.empty() && text_.substr(at_).starts_with(sign)) {
            at_ += sign.size();
            return number.value >= 1 && number.value <= 12 && takeMonth(number.value);
        }
        if (count_ == 3) return false;
        numbers_[count_++] = number;
        return true;
    }

    bool takeMonth(int month) {
        numbersBeforeMonth_ = count_;
        return std::exchange(month_, month) == 0 && count_ < 3;
    }

    bool takeTime(Number hour) {
        if (hasTime_ || hour.digits > 2) return false;
        hasTime_ = true;
        result_.hour = hour.value;
        const char16_t separator = text_[at_];
        for (int* part : {&result_.minute, &result_.second}) {
            if (at_ == text_.size() || text_[at_] != separator) break;
            ++at_;
            at_ += countLeadingSpaces(text_.substr(at_));
            const Number number = readDigits();
            if (number.digits < 1 || number.digits > 2 || number.value > 59) return false;
            *part = number.value;
        }
        if (at_ < text_.size() && text_[at_] == separator) return false;
        if (isIsoDate() && separator == u':') skipIsoEnd();
        return true;
    }

    bool isIsoDate() const { return count_ == 3 && numbers_[0].digits == 4 && month_ == 0; }

    // Skips a fraction of a second and a time zone, as in "08:30:00.5+01:00". Doesn't convert the time to
    // another zone.
    void skipIsoEnd() {
        constexpr TextView digits = u"0123456789", digitsOfZone = u"0123456789:";
        if (at_ < text_.size() && (text_[at_] == u'.' || text_[at_] == u',') && isDigitAt(at_ + 1))
            at_ = std::min(text_.find_first_not_of(digits, at_ + 1), text_.size());
        const TextView zone = text_.substr(at_ + countLeadingSpaces(text_.substr(at_)));
        const bool isOffset = zone.size() >= 3 && (zone[0] == u'+' || zone[0] == u'-') &&
                              zone.find_first_not_of(digitsOfZone, 1) == TextView::npos;
        if (isOffset || zone == u"Z") at_ = text_.size();
    }

    // Whether the number before `at_` is an hour, such as the 5 of "5 PM".
    bool isHourBefore() const {
        const std::size_t next = at_ + countLeadingSpaces(text_.substr(at_));
        if (next == text_.size() || !isAlphaChar(text_[next])) return false;
        const DateTexts::Word* word = findWord(next);
        return word && (word->kind == WordKind::morning || word->kind == WordKind::afternoon);
    }

    // Returns the longest known word at `index`, or null.
    const DateTexts::Word* findWord(std::size_t index) const {
        const TextView rest = text_.substr(std::min(index, text_.size()));
        const DateTexts::Word* best = nullptr;
        for (const DateTexts::Word& word : texts_.words_) {
            const TextView wanted = word.text;
            if (wanted.size() > rest.size() || (best && TextView(best->text).size() >= wanted.size()))
                continue;
            if (!std::equal(wanted.begin(), wanted.end(), rest.begin(),
                            [](char16_t a, char16_t b) { return a == toLowerChar(b); })) {
                continue;
            }
            const bool isPart = wanted.size() < rest.size() && wanted.back() < firstIdeograph &&
                                isAlphaChar(wanted.back()) && isAlphaChar(rest[wanted.size()]);
            if (!isPart) best = &word;
        }
        return best;
    }

    bool takeWord() {
        // Skips the T between date and time, as in 2024-03-05T08:30.
        if (text_[at_] == u'T' && isIsoDate() && !hasTime_ && isAsciiDigit(text_[at_ - 1]) &&
            isDigitAt(at_ + 1)) {
            ++at_;
            return true;
        }
        const DateTexts::Word* word = findWord(at_);
        if (!word) return false;
        at_ += TextView(word->text).size();
        switch (word->kind) {
            case WordKind::month:
                return takeMonth(word->number);
            case WordKind::day:
                return !std::exchange(hasDayName_, true);
            case WordKind::filler:
                return true;
            default:
                return !std::exchange(hasHalfDay_, true) &&
                       ((isAfternoon_ = word->kind == WordKind::afternoon), true);
        }
    }

    bool settleHour() {
        if (!hasTime_) return !hasHalfDay_;
        if (hasHalfDay_) {
            if (isAfternoon_ && result_.hour < 12) result_.hour += 12;
            if (!isAfternoon_ && result_.hour >= 12) result_.hour -= 12;
        }
        return result_.hour < 24;
    }

    // Stores the date. Returns false if it doesn't exist.
    bool settle(Number year, int month, Number day) {
        if (day.digits > 2 || (year.digits <= 2 && year.value > 99)) return false;
        int wholeYear = year.value;
        if (year.digits <= 2) wholeYear += year.value <= lastYearOfThisCentury ? 2000 : 1900;
        const DateFields date = dateAsWritten(
            texts_.calendar_, {.year = wholeYear, .month = month, .day = day.value}, month_ != 0);
        const auto checked = dateFromFields(date);
        if (!checked) return false;
        result_.year = date.year;
        result_.month = date.month;
        result_.day = date.day;
        result_.dayOfWeek = fieldsFromDate(*checked)->dayOfWeek;
        return true;
    }

    static Number thisYear() { return {localTime().year, 4}; }
    static constexpr Number firstDay{1, 1};

    bool settleNamedMonth() {
        const Number& first = numbers_[0];
        const Number& second = numbers_[1];
        if (count_ == 0 || count_ > 2) return false;
        if (count_ == 1) {
            return first.mustBeYear() ? settle(first, month_, firstDay) : settle(thisYear(), month_, first);
        }
        const bool yearFirst = first.mustBeYear() || (!second.mustBeYear() && numbersBeforeMonth_ > 0 &&
                                                      texts_.order_ == Order::yearMonthDay);
        return yearFirst ? settle(first, month_, second) : settle(second, month_, first);
    }

    bool settleInOrder(Order order) {
        const auto& [a, b, c] = numbers_;
        if (count_ == 3) {
            switch (order) {
                case Order::yearMonthDay:
                    return b.digits <= 2 && settle(a, b.value, c);
                case Order::monthDayYear:
                    return a.digits <= 2 && settle(c, a.value, b);
                case Order::dayMonthYear:
                    return b.digits <= 2 && settle(c, b.value, a);
            }
        }
        if (a.mustBeYear()) return b.digits <= 2 && settle(a, b.value, firstDay);
        if (b.mustBeYear()) return settle(b, a.value, firstDay);
        return order == Order::dayMonthYear ? settle(thisYear(), b.value, a) : settle(thisYear(), a.value, b);
    }

    bool settleNumbers() {
        // Rejects two numbers with a weekday, which may be a month in another language: "mar" is Tuesday in
        // French and March in English.
        if (count_ < 2 || (count_ == 2 && hasDayName_)) return false;
        if (settleInOrder(texts_.order_)) return true;
        return std::ranges::any_of(std::array{Order::yearMonthDay, Order::monthDayYear, Order::dayMonthYear},
                                   [this](Order order) { return settleInOrder(order); });
    }

    const DateTexts& texts_;
    TextView text_;
    bool wantsTime_;
    std::size_t at_ = 0;
    DateFields result_;
    std::array<Number, 3> numbers_{};
    std::size_t count_ = 0;
    std::size_t numbersBeforeMonth_ = 0;
    int month_ = 0;
    bool hasTime_ = false;
    bool hasDayName_ = false;
    bool hasHalfDay_ = false;
    bool isAfternoon_ = false;
    bool endsInSeparator_ = false;
};

std::optional<DateFields> DateTexts::parseFields(TextView text, WantedMoment wanted) const {
    text = trimmed(text);
    if (text.empty() || text.size() > maxDateLength) return std::nullopt;
    const std::optional<DateFields> fields = DateParser(*this, text, wanted).run();
    return fields || wanted == WantedMoment::any ? fields : parseFields(text);
}

std::optional<DateFields> parseDateText(TextView text, LCID locale, WantedMoment wanted) {
    const LocaleRecord* record = findLocaleRecord(locale);
    return record ? record->dateTexts().parseFields(text, wanted) : std::nullopt;
}

}  // namespace varnock
