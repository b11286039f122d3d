// Which layers of a net are offered their neighbours' work.
#include "net/net_walk.h"
#include "zem/net/zemmergeablelayer.h"

namespace zem {
namespace {

// Any of them may decline, so the memory plan keeps the inputs of all.
constexpr int kMostWaiting = 4;

}  // namespace

// Asked once, so that the memory plan and every run go by the same answers.
void ZEMNet::FindMergeableLayers() {
  // Needs the producers that IndexBlobs has entered. Without a mergeable producer the flags for
  // rows and sums are false, but is_sum is asked of any producer.
  for (Blob& blob : blobs_) {
    blob.mergeable = blob.producer ? MergeableLayer::Of(*blob.producer) : nullptr;
    blob.makes_rows = blob.mergeable && blob.mergeable->may_make_rows();
    blob.takes_rows = blob.mergeable && blob.mergeable->may_take_rows();
    blob.takes_sums = blob.mergeable && blob.mergeable->may_take_sums();
    blob.is_sum = blob.producer && blob.producer->AddsAsTheyAre();
  }
}

const ZEMNet::Blob* ZEMNet::OnlyOutputOf(ZEMLayer& layer) const {
  if (layer.output_blob_idx().size() != 1) return nullptr;
  const Blob& blob = blobs_[layer.output_blob_idx().front()];
  // If two layers name the same output, only the first is its producer; the other gets null here
  // and so takes part in no offer.
  return blob.producer.get() == &layer ? &blob : nullptr;
}

bool ZEMNet::OnlyFeedsNext(size_t at, size_t inputs) const {
  if (at + 1 == order_.size()) return false;
  ZEMLayer &layer = *order_[at], &next = *order_[at + 1];
  const Blob* blob = OnlyOutputOf(layer);
  const std::vector<int32_t>& read = next.input_blob_idx();
  // The next layer's work can be taken over only if nobody else would miss the blob in between. A
  // next layer that reads it twice, as in x + x, is refused because the count is 2.
  return blob && blob->consumer_cnt == 1 && !blob->requested && OnlyOutputOf(next) &&
         read.size() == inputs && std::ranges::count(read, layer.output_blob_idx().front()) == 1;
}

void ZEMNet::MakeOffers(const CalcGraph& graph) {
  order_.clear();
  ForEachLayer(graph, [&](ZEMLayer& layer) {
    order_.push_back(&layer);
    return ZEM_OK;
  });
  offers_.assign(order_.size(), {});
  int waiting = 0;
  for (size_t at = 0; at < order_.size(); ++at) {
    const Blob* output = OnlyOutputOf(*order_[at]);
    if (!output || !output->mergeable || order_[at]->input_blob_idx().size() != 1) continue;
    Offer& offer = offers_[at];
    offer.layer = output->mergeable;
    const auto offer_inplace = [&] {
      // This moves the outer loop's position as well, so that layers behind a head don't become
      // heads themselves.
      for (; OnlyFeedsNext(at) && RunsInplace(*order_[at + 1]); ++at) ++offer.behind;
    };
    offer_inplace();
    if (output->takes_sums && OnlyFeedsNext(at, 2) && OnlyOutputOf(*order_[at + 1])->is_sum) {
      ++at;
      // With a head at 4, an in-place layer at 5, the sum at 6 and another in-place layer at 7,
      // behind is 1 before this line, sum becomes 2, and behind ends at 3.
      offer.sum = ++offer.behind;
      offer_inplace();
    }
    offer.may_wait = offer.sum == 0 && output->makes_rows && waiting < kMostWaiting &&
                     OnlyFeedsNext(at) && OnlyOutputOf(*order_[at + 1])->takes_rows;
    waiting = offer.may_wait ? waiting + 1 : 0;
  }
}

MergeableSum* ZEMNet::OfferSum(size_t at, const std::shared_ptr<ZEMTensor>& output,
                               Tensors& tensors) {
  const size_t sum = at + offers_[at].sum;
  if (sum == at) return nullptr;
  // sum_ is filled anew by each call that finds a sum, so the pointer returned describes this
  // offer only until then.
  sum_.layer = order_[sum];
  const int made = order_[sum - 1]->output_blob_idx().front();
  const std::vector<int32_t>& read = sum_.layer->input_blob_idx();
  std::shared_ptr<ZEMTensor>& to = tensors[sum_.layer->output_blob_idx().front()];
  if (!to) to = std::make_shared<ZEMTensor>();
  sum_.inputs = {output, tensors[read[0] == made ? read[1] : read[0]]};
  sum_.outputs = {to};
  return &sum_;
}

void ZEMNet::KeepInputsOfWaitingLayers(const CalcGraph& graph, int start,
                                       std::vector<int>& needed_until) {
  MakeOffers(graph);
  for (size_t at = 0; at < order_.size(); ++at) {
    size_t last = at;
    while (offers_[last].may_wait) last += offers_[last].behind + 1;
    // A head that takes over a sum writes the sum's output early, so its input must keep its place
    // until the sum's turn. If head 2 waits with one layer behind it, head 4 waits with none and
    // head 5 neither waits nor has a sum, last goes 2, 4, 5, and the input of 2 is kept until at
    // least start + 5.
    last += offers_[last].sum;
    if (last == at) continue;
    int& until = needed_until[order_[at]->input_blob_idx().front()];
    until = std::max(until, start + static_cast<int>(last));
  }
}

}  // namespace zem
