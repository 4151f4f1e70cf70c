#include "apips_permsvc.h"
