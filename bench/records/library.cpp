#include "csv/fielddesc.h"

/// Gives the library without records the same code and the same needs as those with them.
extern "C" [[gnu::visibility("default")]] int empty_descriptor_size() { return KeloBase::FieldDesc().size(); }
