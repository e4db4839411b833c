#include "utils/cpu.h"

#include <sched.h>
#include <unistd.h>

#include <algorithm>

int get_system_cpu_num() { return static_cast<int>(sysconf(_SC_NPROCESSORS_CONF)); }

bool thread_bind_cpu(pthread_t thread, const std::vector<unsigned>& cpus) {
    cpu_set_t set;
    CPU_ZERO(&set);
    for (const unsigned cpu : cpus) {
        if (cpu < CPU_SETSIZE) CPU_SET(cpu, &set);
    }
    return pthread_setaffinity_np(thread, sizeof set, &set) == 0;
}

bool get_thread_cpu(pthread_t thread, std::vector<unsigned>& out) {
    out.clear();
    cpu_set_t set;
    if (pthread_getaffinity_np(thread, sizeof set, &set) != 0) return false;
    const auto count = static_cast<unsigned>(std::clamp(get_system_cpu_num(), 0, CPU_SETSIZE));
    for (unsigned cpu = 0; cpu < count; ++cpu) {
        if (CPU_ISSET(cpu, &set)) out.push_back(cpu);
    }
    return true;
}
