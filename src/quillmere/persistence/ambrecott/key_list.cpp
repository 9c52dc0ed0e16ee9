/*
 * Carries a list of signing keys from one manifest to the next and parses only the entries whose
 * text has changed. follow turns a ValueError raised on the way into false. read walks the
 * manifest from front to back, accepts an entry that repeats the text kept at its place, and hands
 * any other to read_changed. Each step cuts what it took off the front of the view, so the steps
 * must keep the order of the bytes. keys_ and key_ids_ change along the way, so after false they
 * may mix two manifests.
 */
#include "key_list.hpp"

#include "host/json.hpp"

#include <algorithm>

namespace ambrecott {
namespace {

bool take(std::string_view& text, std::string_view expected) {
  if (!text.starts_with(expected)) return false;
  text.remove_prefix(expected.size());
  return true;
}

// The text up to the first closing brace outside of quotation marks. An entry holds no object, and
// its canonical text seldom has an escape.
std::string_view take_entry(std::string_view& text) {
  bool quoted = false;
  const auto end = std::find_if(text.begin(), text.end(), [&quoted](char character) {
    if (character == '"') quoted = !quoted;
    return character == '\\' || (character == '}' && !quoted);
  });
  // When nothing is found, end is the end of the text and the added one would overshoot it, hence
  // the minimum. A backslash also ends the entry; that cuts it short, so it does not parse as a
  // whole object.
  const auto size = std::min<std::size_t>(end - text.begin() + 1, text.size());
  const std::string_view entry = text.substr(0, size);
  text.remove_prefix(size);
  return entry;
}

// How a manifest goes on behind its keys.
Object ending(Ref version, Ref former_digest) {
  const char* const quote = former_digest.is_none() ? "" : "\"";
  return text("],\"manifest_version\":", version, ",\"previous_manifest_sha256\":", quote,
              former_digest.is_none() ? "null"_n : former_digest, quote, "}");
}

}  // namespace

ListedKey::ListedKey(std::string_view text, Ref entry)
    : text(text),
      state(*key_state(entry.item("state"_n))),
      key_id(entry.item("key_id"_n)),
      algorithm(entry.item("algorithm"_n)),
      state_name(entry.item("state"_n)),
      public_key(entry.item("public_key"_n)),
      not_before(entry.item("not_before_utc"_n)),
      not_after(entry.item("not_after_utc"_n)),
      revoked_at(entry.item_or("revoked_at_utc"_n, None)),
      revocation_reason(entry.item_or("revocation_reason"_n, None)),
      revocation_entry(entry.item_or("revocation_entry_sha256"_n, None)) {}

bool KeyList::read_changed(std::string_view& text, std::size_t at, Ref version) {
  const std::string_view written = take_entry(text);
  const auto value = read_json(written);
  if (!value || !value->canonical) return false;
  // The fresh set switches off the parser's own search for repeated IDs; key_ids_ does that work
  // below, for new keys only.
  const Object entry = parse_manifest_key(value->value, make_set());
  ListedKey key{written, entry};
  if (at == keys_.size()) {
    if (key_ids_.contains(key.key_id)) return false;
    insert(key_ids_, key.key_id);
    keys_.push_back(std::move(key));
    return true;
  }
  // A changed entry must keep its ID and place, so key_ids_ never has to drop a name.
  if (!keys_[at].key_id.equals(key.key_id)) return false;
  check_transition(keys_[at].record(version), entry);
  keys_[at] = std::move(key);
  return true;
}

bool KeyList::read(std::string_view manifest, Ref version, Ref former_digest) {
  if (manifest.size() > static_cast<std::size_t>(max_manifest_bytes)) return false;
  if (!take(manifest, "{\"keys\":[")) return false;
  const std::size_t former_size = keys_.size();
  std::size_t at = 0;
  do {
    // former_size stays fixed while keys_ grows, so an appended key is not compared with itself.
    if (!(at < former_size && take(manifest, keys_[at].text)) &&
        !read_changed(manifest, at, version))
      return false;
    ++at;
  } while (take(manifest, ","));
  // Keys may be added but not dropped: after three keys, a manifest with two is refused.
  if (at < former_size || at > most_manifest_keys) return false;
  if (manifest != utf8(ending(version, former_digest))) return false;
  const auto any = [this](KeyState state) {
    return std::any_of(keys_.begin(), keys_.end(),
                       [state](const ListedKey& key) { return key.state == state; });
  };
  return !any(KeyState::revoked) || any(KeyState::active);
}

bool KeyList::follow(std::string_view manifest, Ref version, Ref former_digest) {
  const auto sound =
      attempt({PyExc_ValueError}, [&] { return read(manifest, version, former_digest); });
  return sound && *sound;
}

}  // namespace ambrecott
