#pragma once

// The error codes of the basis components. `$sysrc$` and `$sysmsg$` are filled by a `zemtc::msgarg_sysrc`.

#include "zemt/error_code.hpp"

// clang-format off
ZEMT_DEFINE_ERROR(FileAccess, ERR_FILE_GENERIC_ERROR, 2000001, "Generic file error")

ZEMT_DEFINE_ERROR(Synchronization, ERR_SYS_MTX_GENERIC, 2010001, "Error in SystemMutex generic: rc=$sysrc$: $sysmsg$")
ZEMT_DEFINE_ERROR(Synchronization, ERR_SYS_MTX_INIT, 2010002, "Error in SystemMutex init: rc=$sysrc$: $sysmsg$")
ZEMT_DEFINE_ERROR(Synchronization, ERR_SYS_MTX_LOCK, 2010003, "Error in SystemMutex lock: rc=$sysrc$: $sysmsg$")
ZEMT_DEFINE_ERROR(Synchronization, ERR_SYS_MTX_UNLOCK, 2010004, "Error in SystemMutex unlock: rc=$sysrc$: $sysmsg$")
ZEMT_DEFINE_ERROR(Synchronization, ERR_SYS_MTX_LOCKED_BY_OTHER, 2010005,
                  "Error in SystemMutex locked by other thread/task $m_pOwner$ $m_lockCount$")
ZEMT_DEFINE_ERROR(Synchronization, ERR_SYS_MTX_TIMEDLOCK, 2010006,
                  "Error in TimedSystemMutex timedlock: rc=$sysrc$: $sysmsg$")
ZEMT_DEFINE_ERROR(Synchronization, ERR_SYS_MTX_RECURSIVELOCK, 2010007,
                  "Error in TimedSystemMutex the mutex is already locked by this thread")
ZEMT_DEFINE_ERROR(Synchronization, ERR_SYS_SEM_GENERIC, 2010011,
                  "Error in SystemSemaphore generic: rc=$sysrc$: $sysmsg$")
ZEMT_DEFINE_ERROR(Synchronization, ERR_SYS_SEM_INIT, 2010012, "Error in SystemSemaphore init: rc=$sysrc$: $sysmsg$")
ZEMT_DEFINE_ERROR(Synchronization, ERR_SYS_SEM_DESTROY, 2010013,
                  "Error in SystemSemaphore destroy: rc=$sysrc$: $sysmsg$")
ZEMT_DEFINE_ERROR(Synchronization, ERR_SYS_SEM_WAIT, 2010014, "Error in SystemSemaphore wait: rc=$sysrc$: $sysmsg$")
ZEMT_DEFINE_ERROR(Synchronization, ERR_SYS_SEM_SIGNAL, 2010015, "Error in SystemSemaphore signal: rc=$sysrc$: $sysmsg$")
ZEMT_DEFINE_ERROR(Synchronization, ERR_SYS_CONDVAR_INIT, 2010016,
                  "Error in SystemCondVariable init: rc=$sysrc$: $sysmsg$")
ZEMT_DEFINE_ERROR(Synchronization, ERR_SYS_CONDVAR_DESTROY, 2010017,
                  "Error in SystemCondVariable destroy: rc=$sysrc$: $sysmsg$")
ZEMT_DEFINE_ERROR(Synchronization, ERR_SYS_CONDVAR_WAIT, 2010018,
                  "Error in SystemCondVariable wait: rc=$sysrc$: $sysmsg$")
ZEMT_DEFINE_ERROR(Synchronization, ERR_SYS_CONDVAR_SIGNAL, 2010019,
                  "Error in SystemCondVariable signal: rc=$sysrc$: $sysmsg$")
ZEMT_DEFINE_ERROR(Synchronization, ERR_MUTEX_LOCKED_UNEXPECTED, 2010025,
                  "Error in Mutex destructor: locked unexpected lockCount=$lockCount$ owner=$owner$ ownerName=$ownerName$")
ZEMT_DEFINE_ERROR(Synchronization, ERR_RWLOCK_NOTINTEND, 2010043, "Error in RWLock not locked intend")
ZEMT_DEFINE_ERROR(Synchronization, ERR_RWLOCK_NOTEXCLUSIVE, 2010044, "Error in RWLock not locked exclusive")
ZEMT_DEFINE_ERROR(Synchronization, ERR_RWLOCK_LOCKED_UNEXPECTED, 2010046,
                  "Error in RWLock destructor: locked unexpected")
ZEMT_DEFINE_ERROR(Synchronization, ERR_RWLOCK_NOTENOUGH_SHARED, 2010047,
                  "Error in RWLock not enough shared locks to unlock")
ZEMT_DEFINE_ERROR(Synchronization, ERR_RWLOCK_TOOMANY_SHARED, 2010048,
                  "Error in RWLock too many shared locks, counter overflow")
ZEMT_DEFINE_ERROR(Synchronization, ERR_SYS_RW_LOCK, 2010080, "Error in SystemReadWriteLock rc=$sysrc$: $sysmsg$")
ZEMT_DEFINE_ERROR(Synchronization, ERR_SYS_RW_LOCKED_UNEXPECTED, 2010081,
                  "Error in SystemReadWriteLock locked unexpected $m_pOwner$ $m_Counter$")
ZEMT_DEFINE_ERROR(Synchronization, ERR_SYS_EVENT_LOCK, 2010090, "Error in SystemEvent rc=$sysrc$: $sysmsg$")

ZEMT_DEFINE_ERROR(Execution, ERR_EXEC_THREAD_JOIN_ERR, 2040002, "Thread join error: $reason$; $condition$")

ZEMT_DEFINE_ERROR(System, ERR_SYS_GENERIC, 2050001, "System error: $msg$, rc=$sysrc$: $sysmsg$")
ZEMT_DEFINE_ERROR(System, ERR_SYS_MEMORYMAP_OPEN_ERR, 2050030, "Error open memory mapping $name$, rc=$sysrc$: $sysmsg$")
ZEMT_DEFINE_ERROR(System, ERR_SYS_MEMORYMAP_FLUSH_ERR, 2050032,
                  "Error flush memory mapping $base$ $length$, rc=$sysrc$: $sysmsg$")
ZEMT_DEFINE_ERROR(System, ERR_SYS_MEMORYMAP_FLUSHINVALID_ERR, 2050033,
                  "Error try to flush private or not writeable memory mapping $base$ , $length$ , $flags$")

ZEMT_DEFINE_ERROR(Basis, ERR_BASE_CRASH, 2100002, "$reason$")
ZEMT_DEFINE_ERROR(Basis, ERR_BASE_CRASH_DETAIL, 2100003, "$reason$ ($detail$)")
ZEMT_DEFINE_ERROR(Basis, ERR_BASE_TIMESTAMP, 2100004, "Invaild or unknown timestamp format: $timestamp$")

ZEMT_DEFINE_ERROR(Diagnose, ERR_DIAGNOSE_FILE_CANNOT_OPEN, 2120002, "Cannot open file $file$, rc=$sysrc$: $sysmsg$")
ZEMT_DEFINE_ERROR(Diagnose, ERR_DIAGNOSE_DUP_TOPIC_ERROR, 2120003, "Duplicate Topic: $topic$")
ZEMT_DEFINE_ERROR(Diagnose, ERR_DIAGNOSE_UNKNOWN_TRACE_LEVEL_ERROR, 2120004, "Unknown TraceLevel: $level$")
ZEMT_DEFINE_ERROR(Diagnose, ERR_DIAGNOSE_UNKNOWN_TRACE_LEVEL_STR_ERROR, 2120005, "Unknown TraceLevel String: $level$")
ZEMT_DEFINE_ERROR(Diagnose, ERR_DIAGNOSE_UNKNOWN_TRACE_TOPIC_ERROR, 2120006, "Unknown TraceTopic: $topic$")
// clang-format on
