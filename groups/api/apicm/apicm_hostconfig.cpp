#include "apicm_hostconfig.h"
