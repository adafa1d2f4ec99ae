import type { GroupCallKind, GroupCallWords } from "./group-call-messages.ts";

type CallWake = "call" | "none";

/** Members who get a message in the same way. */
export interface GroupCallFan {
  readonly recipients: readonly string[];
  /** "call" wakes their devices as a call does. */
  readonly wake: CallWake;
  readonly ring?: boolean;
  readonly ringEnd?: boolean;
}

export interface CallMembers {
  /** All of the group but this account. */
  readonly others: readonly string[];
  readonly participants: ReadonlySet<string>;
  /** The members who have answered the ring, with yes or no. */
  readonly responded: ReadonlySet<string>;
}

/** Whoever is in the call waits for these. */
const live: ReadonlySet<GroupCallKind> = new Set([
  "join",
  "offer",
  "answer",
  "ice",
  "leave",
  "gsrv_in",
  "gsrv_out",
  "gkey",
]);

export function planGroupCallFanOut(
  words: GroupCallWords,
  { others, participants, responded }: CallMembers,
  wake?: CallWake,
): GroupCallFan[] {
  return plan().filter(({ recipients }) => recipients.length > 0);

  function plan(): GroupCallFan[] {
    const { kind, to } = words;
    const inCall = others.filter((member) => participants.has(member));
    if (to !== undefined) {
      const recipients = others.filter((member) => member === to);
      if (kind === "invite") return [{ recipients, wake: wake ?? "call", ring: true }];
      return [{ recipients, wake: live.has(kind) ? "call" : (wake ?? "none") }];
    }
    if (kind === "invite") return [{ recipients: others, wake: wake ?? "none", ring: true }];
    if (kind === "decline") return [{ recipients: inCall, wake: "none" }];
    if (kind === "leave" && words.end === true) {
      if (words.ringing !== true) return [{ recipients: others, wake: "none" }];
      return [
        { recipients: others.filter((member) => !responded.has(member)), wake: "call", ringEnd: true },
        { recipients: others.filter((member) => responded.has(member)), wake: "none" },
      ];
    }
    if (!live.has(kind)) return [{ recipients: others, wake: wake ?? "none" }];
    return [
      { recipients: inCall, wake: "call" },
      { recipients: others.filter((member) => !participants.has(member)), wake: "none" },
    ];
  }
}
