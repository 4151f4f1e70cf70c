#include "a_cfgrelaymsg_schema.h"
