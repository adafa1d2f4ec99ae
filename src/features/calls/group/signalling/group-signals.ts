import type { AppState } from "#core/hall.ts";
import { SerialByName } from "#core/serial.ts";
import { groupMark } from "#features/groups/state/group-mark.ts";
import { logError } from "#platform/log-error.ts";
import { groupConversationId, membersExcept } from "#records/group.ts";
import { ringSeconds } from "../../engine/offer-rules.ts";
import { callCid } from "../../engine/signalling/call-id.ts";
import { wordsLast } from "../../engine/signalling/call-signals.ts";
import type { KnownCalls } from "../known-calls.ts";
import { planGroupCallFanOut } from "./fan-out-plan.ts";
import type { GroupCallKind, GroupCallWords } from "./group-call-messages.ts";

/** The user's other devices follow these. */
const copied: ReadonlySet<GroupCallKind> = new Set(["invite", "join", "leave"]);

/** Once their ring or their connection is over, they would only be taken for those of the next. */
const passing: ReadonlySet<GroupCallKind> = new Set(["invite", "offer", "answer", "ice"]);

interface HowToSay {
  readonly isWanted?: () => boolean;
  readonly lastWord?: boolean;
  /** Called when it can't leave for anybody, now or with the next connection. */
  readonly unsent?: () => void;
  readonly wake?: "call" | "none" | undefined;
}

/** Sends what this device says about the calls of groups, in order. Like those of a call between two, they bypass the outbox. */
export class GroupSignals {
  readonly #lines = new SerialByName();

  constructor(
    private readonly app: AppState,
    private readonly known: KnownCalls,
  ) {}

  /**
   * Says something to those in the group whom it concerns. `lastWord` is for one member, whom the user has blocked. A message may have to
   * wait for the relay: one of a `passing` kind then only leaves if `isWanted` still says so.
   */
  send(
    gid: string,
    cid: string,
    words: GroupCallWords,
    { isWanted, lastWord = false, unsent, wake }: HowToSay = {},
  ): void {
    const { groups, outbox, outgoing, relayAccountId, relayChannel } = this.app;
    const group = groups.groupOf(gid);
    if (!relayAccountId || !relayChannel || !group || groups.sending.refusalFor(group)) return;
    const { kind, ...rest } = words;
    const ctl = { op: "gcall", kind, cid, gid, ...rest };
    const nobody: ReadonlySet<string> = new Set();
    const { participants, responded } = this.known.get(gid) ?? { participants: nobody, responded: nobody };
    const others = membersExcept(group, relayAccountId);
    const fans = planGroupCallFanOut(words, { others, participants, responded }, wake);
    const body = { grp: groupMark(group), ctl };
    const deliver = async () => {
      if (lastWord && words.to)
        return void (await outgoing.sendOnce(words.to, body, { late: wordsLast, exception: "lastWord" }));
      let isSent = false;
      for (const { recipients, ring, ringEnd, wake } of fans) {
        const ringCid = ring || ringEnd ? callCid(cid) : undefined;
        const posted = await outgoing.sendOnce(recipients, body, {
          late: kind === "invite" ? ringSeconds * 1000 : wordsLast,
          isWanted: passing.has(kind) ? isWanted : undefined,
          wake,
          ring,
          ringEnd,
          cid: ringCid,
        });
        isSent ||= posted !== undefined;
      }
      if (fans.length > 0 && !isSent) unsent?.();
      if (!copied.has(kind)) return;
      const copies = outbox.copyOf({ chat: groupConversationId(gid), to: "" }, body);
      if (copies.length > 0) await outbox.add(copies);
    };
    void this.#lines
      .run(gid, deliver)
      .catch((error) => this.app.ended.aborted || logError(this.app.log, "gcall_send_fail", error, { kind }));
  }

  /** When all that was said has been handed to the relay's sockets. */
  async sent(): Promise<void> {
    await this.#lines.idle();
    await this.app.relayChannel?.sendChain;
  }
}
