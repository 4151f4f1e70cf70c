#include "zrkapi_testsessionobjects.h"

namespace Tarnwell::objects {

TEST(SessionObject, callsTheFunctionsOfAConsumerSession) { testSessionObject<Session>(zrkapi_Session_create); }

}  // namespace Tarnwell::objects
