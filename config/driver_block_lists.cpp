/*
 * Matches a graphics adapter's vendor id and driver version against fixed tables, one for each way
 * a driver can be turned down. kTooOld sets an upper limit for a vendor, while kNoShaders and
 * kNoDecoding name exact versions. Version packs four parts into one integer, so equality and
 * order are plain integer comparisons. The three checks share no state and don't call each other,
 * so a caller has to ask each one it depends on. An adapter that no row fits passes.
 */
#include "config/driver_block_lists.h"

#include <algorithm>

namespace zem {
namespace {

// PCI vendor ids, in the form in which the adapter's vendor_id is compared with them.
constexpr uint32_t kAmd = 0x1002;
constexpr uint32_t kIntel = 0x8086;
constexpr uint32_t kMicrosoft = 0x1414;
constexpr uint32_t kNvidia = 0x10DE;
constexpr uint32_t kVmware = 0x15AD;

// Gives each part 16 bits, the first one highest, so comparing two results compares part by part.
// Version(9, 18, 13, 1269) is 0x00090012000D04F5. A part must stay below 65536, or its upper bits
// run into the part before it.
constexpr uint64_t Version(uint64_t a, uint64_t b, uint64_t c = 0, uint64_t d = 0) {
  return a << 48 | b << 32 | c << 16 | d;
}

struct Driver {
  uint32_t vendor_id;
  uint64_t version;
};

// A row holds for one exact driver, and only up to last_system. That is packed by Version too,
// from major and minor alone, so its lower 32 bits are zero.
struct DriverOnSystem {
  Driver driver;
  uint64_t last_system;  // newer ones get along with it
};

// These and all older ones of their vendors.
constexpr Driver kTooOld[] = {
    {kIntel, Version(21, 20, 16, 4551)},
    {kNvidia, Version(9, 18, 13, 1269)},
};

// A neighbouring build isn't covered; it needs a row of its own. The limit differs by row: on
// system 6.2 NVIDIA 21.21.13.6909 is still blocked, but 25.21.14.1735 isn't, as its row ends at
// 6.1. The order of the rows doesn't matter.
constexpr DriverOnSystem kNoShaders[] = {
    {{kNvidia, Version(9, 18, 13, 3302)}, Version(6, 1)},
    {{kNvidia, Version(10, 18, 13, 6881)}, Version(6, 1)},
    {{kAmd, Version(26, 20, 15019, 15019)}, Version(6, 1)},
    {{kNvidia, Version(25, 21, 14, 1735)}, Version(6, 1)},
    {{kAmd, Version(26, 20, 15019, 1003)}, Version(6, 1)},
    {{kNvidia, Version(22, 21, 13, 8476)}, Version(6, 1)},
    {{kNvidia, Version(21, 21, 13, 6909)}, Version(6, 2)},
    {{kAmd, Version(23, 20, 788, 0)}, Version(6, 2)},
    {{kIntel, Version(25, 20, 100, 6373)}, Version(6, 2)},
    {{kIntel, Version(27, 20, 100, 8681)}, Version(6, 2)},
    {{kIntel, Version(27, 20, 100, 8729)}, Version(6, 2)},
    {{kIntel, Version(2, 0, 33043, 0)}, Version(6, 2)},
    {{kIntel, Version(26, 20, 100, 7262)}, Version(6, 2)},
    {{kIntel, Version(23, 20, 16, 4973)}, Version(6, 2)},
    {{kIntel, Version(25, 20, 100, 6618)}, Version(6, 2)},
    {{kIntel, Version(10, 18, 10, 4358)}, Version(6, 2)},
    {{kIntel, Version(24, 20, 100, 6286)}, Version(6, 2)},
    {{kIntel, Version(24, 20, 100, 6223)}, Version(6, 2)},
    {{kIntel, Version(24, 20, 100, 6292)}, Version(6, 2)},
    {{kIntel, Version(23, 20, 16, 4849)}, Version(6, 2)},
    {{kIntel, Version(23, 20, 16, 4958)}, Version(6, 2)},
    {{kAmd, Version(2, 0, 33043, 0)}, Version(6, 2)},
    {{kAmd, Version(24, 20, 12019, 1010)}, Version(6, 2)},
    {{kAmd, Version(26, 20, 12028, 2)}, Version(6, 2)},
    {{kAmd, Version(22, 19, 162, 4)}, Version(6, 2)},
    {{kAmd, Version(8, 17, 10, 648)}, Version(6, 2)},
    {{kAmd, Version(23, 20, 15034, 5)}, Version(6, 2)},
    {{kAmd, Version(24, 20, 13006, 4)}, Version(6, 2)},
    {{kAmd, Version(8, 17, 10, 1191)}, Version(6, 2)},
};

// These hold on every version of the system. The table is independent of kNoShaders: Intel
// 27.20.100.8681 stands in both because neither check looks at the other's rows.
constexpr Driver kNoDecoding[] = {
    {kIntel, Version(26, 20, 100, 7262)},   {kIntel, Version(26, 20, 100, 7926)},
    {kIntel, Version(25, 20, 100, 6617)},   {kIntel, Version(21, 20, 16, 4860)},
    {kIntel, Version(21, 20, 16, 4678)},    {kIntel, Version(26, 20, 100, 7324)},
    {kIntel, Version(21, 20, 16, 4505)},    {kIntel, Version(20, 19, 15, 4483)},
    {kIntel, Version(24, 20, 100, 6286)},   {kIntel, Version(25, 20, 100, 6576)},
    {kIntel, Version(26, 20, 100, 7156)},   {kIntel, Version(27, 20, 100, 8681)},
    {kIntel, Version(25, 20, 15003, 5010)}, {kIntel, Version(23, 20, 15017, 3010)},
    {kIntel, Version(26, 21, 14, 4141)},    {kIntel, Version(23, 20, 15002, 11)},
    {kIntel, Version(21, 20, 16, 5068)},    {kIntel, Version(24, 20, 12019, 1010)},
    {kIntel, Version(23, 21, 13, 9135)},    {kIntel, Version(24, 20, 11016, 4)},
    {kIntel, Version(26, 21, 14, 3086)},    {kIntel, Version(26, 21, 100, 6952)},
    {kIntel, Version(26, 20, 100, 7263)},   {kIntel, Version(25, 20, 100, 6578)},
    {kIntel, Version(25, 20, 100, 6472)},   {kIntel, Version(26, 20, 100, 7325)},
    {kIntel, Version(25, 20, 100, 6373)},   {kIntel, Version(27, 20, 100, 8477)},
    {kIntel, Version(25, 20, 100, 6471)},   {kIntel, Version(24, 20, 100, 6344)},
    {kIntel, Version(27, 20, 100, 8476)},   {kIntel, Version(26, 20, 100, 7323)},
    {kIntel, Version(26, 20, 100, 7642)},   {kIntel, Version(26, 20, 100, 7372)},
    {kIntel, Version(26, 20, 100, 7985)},   {kIntel, Version(27, 20, 100, 7990)},
    {kIntel, Version(27, 20, 100, 8729)},   {kIntel, Version(23, 20, 16, 5038)},
    {kIntel, Version(25, 20, 100, 6793)},   {kIntel, Version(25, 20, 100, 6581)},
    {kIntel, Version(25, 20, 100, 6577)},   {kIntel, Version(26, 20, 100, 7637)},
    {kIntel, Version(26, 20, 100, 7639)},   {kIntel, Version(26, 20, 100, 7812)},
    {kIntel, Version(26, 20, 100, 7810)},   {kIntel, Version(27, 20, 100, 8682)},
    {kIntel, Version(21, 20, 16, 4526)},    {kIntel, Version(27, 20, 100, 8853)},
    {kIntel, Version(26, 20, 100, 7463)},   {kIntel, Version(24, 20, 100, 6287)},
    {kIntel, Version(26, 20, 100, 7870)},   {kIntel, Version(24, 20, 100, 6345)},
    {kIntel, Version(27, 20, 100, 9030)},   {kIntel, Version(27, 20, 100, 8935)},
    {kIntel, Version(26, 20, 100, 8142)},   {kIntel, Version(25, 20, 100, 6519)},
    {kIntel, Version(26, 20, 100, 7584)},   {kIntel, Version(27, 20, 100, 8439)},
    {kIntel, Version(26, 20, 100, 7986)},   {kIntel, Version(26, 20, 100, 7755)},
    {kIntel, Version(24, 20, 100, 6346)},   {kIntel, Version(27, 20, 100, 8854)},
    {kIntel, Version(27, 20, 100, 9316)},   {kIntel, Version(27, 20, 100, 9415)},
    {kIntel, Version(27, 20, 100, 9168)},   {kIntel, Version(27, 20, 100, 8984)},
    {kIntel, Version(27, 20, 100, 9126)},   {kNvidia, Version(25, 21, 14, 1735)},
    {kNvidia, Version(26, 21, 14, 3160)},   {kNvidia, Version(26, 21, 14, 4112)},
    {kNvidia, Version(26, 21, 14, 4141)},   {kNvidia, Version(24, 21, 13, 9882)},
    {kNvidia, Version(23, 21, 13, 9077)},   {kNvidia, Version(23, 21, 13, 9065)},
    {kNvidia, Version(25, 21, 14, 1972)},   {kNvidia, Version(27, 21, 14, 5655)},
    {kNvidia, Version(27, 21, 14, 5167)},   {kNvidia, Version(26, 21, 14, 4262)},
    {kNvidia, Version(27, 21, 14, 5148)},   {kNvidia, Version(26, 21, 14, 4294)},
    {kNvidia, Version(27, 21, 14, 5206)},   {kNvidia, Version(23, 21, 13, 9125)},
    {kNvidia, Version(26, 21, 14, 4108)},   {kNvidia, Version(21, 21, 13, 7654)},
    {kNvidia, Version(24, 21, 13, 9901)},   {kNvidia, Version(25, 20, 15012, 2005)},
    {kNvidia, Version(26, 21, 14, 4250)},   {kNvidia, Version(25, 21, 14, 1971)},
    {kNvidia, Version(26, 21, 14, 3650)},   {kNvidia, Version(8, 15, 11, 8647)},
    {kVmware, Version(8, 15, 1, 50)},       {kVmware, Version(8, 15, 1, 48)},
    {kVmware, Version(8, 15, 1, 51)},       {kAmd, Version(8, 17, 10, 1191)},
    {kAmd, Version(8, 17, 10, 1114)},       {kAmd, Version(21, 19, 128, 4)},
    {kAmd, Version(26, 20, 15019, 19000)},  {kAmd, Version(26, 20, 12028, 2)},
    {kAmd, Version(2, 0, 33043, 0)},        {kAmd, Version(24, 20, 11016, 4)},
    {kAmd, Version(8, 17, 10, 1280)},
};

// The version alone isn't enough: 26.21.14.4141 has one row for Intel and another for NVIDIA in
// kNoDecoding, and an AMD adapter with that number fits neither.
bool IsListed(const Driver& driver, const platform::Adapter& adapter) {
  return driver.vendor_id == adapter.vendor_id && driver.version == adapter.driver_version;
}

}  // namespace

std::string DriverVersionText(uint64_t version) {
  std::string text;
  // The shift has to be signed: it goes 48, 32, 16, 0 and then -16, which ends the loop.
  for (int shift = 48; shift >= 0; shift -= 16) {
    // The shift binds tighter than the mask, so this cuts out one 16-bit part. Each but the last
    // gets a dot after it.
    text += std::to_string(version >> shift & 0xFFFF) + (shift > 0 ? "." : "");
  }
  return text;
}

bool IsDriverTooOld(const platform::Adapter& adapter) {
  // The limit itself counts as too old: Intel 21.20.16.4551 is refused, 21.20.16.4552 isn't. A
  // vendor without a row, such as AMD, is never too old here, while version 0 is below both
  // limits.
  return std::ranges::any_of(kTooOld, [&](const Driver& newest) {
    return newest.vendor_id == adapter.vendor_id && adapter.driver_version <= newest.version;
  });
}

bool IsDriverBlocked(const platform::Adapter& adapter, int system_major, int system_minor) {
  // Draws on the processor, whatever its version.
  if (adapter.vendor_id == kMicrosoft && adapter.description == "Microsoft Basic Render Driver") {
    return true;
  }
  // Packed like last_system in the table, without a build number, so every build of 6.1 compares
  // equal to Version(6, 1).
  const uint64_t system = Version(system_major, system_minor);
  return std::ranges::any_of(kNoShaders, [&](const DriverOnSystem& row) {
    // A row for 6.2 covers 6.1 as well. System 10.0 is above every limit in the table, so there no
    // row applies and only the Microsoft adapter above is blocked.
    return IsListed(row.driver, adapter) && system <= row.last_system;
  });
}

// Has no row for Microsoft, so the adapter that IsDriverBlocked refuses by name passes here.
bool IsDecoderBlocked(const platform::Adapter& adapter) {
  return std::ranges::any_of(kNoDecoding,
                             [&](const Driver& driver) { return IsListed(driver, adapter); });
}

}  // namespace zem
