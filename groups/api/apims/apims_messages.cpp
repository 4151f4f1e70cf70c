#include "apims_messages.h"
