#pragma once

namespace KeloBase {

/// Every new descriptor passes through here, because 0 means "none" throughout the framework and what is printed goes
/// to 1 and 2: a failure becomes 0, and a real 0, 1 or 2, which a process gets that has closed its standard streams, is
/// moved to a higher number.
///
/// A child that the program forks gets a descriptor that leads nowhere in its place. Otherwise it would keep alive what
/// is given up here, connections and file locks among them, and could send on it.
int own_descriptor(int result);

void close_descriptor(int& fd);

}  // namespace KeloBase
