// The add-on's own pool of worker threads. It starts with the first item and runs until `quenda_stop_all_work`.
//
// Beside the fixed workers there are two kinds that help out: a temporary worker, good for one item, is started by the
// deadlock-prevention timer whenever all fixed ones have been stuck for a whole tick, and for an urgent item; and, if
// switched on, dynamic workers are started as soon as work finds all others busy.
//
// Queueing, draining and stopping belong to the JavaScript thread; everything else may be called from any thread.
#pragma once

#include <atomic>
#include <cstdint>
#include <string>

#include "Interfaces/node/src_napi/work_queue.hpp"

namespace orvik_talvo_client_2_28_20 {

/// Set for good when the stop begins. From then on items are dropped unrun: whoever waits for another item must wait
/// in short slices and test this, and destructors may free nothing but their own memory.
extern std::atomic<bool> stopped_all_work;

/// The most dynamic workers at once; negative: as many as there are fixed ones; 0: no limit.
extern std::atomic<std::int32_t> g_max_dynamic_threads;

/// The share of the fixed workers that may wait for a connection of an explicit pool.
extern std::atomic<std::int32_t> g_threadpool_percent_for_connpool_wait;

/// Queues an item behind the others of `connection`, under that connection's thread-pool key; see `WorkQueue`.
/// Returns false when the pool is stopped and the item will never complete.
bool quenda_queue_work(const quenda_work_t& item, const Connection* connection, const std::string& key);

/// Queues an item that ends others and so can't wait for them: it runs next and, when all workers are busy, on one that
/// is started for it. Returns what `quenda_queue_work` does.
bool quenda_queue_urgent_work(const quenda_work_t& item);

/// Returns when no item of `connection` is queued or running. What hasn't started runs here: the workers may all be
/// waiting for a lock that only the caller can release.
void quenda_finish_work(const Connection* connection);

/// Drops what hasn't started, waits for what runs and ends all threads. Completed items can still be drained.
void quenda_stop_all_work();

/// Runs the completion functions of the completed items: all that are there now, and later ones until it has been 100.
/// Returns whether the pool is idle afterwards.
bool quenda_drain_completed();

/// The old mode, in which asynchronous calls use the host's libuv pool instead of this one. Without a pipe it is
/// on for good.
void quenda_use_uv_threadpool(bool use);
bool should_use_old_threadpool();

void quenda_prevent_deadlock(bool enabled);
void quenda_set_dynamic_threads_enabled(bool enabled);

/// The tick of the deadlock-prevention timer, from its next reset on; 0 stops it.
void quenda_set_interval(std::int32_t milliseconds);

/// How many items of a key may run at once. The empty key stands for all keys without a limit of their own.
void quenda_set_threadpool_limit(std::int32_t limit, const std::string& key);
void quenda_unset_threadpool_limit(const std::string& key);

/// The items of a key, or with the empty key all, that run, that no worker has looked at, and that are held back.
std::int32_t get_async_running(const std::string& key);
std::int32_t get_async_waiting(const std::string& key);
std::int32_t get_async_blocked(const std::string& key);

/// All workers and the two threads that start further ones.
std::int32_t get_thread_count();
std::int32_t get_fixed_thread_count();

}  // namespace orvik_talvo_client_2_28_20
