// The public key that signs the lists of receipt keys. A release sets its own when it is built.
#pragma once

#include "encoded_bytes.hpp"

#include <array>
#include <string_view>

namespace ambrecott {

inline constexpr std::string_view root_key = QUILLMERE_RECEIPT_ROOT_KEY;

namespace detail {

using PublicKey = std::array<char, 32>;
// 32 bytes are 256 bits, and at six bits a character that takes 43 characters, with two bits to
// spare.
constexpr std::size_t written_size = 43;

constexpr PublicKey without_sign(std::string_view text) {
  // The result of decoding is not looked at here, so callers must pass text that is known to
  // decode.
  PublicKey key{};
  text_forms::decode_base64url(text, key.data());
  // The top bit of the last byte holds only the sign of x. Clearing it lets each listed point
  // stand for both signs.
  key.back() &= 0x7f;
  return key;
}

// Points of small order: under such a key, signatures that nobody made hold for many messages.
constexpr bool is_small_order(std::string_view text) {
  for (const std::string_view point : {"AAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAA",
                                       "AQAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAA",
                                       "7P_______________________________________38",
                                       "7f_______________________________________38",
                                       "7v_______________________________________38",
                                       "JuiVj8KyJ7BFw_SJ8u-Y8NXfrAXTxjM5sTgCiG1T_AU",
                                       "xxdqcD1N2E-6PAt2DRBnDyogU_osOczGTsf9d5KsA3o"})
    if (without_sign(text) == without_sign(point)) return true;
  return false;
}

constexpr bool is_usable_key(std::string_view text) {
  PublicKey key{};
  // The order matters: the length keeps decoding within the 32 bytes of the buffer, and only text
  // that decoded reaches the comparison of points.
  return text.size() == written_size && text_forms::decode_base64url(text, key.data()) &&
         !is_small_order(text);
}

static_assert(is_usable_key("SI-NifLidqrifPCRoqYzewLQJ5Mu8z8GSm5esohPK-o"));
// Only the last character differs from the key above, in the two bits that belong to no byte.
static_assert(!is_usable_key("SI-NifLidqrifPCRoqYzewLQJ5Mu8z8GSm5esohPK-p"), "spare bits");
static_assert(!is_usable_key("SI-NifLidqrifPCRoqYzewLQJ5Mu8z8GSm5esohPK-"), "31 bytes");
static_assert(!is_usable_key("SI+NifLidqrifPCRoqYzewLQJ5Mu8z8GSm5esohPK+o"), "other alphabet");
// Equals the second listed point but for the sign bit, so it shows that without_sign is needed.
static_assert(!is_usable_key("AQAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAIA"), "small order");

}  // namespace detail

// A missing or unusable key stops the build, not the first verification.
static_assert(detail::is_usable_key(root_key),
              "QUILLMERE_RECEIPT_ROOT_KEY must be an Ed25519 public key in unpadded base64url");

}  // namespace ambrecott
