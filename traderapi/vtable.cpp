// The interface's virtual table is one of the library's exported names. Only its constructor refers to it, and an
// optimiser removes that store, so this file is compiled without optimisation.

#include "traderapi.h"

namespace KELOSTOCKAPI {

class VtableKeeper : CKELOVazuTraderApi {
protected:
    VtableKeeper();
    ~VtableKeeper() = default;
};

VtableKeeper::VtableKeeper() = default;

}  // namespace KELOSTOCKAPI
