#include "zrkapi_constantimpl.h"

#include "zrkapi_export.h"

namespace Tarnwell {

int ConstantListImpl::add(ConstantImpl constant) {
    if (d_byName.contains(constant.name)) return -1;
    constant.position = size();
    ConstantImpl* const added = d_constants.emplace_back(new ConstantImpl(std::move(constant))).get();
    d_byName.emplace(added->name, added);
    if (datatype != ZRKAPI_DATATYPE_STRING) d_byValue.insert_or_assign(added->value, added);
    return 0;
}

ConstantImpl* ConstantListImpl::find(Name wanted) const {
    const auto found = d_byName.find(wanted);
    return found == d_byName.end() ? nullptr : found->second;
}

ConstantImpl* ConstantListImpl::findByValue(const Value& value) const {
    const auto found = d_byValue.find(value);
    return found == d_byValue.end() ? nullptr : found->second;
}

size_t ConstantListImpl::Hash::operator()(const Value& value) const {
    return std::visit(
        [](const auto& held) -> size_t {
            using Held = std::decay_t<decltype(held)>;
            if constexpr (std::is_same_v<Held, zrkapi_HighPrecisionDatetime>) {
                return held.datetime.parts;  // equal times can have different offsets
            } else if constexpr (std::is_same_v<Held, Name>) {
                return std::hash<zrkapi_Name*>()(held);
            } else {
                return std::hash<Held>()(held);
            }
        },
        value);
}

bool ConstantListImpl::Equal::operator()(const Value& lhs, const Value& rhs) const {
    if (lhs.index() != rhs.index()) return false;
    return std::visit(
        [&](const auto& left) {
            using Held = std::decay_t<decltype(left)>;
            const Held& right = std::get<Held>(rhs);
            if constexpr (std::is_same_v<Held, zrkapi_HighPrecisionDatetime>) {
                return left.datetime.parts == right.datetime.parts &&
                       zrkapi_HighPrecisionDatetime_compare(&left, &right) == 0;
            } else {
                return left == right;
            }
        },
        lhs);
}

namespace {

// Hands out a constant's value where it is a Held, without any conversion.
template <class Held, class Out, class Read = std::identity>
int getValueAs(zrkapi_Constant* handle, Out* out, const char* typeName, Read read = {}) {
    if (int rc = nonNull({{handle, "Null constant"}, {out, "Null value"}})) return rc;
    const ConstantImpl& constant = *static_cast<ConstantImpl*>(handle);
    if (const Held* const value = std::get_if<Held>(&constant.value)) {
        *out = read(*value);
        return 0;
    }
    return fail(ZRKAPI_ERROR_INVALID_CONVERSION, "Attempt to access value of constant '%s' as '%s' type.",
                constant.name.string().c_str(), typeName);
}

}  // namespace
}  // namespace Tarnwell

using namespace Tarnwell;

zrkapi_Name* zrkapi_Constant_name(zrkapi_Constant* constant) { return get(constant, &ConstantImpl::name); }

const char* zrkapi_Constant_description(zrkapi_Constant* constant) { return get(constant, &ConstantImpl::description); }

int zrkapi_Constant_status(zrkapi_Constant*) { return 0; }

int zrkapi_Constant_datatype(zrkapi_Constant* constant) { return get(constant, &ConstantImpl::datatype); }

int zrkapi_Constant_getValueAsChar(zrkapi_Constant* constant, char* value) {
    return getValueAs<char>(constant, value, "Char");
}

int zrkapi_Constant_getValueAsInt32(zrkapi_Constant* constant, int* value) {
    return getValueAs<int32_t>(constant, value, "Int32");
}

int zrkapi_Constant_getValueAsInt64(zrkapi_Constant* constant, long long* value) {
    return getValueAs<int64_t>(constant, value, "Int64");
}

int zrkapi_Constant_getValueAsFloat32(zrkapi_Constant* constant, float* value) {
    return getValueAs<float>(constant, value, "Float32");
}

int zrkapi_Constant_getValueAsFloat64(zrkapi_Constant* constant, double* value) {
    return getValueAs<double>(constant, value, "Float64");
}

int zrkapi_Constant_getValueAsDatetime(zrkapi_Constant* constant, zrkapi_Datetime* value) {
    return getValueAs<zrkapi_HighPrecisionDatetime>(constant, value, "Datetime",
                                                    [](const auto& precise) { return precise.datetime; });
}

int zrkapi_Constant_getValueAsString(zrkapi_Constant* constant, const char** value) {
    return getValueAs<std::string>(constant, value, "String", [](const auto& text) { return text.c_str(); });
}

void zrkapi_Constant_setUserData(zrkapi_Constant* constant, void* userData) {
    set(constant, &ConstantImpl::userData, userData);
}

void* zrkapi_Constant_userData(zrkapi_Constant* constant) { return get(constant, &ConstantImpl::userData); }

zrkapi_Name* zrkapi_ConstantList_name(zrkapi_ConstantList* list) { return get(list, &ConstantListImpl::name); }

const char* zrkapi_ConstantList_description(zrkapi_ConstantList* list) {
    return get(list, &ConstantListImpl::description);
}

int zrkapi_ConstantList_numConstants(zrkapi_ConstantList* list) { return get(list, &ConstantListImpl::size); }

int zrkapi_ConstantList_datatype(zrkapi_ConstantList* list) { return get(list, &ConstantListImpl::datatype); }

int zrkapi_ConstantList_status(zrkapi_ConstantList*) { return 0; }

zrkapi_Constant* zrkapi_ConstantList_getConstant(zrkapi_ConstantList* list, const char* nameString, zrkapi_Name* name) {
    if (!list) return nullptr;
    return exported([&] { return static_cast<ConstantListImpl*>(list)->find(Name::findName(nameString, name)); });
}

zrkapi_Constant* zrkapi_ConstantList_getConstantAt(zrkapi_ConstantList* list, size_t position) {
    return list ? static_cast<ConstantListImpl*>(list)->at(position) : nullptr;
}

void zrkapi_ConstantList_setUserData(zrkapi_ConstantList* list, void* userData) {
    set(list, &ConstantListImpl::userData, userData);
}

void* zrkapi_ConstantList_userData(zrkapi_ConstantList* list) { return get(list, &ConstantListImpl::userData); }
