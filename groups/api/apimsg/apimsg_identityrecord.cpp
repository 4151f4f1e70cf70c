#include "apimsg_identityrecord.h"

#include <charconv>
#include <ostream>

#include "qors_bigendian.h"
#include "qoxut_tokenizer.h"

namespace Tarnwell::apimsg {
namespace {

constexpr size_t SHORT_FORM_LENGTH = 8;
constexpr size_t TEXT_OFFSET = 8;         // behind the length of the text, and a word that nobody reads
constexpr size_t MAX_TEXT_LENGTH = 1016;  // with its zero byte
constexpr uint32_t APPLICATION_MASK = (1u << 30) - 1;

constexpr std::pair<std::string_view, int IdentityFields::*> NUMBERS[] = {{"U=", &IdentityFields::userNumber},
                                                                          {"A=", &IdentityFields::applicationNumber},
                                                                          {"P=", &IdentityFields::seatType},
                                                                          {"T=", &IdentityFields::typeCode}};
constexpr std::pair<std::string_view, std::optional<std::string> IdentityFields::*> NAMES[] = {
    {"NU=", &IdentityFields::userName},
    {"NA=", &IdentityFields::applicationName},
    {"NS=", &IdentityFields::serviceName},
    {"DA=", &IdentityFields::deviceAddress}};

bool isTypeCode(int code) { return code >= 10 && code <= 50 && code % 10 == 0; }

// Of "NU==a=b" that is "a".
std::string_view valueOf(std::string_view item) {
    qoxut::Tokenizer pieces(item, "=");
    pieces.advance();
    return pieces.isValid() ? pieces.token() : "";
}

bool parseNumber(int* number, std::string_view text) {
    if (text.starts_with('+') && !text.starts_with("+-")) text.remove_prefix(1);
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), *number);
    return error == std::errc() && end == text.data() + text.size();
}

bool parseItem(IdentityFields* fields, std::string_view item) {
    for (const auto& [key, number] : NUMBERS) {
        if (!item.starts_with(key)) continue;
        return parseNumber(&(fields->*number), valueOf(item)) &&
               (isTypeCode(fields->typeCode) || fields->typeCode == IdentityFields::NO_TYPE_CODE);
    }
    for (const auto& [key, name] : NAMES) {
        if (item.starts_with(key)) return !(fields->*name).emplace(valueOf(item)).empty();
    }
    return true;
}

}  // namespace

bool IdentityFields::parse(std::string_view text) {
    *this = {};
    bool hasSeatType = false;
    for (qoxut::Tokenizer items(text, ","); items.isValid(); items.advance()) {
        if (!parseItem(this, items.token())) {
            *this = {};
            return false;
        }
        hasSeatType |= items.token().starts_with("P=");
    }
    if (seatType != 0 && seatType != 1) seatType = NO_SEAT_TYPE;
    if (isValid() && !hasSeatType) seatType = 0;
    return isValid();
}

std::string IdentityFields::numbersText() const {
    std::string text;
    if (userNumber != 0) text = "U=" + std::to_string(userNumber);
    if (applicationNumber != 0) text += (userNumber != 0 ? ",A=" : "A=") + std::to_string(applicationNumber);
    return text;
}

std::string IdentityFields::toString() const {
    if (!isValid()) return "Invalid";
    std::string text = numbersText() + ",P=" + std::to_string(seatType);
    if (isTypeCode(typeCode)) text += ",T=" + std::to_string(typeCode);
    for (const auto& [key, name] : NAMES) {
        if (this->*name) text.append(",").append(key).append(*(this->*name));
    }
    return text;
}

bool IdentityRecord::load(std::string_view data) {
    *this = {};
    if (data.size() < SHORT_FORM_LENGTH) return false;
    const uint32_t firstWord = qors::loadBigEndian<uint32_t>(data.data());
    if (data.size() == SHORT_FORM_LENGTH) {
        kind = SHORT_FORM;
        fields.seatType = firstWord >> 31 ? IdentityFields::NO_SEAT_TYPE : int(firstWord >> 30);
        fields.applicationNumber = int(firstWord & APPLICATION_MASK);
        fields.userNumber = qors::loadBigEndian<int32_t>(data.data() + 4);
        return isValid();
    }

    kind = TEXT_FORM;
    const std::string_view text = data.substr(TEXT_OFFSET);
    if (firstWord > text.size() || !fields.parse(text)) return false;
    for (qoxut::Tokenizer items(text, ","); items.isValid(); items.advance()) {
        if (!items.token().starts_with("S=")) continue;
        sessionId = items.token().substr(2);
        if (sessionId.empty()) {
            *this = {};
            return false;
        }
    }
    return true;
}

std::optional<std::string> IdentityRecord::store() const {
    if (!isValid()) return std::nullopt;
    if (kind == SHORT_FORM) {
        if (fields.seatType == IdentityFields::NO_SEAT_TYPE) return std::nullopt;
        std::string data(SHORT_FORM_LENGTH, '\0');
        qors::storeBigEndian<uint32_t>(&data[0],
                                       uint32_t(fields.seatType) << 30 | (fields.applicationNumber & APPLICATION_MASK));
        qors::storeBigEndian<int32_t>(&data[4], fields.userNumber);
        return data;
    }
    std::string data = std::string(TEXT_OFFSET, '\0') + fields.toString();
    if (!sessionId.empty()) data.append(",S=").append(sessionId);
    data += '\0';
    if (data.size() - TEXT_OFFSET > MAX_TEXT_LENGTH) return std::nullopt;
    qors::storeBigEndian<uint32_t>(&data[0], uint32_t(data.size() - TEXT_OFFSET));
    return data;
}

std::ostream& operator<<(std::ostream& stream, const IdentityFields& fields) { return stream << fields.toString(); }

std::ostream& operator<<(std::ostream& stream, const IdentityRecord& record) {
    stream << record.fields;
    const bool hasSession = record.isValid() && record.kind == IdentityRecord::TEXT_FORM && !record.sessionId.empty();
    return hasSession ? stream << ",S=" << record.sessionId : stream;
}

}  // namespace Tarnwell::apimsg
