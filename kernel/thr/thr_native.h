// What the thread layer's types are made of.
#pragma once

#include <pthread.h>

typedef pthread_t ThrId;
typedef pthread_mutex_t ThrPMutex;
typedef pthread_cond_t ThrPCondition;
