#pragma once

#include <pthread.h>

#include <vector>

/// The number of configured processors.
int get_system_cpu_num();

/// Lets `thread` run on the listed processors only; numbers from 1024 up are ignored. False when the system refuses.
bool thread_bind_cpu(pthread_t thread, const std::vector<unsigned>& cpus);

/// The processors on which `thread` may run, in increasing order. False, and none, when the system does not tell.
bool get_thread_cpu(pthread_t thread, std::vector<unsigned>& out);
