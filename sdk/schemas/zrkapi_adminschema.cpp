/*
 * Builds the XML text of the admin schema into the library as a string literal.
 */
#include "zrkapi_adminschema.h"

namespace Tarnwell {

// Because of constinit, the view is ready before any dynamic initializer runs, in whatever order
// these come.
constinit const std::string_view AdminSchema::document =
#include "zrkapi_adminschema.inc"
    ;

}  // namespace Tarnwell
