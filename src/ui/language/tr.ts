/** Texts that several screens share, by a short name. They are shown like any other text: `<Text>{tr("nav_chats")}</Text>`. */
const texts = {
  nav_chats: "Chats",
  nav_calls: "Calls",
  calls_title_logs: "Logs",
  calls_title_records: "Records",
  nav_settings: "Settings",
  nav_data: "Data",
  nav_echoes: "Zidure",
  nav_shop: "Shop",
  edited: "edited",
  keys_on_device: "Your keys are generated on this device",
  restore_title: "Restore identity",
  restore_headline: "Enter your recovery phrase",
  restore_body:
    "Type or paste your 12 secret words, separated by spaces. They never leave this device — we use them to re-derive your keys and prove your identity to the relay.",
  restore_cta: "Restore",
  recovery_title: "Recovery phrase",
  recovery_headline: "These 12 words are your account",
  recovery_reveal: "Tap to reveal",
  recovery_watch: "Make sure no one is watching",
  recovery_saved: "I’ve saved my recovery phrase safely",
  e2e_banner:
    "Messages are end-to-end encrypted, with post-quantum protection. Not even Velmura can read them.",
  e2e_banner_classical:
    "Messages are end-to-end encrypted. Not even Velmura can read them. This chat’s current session is classical, without post-quantum protection.",
  message_hint: "Message",
  view_once: "View once",
  view_once_tap: "Tap to view once",
  view_once_opened: "Opened",
  view_once_done: "Done",
  reply: "Reply",
  copy: "Copy",
  replying: "Replying to",
  msg_deleted: "This message was deleted",
  clear_chat: "Clear chat",
  clear_chat_confirm: "Delete all messages in this chat from this device?",
  delete_chat: "Delete conversation",
  delete_chat_confirm: "Delete this conversation and its messages from this device? This cannot be undone.",
  p2p_title: "Device to device when it can",
  p2p_body:
    "Calls try to connect your devices directly. When a network blocks that, the encrypted audio and video pass through our relay, which cannot decrypt them.",
  no_recent_calls: "No recent calls",
  start_from_chat: "Start one from any chat.",
  connect_title: "Connect with a :Handle",
  connect_body: "No phone numbers here. Scan their QR in person, or paste the invite link that they share.",
  your_code: "Your code — let them scan it",
  or_by_handle: "Or add by invite link",
  add_contact: "Add :Handle",
  private_session: "A private session opens automatically",
  contact_added: ":Handle added",
  delete_identity: "Delete my identity on this device",
  delete_identity_sub:
    "Erase this identity and all messages from this device only — your other devices keep working, and the 12 words still bring you back",
  delete_confirm_body:
    "This wipes your identity, keys, and every message from this device. It cannot be undone here — you can return only with your recovery phrase (and your encrypted backup, if you kept one).",
  delete_confirm_cta: "Delete from this device",
  identity_deleted: "{0} and all its data were erased from this device.",
  delete_account_everywhere: "Delete my account everywhere",
  delete_account_everywhere_sub:
    "Remove your account from Velmura's relay and every device, then erase this one. Nothing can bring it back — not even the 12 words",
  delete_everywhere_title: "Delete {0} everywhere?",
  delete_everywhere_body:
    "Your account leaves the relay: linked devices can no longer connect, your keys are removed, and a passkey recovery, if you set one, is deleted. Then this device is wiped and your recovery phrase will open nothing.",
  delete_everywhere_cta: "Delete everywhere",
  account_deleted: "{0} is gone from Velmura, and erased from this device.",
  what_we_know: "What we know about you",
  kv_name: "Name",
  kv_age: "Age & gender",
  kv_phone: "Phone number",
  kv_email: "Email address",
  not_collected: "not collected",
  know_nothing:
    "No name, age, phone or email. Your account is a random ID and a key on your devices. If people can find you by number, we hold only a blinded fingerprint of it.",
  recovery_phrase_item: "Recovery phrase",
  recovery_phrase_sub: "View your 12-word backup",
  linked_devices: "Linked devices",
  screenshot_protection: "Screenshot protection",
  language: "Language",
  cancel: "Cancel",
} as const;

/**
 * The names come from the table itself, so a new entry is usable as soon as it is added, and a
 * call with a misspelt or removed name doesn't compile. Renaming an entry changes nothing on the
 * screen as long as its callers follow, because the name itself isn't what `tr` returns. Rewording
 * the English is different: that sentence is what gets looked up afterwards, so a changed one is
 * looked up as another text, and a translation filed under the old wording no longer belongs to
 * it.
 */
export type TextKey = keyof typeof texts;

/** The English text, which a `Text` or `lang.tx` then looks up. */
export function tr(key: TextKey): string {
  // Neither translates nor fills anything in: the entry comes back as it is written above, in
  // English whatever language is in use. Entries with a place for a value keep it, so
  // `tr("delete_everywhere_title")` gives "Delete {0} everywhere?" with the braces still there.
  // The value has to be put in afterwards, the way `bubbleTime` hands the clock time to `lang.tx`
  // along with "Today:{0}". There is no fallback, since `TextKey` admits just the names in the
  // table; a string that is forced into that type by a cast and isn't in the table would give
  // undefined.
  return texts[key];
}
