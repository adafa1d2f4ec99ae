import { minute } from "#core/durations.ts";
import type { AppState } from "#core/hall.ts";
import { isMember } from "#records/group.ts";
import type { KnownCalls } from "./known-calls.ts";
import type { GroupMessageOf } from "./signalling/group-call-messages.ts";
import type { GroupSignals } from "./signalling/group-signals.ts";

/** A call is believed in for so long after its start, and after each round of questions. */
const trusted = minute;
const patience = 12_000;
const mostAsked = 8;

/** Checks the calls that this device only knows from hearsay, by asking those who are said to be in them. */
export class Gossip {
  readonly #askedAt = new Map<string, number>();
  /** Who hasn't answered yet, by group, while a round is going on. */
  readonly #pending = new Map<string, Set<string>>();

  constructor(
    private readonly app: AppState,
    private readonly known: KnownCalls,
    private readonly signals: GroupSignals,
    private readonly isInCallOf: (gid: string) => boolean,
  ) {}

  verify(gid: string, { force = false } = {}): void {
    const { clock, connection, log, relayAccountId } = this.app;
    const call = this.known.get(gid);
    if (!call || this.isInCallOf(gid) || !connection.channelJoined) return;
    if (this.#pending.has(gid) && !force) return;
    const now = clock.steady();
    const askedAt = this.#askedAt.get(gid) ?? Number.NEGATIVE_INFINITY;
    // By the relay's time, as it began: a clock here that is behind would trust it for as long.
    const isNew = (this.known.now - call.startedAt) * 1000 < trusted || now - askedAt < trusted;
    if (isNew && !force) return;
    const asked = [...call.participants].filter((member) => member !== relayAccountId).slice(0, mostAsked);
    this.#askedAt.set(gid, now);
    if (asked.length === 0) {
      // Whoever is alone in a call leaves it within a minute: the user's other device has gone without a word. After a break of the
      // line, what was missed comes first.
      if (!force) {
        this.known.forget(gid);
        this.app.changed();
      }
      return;
    }
    const pending = new Set(asked);
    this.#pending.set(gid, pending);
    for (const to of asked) this.signals.send(gid, call.cid, { kind: "probe", to });
    log("gcall", "probe_out", { n: asked.length });
    clock.after(patience, () => this.#settle(gid, call.cid, pending));
  }

  /** A member tells who is in a call. */
  here(from: string, { cid, gid, on }: GroupMessageOf<"here">): void {
    const pending = this.#pending.get(gid);
    pending?.delete(from);
    const call = this.known.get(gid, cid);
    if (!call || this.isInCallOf(gid)) return;
    call.isDoubtful = false;
    const group = this.app.groups.groupOf(gid);
    const named = [from, ...(on ?? call.participants)];
    // After a crash the others take this device for being there still. Of the user's other devices, their own word counts.
    const { relayAccountId: me = "" } = this.app;
    const isThere = (one: string) => isMember(group, one) && (one !== me || call.nonces.has(me));
    const there = new Set(named.flatMap((one) => (one !== undefined && isThere(one) ? one : [])));
    call.participants.clear();
    for (const one of there) {
      call.participants.add(one);
      call.responded.add(one);
    }
    for (const one of pending ?? []) if (!there.has(one)) pending?.delete(one);
    this.app.changed();
  }

  clear(): void {
    this.#askedAt.clear();
    this.#pending.clear();
  }

  #settle(gid: string, cid: string, silent: ReadonlySet<string>): void {
    // A later round goes on.
    if (this.#pending.get(gid) !== silent) return;
    this.#pending.delete(gid);
    const call = this.known.get(gid, cid);
    // Without a connection nobody could be heard; they are asked again with the next.
    if (!call || silent.size === 0 || this.isInCallOf(gid) || !this.app.connection.channelJoined) return;
    for (const member of silent) this.known.leave(call, member);
    this.app.log("gcall", "probe_silent", { n: silent.size, left: call.participants.size });
    this.app.changed();
  }
}
