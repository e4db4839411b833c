#pragma once

#include <arpa/inet.h>
#include <linux/sockios.h>
#include <net/if.h>
#include <sched.h>
#include <sys/ioctl.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstring>
#include <fstream>

inline bool switch_interface(const char* interface, bool on) {
    ifreq request{};
    std::strcpy(request.ifr_name, interface);
    request.ifr_flags = on ? IFF_UP : 0;
    const int fd = socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0);
    const bool done = ioctl(fd, SIOCSIFFLAGS, &request) == 0;
    close(fd);
    return done;
}

/// Leaves the calling thread without any network when it fails half way.
inline bool try_own_network() {
    if (unshare(CLONE_NEWNET) != 0) {
        const uid_t user = geteuid();
        const gid_t group = getegid();
        if (unshare(CLONE_NEWUSER | CLONE_NEWNET) != 0) return false;
        std::ofstream("/proc/self/setgroups") << "deny";
        std::ofstream("/proc/self/uid_map") << user << ' ' << user << " 1";
        std::ofstream("/proc/self/gid_map") << group << ' ' << group << " 1";
    }
    return switch_interface("lo", true);
}

/// Moves the calling thread, and the threads that it starts afterwards, into a network of their own that has only its
/// loopback interface: a flood reaches nobody there. Call it before the first socket and thread are made. False, and no
/// change, where the system does not allow it.
inline bool enter_own_network() {
    // Some systems grant the namespace but not the right to bring its interface up, and there is no way back.
    const pid_t scout = fork();
    if (scout == 0) _exit(try_own_network() ? 0 : 1);
    int status = 1;
    return scout > 0 && waitpid(scout, &status, 0) == scout && status == 0 && try_own_network();
}

/// Gives that network a second interface: a bridge to nowhere. False where the system has none.
inline bool add_interface(const char* address) {
    ifreq bridge{};
    std::strcpy(bridge.ifr_name, "second");
    const sockaddr_in own{AF_INET, 0, {inet_addr(address)}, {}};
    std::memcpy(&bridge.ifr_addr, &own, sizeof own);
    const int fd = socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0);
    const bool added = ioctl(fd, SIOCBRADDBR, bridge.ifr_name) == 0 && ioctl(fd, SIOCSIFADDR, &bridge) == 0;
    close(fd);
    return added && switch_interface(bridge.ifr_name, true);
}
