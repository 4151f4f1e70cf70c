// Builds services and their dictionaries from service definitions. These come from the network: whatever they hold,
// something sound is built, or it is refused with its reason in the log.
#pragma once

#include <functional>
#include <streambuf>
#include <string>
#include <string_view>

#include "apisvsch_svcdefinition.h"
#include "qenbb_blob.h"
#include "zrkapi_serviceimpl.h"

namespace Tarnwell {

struct DictionaryOptions {
    std::function<int()> defaultServiceIdSource{};  // numbers services without an id; else they have 0
    std::string fieldsetTag{};                      // where it isn't empty, elements take their names in that fieldset
};

struct DictionaryUtil {
    // All services of a definition or of its BER form. 0; or, with no services, 1 when the definition can't be read, 2
    // for its schema, -1 for two services of one name, and for a service's request -2, response -3 or event -4.
    [[nodiscard]] static int createService(ServiceImplList* services, const apisvsch::ServiceDefinition& definition,
                                           const DictionaryOptions& options);
    [[nodiscard]] static int createServiceFromBlob(ServiceImplList* services, std::streambuf* ber,
                                                   const DictionaryOptions& options);

    // Adds the types of a schema: all of them and 0, or none and another number.
    [[nodiscard]] static int loadTypes(DataDictionaryImpl* dictionary, const apisvsch::Schema& schema,
                                       const std::string& fieldsetTag = "");
    // The same for its BER form, of which nothing behind the schema is read.
    [[nodiscard]] static int createDictionaryFromSchemaBlob(DataDictionaryImpl* dictionary, std::streambuf* ber);
};

// The one service of that name, in any letter case; null when the definition is refused or has no such service.
struct MetadataManagerUtil {
    static Ref<ServiceImpl> createServiceFromDefinition(std::string_view name,
                                                        const apisvsch::ServiceDefinition& definition,
                                                        const DictionaryOptions& options = {});
    static Ref<ServiceImpl> createServiceFromSchemaBlob(std::string_view name, const qenbb::Blob& ber,
                                                        const DictionaryOptions& options = {});
};

}  // namespace Tarnwell
