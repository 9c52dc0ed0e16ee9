// The keys that the newest manifest of a chain lists, each beside the text that lists it. What
// stands in the next manifest byte for byte as before needs no second look.
#pragma once

#include "ambrecott.hpp"

#include <string>
#include <vector>

namespace ambrecott {

struct ListedKey {
  std::string text;
  KeyState state;
  Object key_id;
  Object algorithm;
  Object state_name;
  Object public_key;
  Object not_before;
  Object not_after;
  Object revoked_at;
  Object revocation_reason;
  Object revocation_entry;

  ListedKey(std::string_view text, Ref entry);  // `entry` as the manifest's parser gives it
  Object record(Ref manifest_version) const {
    return trust_key(manifest_version, key_id, algorithm, state_name, public_key, not_before,
                     not_after, revoked_at, revocation_reason, revocation_entry);
  }
};

class KeyList {
 public:
  // Goes on to the manifest of this version, which names the digest of the former one. False when
  // the text is not plainly sound, or lists the keys in another order: then the steps that callers
  // see have to decide, and this list is of no more use.
  bool follow(std::string_view manifest, Ref version, Ref former_digest);

  const std::vector<ListedKey>& keys() const { return keys_; }

 private:
  bool read(std::string_view manifest, Ref version, Ref former_digest);
  bool read_changed(std::string_view& text, std::size_t at, Ref version);

  std::vector<ListedKey> keys_;
  Object key_ids_ = make_set();
};

}  // namespace ambrecott
