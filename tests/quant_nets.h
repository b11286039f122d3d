#pragma once

#include "tests/net_harness.h"

// Whole nets with random weights, calibrated on their fp32 originals and then held to them. The
// running mode says how a net is quantised.
namespace zem::test {

// Convolutions, ReLU, a skip sum, pooling and, for uint8, a pixel shuffle; with and without a
// Sigmoid between them, in place and not, at two frame sizes, and for uint8 with every kind of
// host.
void CheckPictureNets(ZEMRunningMode_ mode);

// Every step that merges with its neighbours, with its output read by nobody else, against the same
// net with all blobs as outputs, where none does: the same bits, in place and not, on any number of
// threads.
void CheckThatMergingChangesNoCode(ZEMRunningMode_ mode);

// One recurrent layer, or one between two linear layers.
struct SequenceNet {
  ZEMRunningMode_ mode;
  std::string type = "LSTM";  // or "GRU"
  int units = 12;
  int directions = 1;
  std::string method = "per_channel";
  bool dynamic = false;
  bool use_int8bin = false;  // modes with int8 weights always have codes in their files
  bool linear = false;
};
// Over a stream that comes in pieces, and again after it was cleared.
void CheckSequenceNet(const SequenceNet& net, double most_rms_error);

}  // namespace zem::test
