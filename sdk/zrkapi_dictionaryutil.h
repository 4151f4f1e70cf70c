// Builds services and their dictionaries from service definitions. These come from the network: whatever they hold,
// something sound is built, or it is refused with its reason in the log.
#pragma once

#include <functional>
#include <streambuf>
#include <string>
#include <string_view>
#include <vector>

#include "apisvsch_svcdefinition.h"
#include "zrkapi_serviceimpl.h"

namespace Tarnwell {

struct DictionaryOptions {
    std::function<int()> defaultServiceIdSource{};  // numbers services without an id; else they have 0
    std::string fieldsetTag{};                      // where it isn't empty, elements take their names in that fieldset
};

struct DictionaryUtil {
    // All services of a definition, which share a dictionary. 0; or, with no services, 1 when the definition can't be
    // read, 2 for its schema, -1 for two services of one name, and for a service's request -2, response -3 or event -4.
    [[nodiscard]] static int createServices(std::vector<Ref<ServiceImpl>>* services,
                                            const apisvsch::ServiceDefinition& definition,
                                            const DictionaryOptions& options);
    [[nodiscard]] static int createServices(std::vector<Ref<ServiceImpl>>* services, std::streambuf* ber,
                                            const DictionaryOptions& options);

    // The service of that name, in any letter case, out of a definition or its BER form; null when there is none.
    static Ref<ServiceImpl> createService(std::string_view name, const apisvsch::ServiceDefinition& definition,
                                          const DictionaryOptions& options = {});
    static Ref<ServiceImpl> createService(std::string_view name, std::streambuf* ber,
                                          const DictionaryOptions& options = {});

    // Adds the types of a schema: all of them and 0, or none and another number.
    [[nodiscard]] static int loadTypes(DataDictionaryImpl* dictionary, const apisvsch::Schema& schema,
                                       const std::string& fieldsetTag = "");
    // The same for its BER form, of which nothing behind the schema is read.
    [[nodiscard]] static int createDictionaryFromSchemaBlob(DataDictionaryImpl* dictionary, std::streambuf* ber);
};

}  // namespace Tarnwell
