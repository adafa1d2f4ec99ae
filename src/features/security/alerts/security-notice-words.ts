/*
 * Turns a security notice into the title and the sentence shown for it. A table pairs each kind
 * with a title and, where there is more to tell than the time, a function that builds the
 * sentence. The line function gathers the notice's facts first: its time, its detail with the
 * device's listed name put in, and two readers that format a time field on request. It hands them
 * to the entry of that kind. A kind that the table doesn't hold still gets a general title and its
 * time, so an unknown notice remains readable.
 */
import { asText, readTime } from "#core/json.ts";
import type { SecurityNotice } from "#net/api/pin-calls.ts";
import { quotedName } from "#records/shown-name.ts";
import type { Words } from "#ui/language/lang.ts";
import { plainWhen, whenSentence } from "#ui/language/time-labels.ts";

/**
 * Made anew for each line that is asked for. The two readers take a field's name and look it up
 * only when called, so an entry touches just the times its sentence mentions.
 */
interface Facts {
  /** When it happened. */
  when: string;
  /** The time that this field of its detail names. */
  whenOf(field: string): string;
  /** The time without "at", for a span that begins or ends then. */
  dateOf(field: string): string;
  /**
   * The values come unchecked, which is why a label goes through `asText` and a time through
   * `readTime` before use. Where the list names the device, `label` is already that name.
   */
  detail: SecurityNotice["detail"];
}

/**
 * Falls back to general words when no name can be made of the label. The fallback sits in an
 * array, as the times in these sentences do, while a name is passed bare.
 */
const device = ({ detail }: Facts) => quotedName(asText(detail.label)) ?? (["A device"] as const);

/** Why a move to new words was stopped. */
function stopped({ detail, when }: Facts): string {
  // The first three reasons are also the ones for which `needsPerson` asks nobody to look. The two
  // reports share a sentence, and they do raise an alert.
  switch (detail.why) {
    case "vetoed":
      return `It was stopped ${when} from another of your devices.`;
    case "cancelled":
      return `The device that asked cancelled it ${when}.`;
    case "outranked":
      return `A request from a device that has been on your account longer replaced it ${when}.`;
    case "not_me":
    case "lost_report":
      return `It was stopped ${when}: the device that asked was reported.`;
    default:
      // Also reached when the detail holds no reason or one that isn't listed here, so the
      // sentence names no cause.
      return `It was stopped ${when}. Your 12 words stay as they are.`;
  }
}

/** The title and the line of each kind. Without a line, it only says when. */
const wording = new Map<string, [title: string, line?: (facts: Facts) => Words]>(
  Object.entries({
    device_added: [
      "A device was added to your account",
      (facts) => ["{0} joined {1}. If it was not you, tap Not me.", device(facts), [facts.when]],
    ],
    device_replaced: ["A device was replaced on your account"],
    device_removed: ["A device was removed from your account"],
    dl_stale: ["A device left your account"],
    device_blocked: [
      "A device was blocked from your account",
      ({ when }) =>
        `Every device was signed out ${when} and the PIN changed. Sign in again with the new PIN.`,
    ],
    device_requested: [
      "A new device asks to join your account",
      (facts) => [
        "{0} asked {1}. It joins only if you approve it, or by itself {2} if nobody answers. If it is not you, tap Deny.",
        ...([device(facts), [facts.when], [facts.whenOf("until")]] as const),
      ],
    ],
    device_request_denied: [
      "A new device was turned away",
      ({ detail, when }) => [
        "{0} was denied {1} and is blocked for 30 days.",
        quotedName(asText(detail.label)) ?? ["The device"],
        [when],
      ],
    ],
    device_approval_on: ["New devices now need your approval"],
    device_approval_off: [
      "New devices no longer need your approval",
      ({ when }) =>
        `Turned off ${when}. If it was not you, turn it on again in Settings → Account → Linked devices, and tap Not me on any device you do not know.`,
    ],
    pin_wrong: [
      "Someone tried a wrong Velmura PIN",
      ({ detail, when }) => {
        // `device` isn't used here because a missing name changes the whole sentence, not just its
        // subject.
        const label = quotedName(asText(detail.label));
        // With a name the result is a pattern and its two values: `{0}` takes the label and `{1}`
        // the time. Without one it is a finished string.
        return label === undefined
          ? `Someone holding your 12 words typed a wrong PIN ${when}. If it was not you, keep your PIN to yourself and tap Not me on any device you do not know.`
          : [
              "A wrong PIN was typed on {0} {1}. If it was not you, keep your PIN to yourself and tap Not me on any device you do not know.",
              ...([label, [when]] as const),
            ];
      },
    ],
    pin_locked: [
      "Your Velmura PIN is locked after wrong tries",
      ({ whenOf }) => `Restoring your account is locked. It can be tried again ${whenOf("until")}.`,
    ],
    pin_set: ["Your Velmura PIN was set"],
    pin_changed: ["Your Velmura PIN was changed"],
    pin_reset_started: [
      "Someone started a Velmura PIN reset",
      ({ whenOf }) => `If it was not you, cancel it now: the reset completes ${whenOf("due_at")}.`,
    ],
    pin_reset_cancelled: ["The Velmura PIN reset was cancelled"],
    pin_reset_done: [
      "Your Velmura PIN was reset",
      ({ detail, when, whenOf }) =>
        detail.old_backups_at
          ? `A new PIN was chosen ${when} after a 7-day reset. Backups from before it open again ${whenOf("old_backups_at")} unless you keep them closed.`
          : `A new PIN was chosen ${when} after a 7-day reset.`,
    ],
    pin_recovered: [
      "Your Velmura PIN was replaced with your passkey",
      ({ when }) =>
        `A new device used your 12 words and your passkey to choose a new PIN ${when}. If it was not you, tap Not me on that device in Linked devices.`,
    ],
    pin_recovery_set: ["Your passkey can now replace a forgotten PIN"],
    pin_recovery_removed: ["Your passkey no longer replaces a forgotten PIN"],
    old_backups_cancelled: ["Backups from before the PIN reset stay closed"],
    old_backups_back: [
      "Your older backups open again",
      () =>
        "Backups made before your PIN reset can be restored again: Settings → Back-Up & Storage → Back-up & Restore.",
    ],
    lost_reported: [
      "A lost-device report was filed",
      ({ detail, when, whenOf }) =>
        detail.lane === "slow"
          ? `The reported devices erase ${whenOf("erase_at")}. If you did not report them, cancel it with your PIN.`
          : `Reported ${when} from one of your devices.`,
    ],
    lost_cancelled: ["The lost-device report was cancelled"],
    rotation_requested: [
      "A device asked to move your account to new recovery words",
      ({ whenOf }) =>
        `It finishes ${whenOf("commit_at")} unless it is stopped. If it was not you, tap Not me: your Velmura PIN stops it.`,
    ],
    rotation_contested: [
      "Two requests to move your account competed",
      ({ dateOf, when }) =>
        `Both were stopped ${when}, and moving is locked until ${dateOf("until")}. If one was not you, tap Not me on any device you do not know.`,
    ],
    rotation_voided: ["A move to new recovery words was stopped", stopped],
    rotation_done: [
      "Your account moved to new recovery words",
      ({ dateOf }) => `The old 12 words open nothing from ${dateOf("at")}.`,
    ],
  } satisfies Record<string, [title: string, line?: (facts: Facts) => Words]>),
);

/**
 * The lookup is in a Map, so a kind that happens to be called like a built-in object property,
 * such as "constructor", finds nothing and gets the general title too.
 */
export function securityNoticeTitle({ kind }: SecurityNotice): string {
  return wording.get(kind)?.[0] ?? "Your account changed";
}

/** `listed` is what the account's list calls the notice's device. The relay's word for it may be that of others too. */
export function securityNoticeLine({ kind, at, detail: told }: SecurityNotice, listed?: string): Words {
  // A copy, so the notice itself keeps the label it came with. Only undefined leaves that label in
  // place.
  const detail = listed === undefined ? told : { ...told, label: listed };
  const when = whenSentence(at);
  // Reads the detail alone. The notice's own time isn't looked up here, so `whenOf("at")` would
  // search the detail for a field of that name.
  const whenOf = (field: string) => whenSentence(readTime(detail[field]));
  const dateOf = (field: string) => {
    // "at" stands for the time of the notice itself. The entry for `rotation_done` relies on this
    // to say from when the old words open nothing.
    const time = field === "at" ? at : readTime(detail[field]);
    // Keeps the sentence whole when the time is missing or can't be read: "moving is locked until
    // later". The test is for undefined, so a time of 0 still counts as one.
    return time === undefined ? "later" : plainWhen(time);
  };
  // Two gaps end in the bare time: a kind without an entry, and an entry with only a title. For
  // `pin_set`, `[1]` is undefined, the call is skipped and `when` is returned.
  return wording.get(kind)?.[1]?.({ dateOf, detail, when, whenOf }) ?? when;
}
