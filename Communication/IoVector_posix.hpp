#pragma once

#include <sys/uio.h>
