#include "base/msgsegment.h"

#include <sys/mman.h>

#include <new>

namespace KeloBase {
namespace {

char* map(std::size_t size, bool huge_pages) {
    void* memory = mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
    if (memory == MAP_FAILED) throw std::bad_alloc();
    madvise(memory, size, huge_pages ? MADV_HUGEPAGE : MADV_NOHUGEPAGE);
    return static_cast<char*>(memory);
}

}  // namespace

MsgSegment::MsgSegment(std::size_t bytes, bool huge_pages)
    : size(bytes), data(is_mapped() ? map(bytes, huge_pages) : new char[bytes]) {
    set_offset(0, 0);
}

MsgSegment::~MsgSegment() {
    if (is_mapped()) {
        munmap(data, size);
    } else {
        delete[] data;
    }
}

}  // namespace KeloBase
