// What the thread layer's types are made of.
#pragma once

#ifdef _WIN32

#include <stdint.h>

typedef uint32_t ThrId;
typedef void* ThrPMutex;      ///< An SRWLOCK.
typedef void* ThrPCondition;  ///< A CONDITION_VARIABLE.
typedef struct ThrPRunning* ThrPThread;

#define THR_P_FREE_MUTEX 0

#else

#include <pthread.h>

typedef pthread_t ThrId;
typedef pthread_mutex_t ThrPMutex;
typedef pthread_cond_t ThrPCondition;
typedef pthread_t ThrPThread;

#define THR_P_FREE_MUTEX PTHREAD_MUTEX_INITIALIZER

#endif
