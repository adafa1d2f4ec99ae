/*
 * Notes changes of chosen settings in the log, under their names without the prefix. A name must
 * be in `followed` to leave any trace; then `personal` and the length decide whether the log gets
 * the text or just its length. A new setting thus stays out of the log until it is added.
 */
import type { Platform } from "#platform/platform.ts";

/** The settings whose changes help to understand what went wrong. No secret is among them. */
const followed = new Set([
  "velmura.app_lock",
  "velmura.auto_dl_cellular",
  "velmura.block_call_rec",
  "velmura.calm_mode",
  "velmura.call_answer_no_unlock",
  "velmura.call_hide_my_id",
  "velmura.call_hide_peer_id",
  "velmura.call_tools_off",
  "velmura.chat_skin",
  "velmura.chat_swipe",
  "velmura.confirm_deletes",
  "velmura.desktop_list_hidden",
  "velmura.double_tap",
  "velmura.face_style",
  "velmura.link_previews",
  "velmura.locale",
  "velmura.low_power",
  "velmura.message_order",
  "velmura.msg_previews",
  "velmura.noise_cancel",
  "velmura.notif_avatars",
  "velmura.phrase_nudge_off",
  "velmura.pres_policy",
  "velmura.pres_share",
  "velmura.protect_default",
  "velmura.quick_actions",
  "velmura.relay_url",
  "velmura.rich_previews",
  "velmura.safety_blur",
  "velmura.safety_muted",
  "velmura.safety_nudge",
  "velmura.send_full_quality",
  "velmura.surface_skin",
  "velmura.testing_tools",
  "velmura.theme_id",
  "velmura.theme_mode",
  "velmura.transcript_lang",
  "velmura.transcript_translate",
  "velmura.nosave",
  "velmura.backup_target",
  "velmura.media_max_bytes",
]);

/** Settings that hold the ids of chats, and so of people. */
const personal = new Set(["velmura.safety_muted", "velmura.nosave"]);

/**
 * A text of exactly 40 is still shown; one of 41 becomes "(41 chars)".
 */
const longest = 40;

/** Without a text, the setting was deleted. */
export function noteSetting(log: Platform["log"], name: string, text?: string): void {
  if (!followed.has(name)) return;
  // Each followed name begins with this prefix, so "velmura.theme_id" becomes "theme_id".
  const k = name.slice("velmura.".length);
  // An empty text is no deletion: it is logged as set, with an empty value.
  if (text === undefined) {
    log("settings", "cleared", { k });
    return;
  }
  const hidden = personal.has(name) || text.length > longest;
  log("settings", "set", { k, v: hidden ? `(${text.length} chars)` : text });
}
