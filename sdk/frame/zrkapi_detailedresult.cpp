#include "zrkapi_detailedresult.h"

#include <ostream>

namespace Tarnwell {

DetailedResult::DetailedResult(int code, std::string description, std::string source, std::string category,
                               std::string subcategory)
    : code(code),
      description(std::move(description)),
      source(std::move(source)),
      category(category.empty() ? "UNCLASSIFIED" : std::move(category)),
      subcategory(std::move(subcategory)) {}

DetailedResult::DetailedResult(const apimsg::ResultCode& result)
    : code(result.result.value()),
      description(result.resultText.value_or("")),
      source(result.sourceId.value_or("local")),
      category(result.category.value_or("UNCLASSIFIED")),
      subcategory(result.subcategory.value_or("")) {}

std::ostream& operator<<(std::ostream& stream, const DetailedResult& result) {
    if (result.code == 0) return stream << "OK";
    return stream << result.code << " (" << result.description << "), source " << result.source;
}

}  // namespace Tarnwell
