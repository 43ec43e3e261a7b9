#include "runtime/unbuilt.h"
