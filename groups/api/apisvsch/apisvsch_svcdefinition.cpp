#include "apisvsch_svcdefinition.h"
