#include "apitkns_messages.h"
