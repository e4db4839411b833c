#pragma once

#include "client/copybyname.h"
#include "protocol/received.h"
#include "records/market-data/traits.h"
#include "securitytable.h"

namespace KELOLEV1API {

template <class Whole, class Slices = typename KeloBase::RecordTraits<Whole>::Slices>
class Snapshots;

/// The last known state of every security that a server has told of. A return brings a `Whole` record or some of its
/// slices, of which `Base` names the security. Nothing is ever removed.
template <class Whole, class Base, class... Others>
class Snapshots<Whole, KeloBase::RecordList<Base, Others...>> {
public:
    /// The snapshot with the return worked in, its texts not yet terminated; null when the return names no security.
    /// A whole record outdoes all slices, and of two leaves with one id the later holds.
    const Whole* merge(KeloBase::VazuNode::Header* root) {
        Leaf* whole = nullptr;
        Leaf* base = nullptr;
        for (Leaves leaves(root); Leaf* leaf = leaves.next();) {
            if (leaf->id == KeloBase::RecordTraits<Whole>::id) whole = leaf;
            if (holds<Base>(*leaf)) base = leaf;
        }
        if (whole) {
            const KeloBase::Received<Whole> record(whole);
            return &(table_[{record->ExchangeID, record->SecurityID}] = *record);
        }
        if (!base) return nullptr;

        Whole& snapshot = table_[SecurityKey::of<Base>(base->content())];
        patch<Base>(snapshot, *base);
        for (Leaves leaves(root); Leaf* leaf = leaves.next();) (patch<Others>(snapshot, *leaf) || ...);
        return &snapshot;
    }

private:
    using Leaf = KeloBase::VazuNode::Header;
    using Leaves = KeloBase::VazuNode::Iterator;

    // A short slice is none: zeros for its missing end would overwrite good prices.
    template <class Slice>
    static bool holds(const Leaf& leaf) {
        return leaf.id == KeloBase::RecordTraits<Slice>::id && leaf.stored >= sizeof(Slice);
    }

    template <class Slice>
    static bool patch(Whole& snapshot, const Leaf& leaf) {
        if (!holds<Slice>(leaf)) return false;
        KeloBase::patch_by_name<Slice>(snapshot, leaf.content());
        return true;
    }

    SecurityTable<Whole> table_;
};

}  // namespace KELOLEV1API
