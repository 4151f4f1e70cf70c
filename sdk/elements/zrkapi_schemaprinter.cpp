#include "zrkapi_schemaprinter.h"

#include <algorithm>

#include "qorim_printer.h"

namespace Tarnwell {
namespace {

constexpr size_t maxDepth = 100;  // of types within types
constexpr std::streamoff maxLength = 64 << 20;

}  // namespace

std::ostream& SchemaPrinter::startLine(int64_t level) {
    if (level > 0) qorim::writeBlanks(d_stream, level * d_spacesPerLevel);
    return d_stream;
}

void SchemaPrinter::printElement(const SchemaFieldDefImpl& element, int64_t level) {
    startLine(level) << "ELEMENT " << element.name.string() << " {";
    endLine();
    printElementBody(element, level + 1);
    startLine(level) << "} ";
    if (d_spacesPerLevel > 0) d_stream << '\n';
}

void SchemaPrinter::printElementBody(const SchemaFieldDefImpl& element, int64_t level) {
    startLine(level) << "DESCRIPTION " << element.description;
    endLine();
    startLine(level) << "MIN VALUES " << element.minValues;
    endLine();
    startLine(level) << "MAX VALUES ";
    if (element.maxValues == ZRKAPI_ELEMENTDEFINITION_UNBOUNDED) {
        d_stream << "unbounded";
    } else {
        d_stream << element.maxValues;
    }
    endLine();

    const SchemaTypeDefImpl& type = *element.type;
    const char* const datatype = DataTypeUtil::name(type.datatype);
    startLine(level);
    if (!type.isComplex() && !type.isEnumeration()) {
        if (datatype) d_stream << "TYPE " << datatype << (element.isArray() ? " [] " : "");
        endLine();
        return;
    }
    d_stream << "TYPE " << type.name.string() << (type.isEnumeration() ? "(" : " (") << datatype << ") "
             << (element.isArray() ? " [] {" : "{");
    endLine();
    if (d_openTypes.size() < maxDepth && std::ranges::find(d_openTypes, &type) == d_openTypes.end() &&
        d_stream.tellp() < maxLength) {
        printType(type, level + 1);
    }
    startLine(level) << "}";
    endLine();
}

void SchemaPrinter::printType(const SchemaTypeDefImpl& type, int64_t level) {
    startLine(level) << "DESCRIPTION " << type.description;
    endLine();
    if (type.isEnumeration()) return printConstants(*type.enumeration(), level);

    d_openTypes.push_back(&type);
    for (const auto& element : type.elements()) {
        startLine(level) << "ELEMENT " << element->name.string() << " {";
        endLine();
        printElementBody(*element, level + 1);
        startLine(level) << "}";
        endLine();
    }
    d_openTypes.pop_back();
}

void SchemaPrinter::printConstants(const ConstantListImpl& constants, int64_t level) {
    startLine(level) << constants.name.string();
    if (constants.datatype <= ZRKAPI_DATATYPE_DATETIME && constants.datatype != ZRKAPI_DATATYPE_DECIMAL) {
        d_stream << '(' << DataTypeUtil::name(constants.datatype) << ')';
    }
    d_stream << " {";
    endLine();
    for (int i = 0; i < constants.size(); ++i) {
        startLine(level > 0 ? level + 1 : 0) << constants.at(i)->name.string();
        endLine();
    }
    startLine(level) << "}";
    endLine();
}

}  // namespace Tarnwell
