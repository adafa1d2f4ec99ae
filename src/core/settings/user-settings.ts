/*
 * Ties each simple setting to the key it is stored under and, for some, to what the log says when
 * it changes. `Settings` makes a field and a `StoredChoice` for each row, reads and saves through
 * the row's key, and calls the row's note only once the value is stored. The types of names and
 * values are drawn from the same table, so a new row is enough for a typed setting.
 */
import type { Fields } from "#platform/platform.ts";
import type { FlashAudience } from "#records/zidure/flash-audience.ts";
import type { KeyCatalogue } from "#storage/key-catalogue.ts";
import type { StoredValue } from "#storage/stored-value.ts";

/**
 * Takes the value type out of each stored value in the catalogue. A key that holds something else
 * gets `never`, so a row that named it would have no value that `set` accepts.
 */
type Stored = { [Key in keyof KeyCatalogue]: KeyCatalogue[Key] extends StoredValue<infer V> ? V : never };

/** What the log says of a change. */
export type Note = (value: never) => [category: string, event: string, fields: Fields];

/** The key under which a setting is stored, which also defines its default, and what a change logs. */
type Row = readonly [key: keyof KeyCatalogue, note?: Note];

/**
 * Puts the new value into the event's name and leaves the fields empty: `block_rec` becomes
 * `block_rec_on` or `block_rec_off`. As a constant it must stand above the table, which calls it
 * while the module loads; the note functions at the end are hoisted.
 */
const turned =
  (category: string, event: string): Note =>
  (on: boolean) => [category, `${event}_${on ? "on" : "off"}`, {}];

/**
 * Keeps one event name and puts the value into a field: turning link previews off logs
 * `link_previews` with `{ on: false }`, while the theme goes under `mode`.
 */
const given =
  (category: string, event: string, field = "on"): Note =>
  (value: boolean | number | string) => [category, event, { [field]: value }];

/** The settings that only need to be stored and read. A feature adds its row. */
export const userSettings = {
  answerCallsWithoutUnlock: ["answerNoUnlock", turned("call", "answer_no_unlock")],
  autoDownloadCellular: ["autoDownloadCellular", turned("media", "auto_dl_cell")],
  blockCallRecording: ["blockCallRec", turned("call", "block_rec")],
  callHideMyIdentity: ["callHideMyId", turned("call", "hide_my_id")],
  callHidePeerIdentity: ["callHidePeerId", turned("call", "hide_peer_id")],
  callToolsOff: ["callToolsOff"],
  calmMode: ["calmMode"],
  chatLine2: ["chatLine2", given("ui", "chat_line2", "v")],
  chatSwipe: ["chatSwipe", noteSwipe],
  confirmDeletes: ["confirmDeletes", turned("security", "confirm_deletes")],
  connectedMode: ["connected"],
  desktopListHidden: ["desktopListHidden"],
  doubleTapAction: ["doubleTapAction", given("ui", "double_tap_set", "v")],
  emojiRecents: ["emojiRecents"],
  emojiTone: ["emojiTone"],
  flashAudience: ["flashAudience", noteAudience],
  linkPreviews: ["linkPreviews", given("msg", "link_previews")],
  lowPower: ["lowPower", given("power", "low_power")],
  messageMenuOff: ["messageMenuOff"],
  noiseCancellation: ["noiseCancel"],
  notifyPolicy: ["notifyPolicy", given("ui", "notify_policy", "v")],
  packsAutoUpdate: ["packsAuto", given("packs", "auto")],
  protectDefault: ["protectDefault"],
  quickActions: ["quickActions", noteActions],
  richPreviews: ["richPreviews", given("push", "rich_previews")],
  safetyMediaBlur: ["safetyMediaBlur", given("safety", "media_blur_set")],
  safetyReceiverBlur: ["safetyBlur", given("safety", "blur_set")],
  safetySenderNudge: ["safetyNudge", given("safety", "nudge_set")],
  saveToGallery: ["saveToGallery", given("media", "save_to_gallery")],
  scheduleReminderMin: ["scheduleReminderMin"],
  sendFullQuality: ["sendFullQuality", turned("media", "full_quality")],
  sharePresence: ["presShare", given("trust", "pres_share")],
  shareLastSeen: ["lsShare", given("trust", "ls_share")],
  showE2eBanner: ["e2eBanner"],
  showMessagePreviews: ["msgPreviews", given("ui", "msg_previews")],
  showNotifAvatars: ["notifAvatars", given("ui", "notif_avatars")],
  switcherPrivacy: ["switcherPrivacy", turned("trust", "switcher_privacy")],
  testingTools: ["testingTools", turned("lifecycle", "testing_tools")],
  themeMode: ["themeMode", given("ui", "theme_mode", "mode")],
  transcriptLang: ["transcriptLang"],
  transcriptTranslateTo: ["transcriptTranslateTo"],
  viewOnceRevealSec: ["viewOnceRevealSec", given("ui", "view_once_reveal_sec", "s")],
} as const satisfies Record<string, Row>;

export type SettingName = keyof typeof userSettings;
/**
 * Goes from the name through the first item of its row to the type stored there:
 * `showMessagePreviews` has the type of `msgPreviews`.
 */
export type SettingValues = { [Name in SettingName]: Stored[(typeof userSettings)[Name][0]] };

/**
 * Logs how many were picked, not which ones.
 */
function noteAudience({ mode, on, picks }: FlashAudience): ReturnType<Note> {
  return ["privacy", "flash_audience", { on, mode, n: picks.length }];
}

/**
 * Both fields are logged on each change, also when false; anything else in the set is left out.
 */
function noteSwipe(on: ReadonlySet<string>): ReturnType<Note> {
  return ["ui", "chat_swipe", { archive: on.has("archive"), delete: on.has("delete") }];
}

/**
 * Follows the order of the set. An empty set would join to an empty text, so it is logged as
 * "none".
 */
function noteActions(actions: ReadonlySet<string>): ReturnType<Note> {
  return ["ui", "quick_actions_set", { v: [...actions].join(",") || "none" }];
}
