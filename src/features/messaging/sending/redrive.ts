/*
 * Two ways of sending stored messages once more run through here, and both end in the outbox's
 * resendPending. The first walks what still waits as "sent", and counts the tries of a message by
 * peer and wire id: quiet tries wake nobody, and after them a message goes again when a fresh
 * lookup of the peer's devices reports a change. The second serves one device that lacks what the
 * peer's others already had, with a memory of its own. All this state is held in memory alone, so
 * a new instance starts with fresh budgets.
 */
import type { AppState } from "#core/hall.ts";
import { copyResend } from "#crypto/sessions/copy-resend.ts";
import type { Wake } from "#net/channel/relay-item.ts";
import { retentionWindow } from "#net/channel/relay-retention.ts";
import { logError } from "#platform/log-error.ts";
import { shortId } from "#platform/log-text.ts";
import type { SentMessage } from "./outbox.ts";
import { isQuiet, mayGoAgain } from "./redrive-rules.ts";

export interface RedriveOptions {
  onlyPeer?: string;
  minAgeSec?: number;
}

/** Sends again what left and reached nobody: its envelopes may be lost, or made for devices that are gone. */
export class Redrive {
  /** How often each message went again, by peer and wire id. */
  #tries = new Map<string, Map<string, number>>();
  /** Peers whose devices were looked up anew since the last join. */
  #stalePeers = new Set<string>();
  /**
   * Keys are wire id and device, as `${wireId}|${device}`. Nothing here removes them, so a device
   * that asks twice isn't sent the same message twice by one instance.
   */
  #resentToDevice = new Set<string>();

  constructor(private readonly app: AppState) {}

  forgetStalePeers(): void {
    this.#stalePeers.clear();
  }

  async redriveUndelivered({ onlyPeer, minAgeSec = 20 }: RedriveOptions = {}): Promise<void> {
    const { clock, contacts, log, outbox, peerDevices, relayChannel } = this.app;
    if (!relayChannel?.joined) return;
    // One time serves the whole pass, however long its sends take: messages are judged, and their
    // ages logged, by the same clock reading.
    const pass = { now: clock.now(), minAgeSec };
    let n = 0;
    for await (const [peer, message] of outbox.waiting("sent")) {
      if (onlyPeer !== undefined && peer !== onlyPeer) continue;
      if (peerDevices.gonePeers.has(peer) || contacts.isOfficial(peer)) continue;
      if (!mayGoAgain(message, pass, outbox.leftAt.get(message.wireId))) continue;
      if (await this.#sendAgain(peer, message, pass.now)) n++;
    }
    if (n > 0) log("msg", "redrive_done", { n });
  }

  async #sendAgain(peer: string, message: SentMessage, now: number): Promise<boolean> {
    const { log, outbox } = this.app;
    const { ts, wireId: wire } = message;
    const tries = this.#tries.get(peer)?.get(wire) ?? 0;
    // With two messages of one peer past their quiet tries, the first does the lookup and may go
    // with "msg". The second finds the peer in #stalePeers, gets undefined and stays, with its
    // count unchanged.
    const wake = isQuiet(tries) ? "none" : await this.#wakeStale(peer);
    if (!wake) return false;
    // First, since a try that fails is one too. The budget may be a new one by now.
    const budget = this.#tries.get(peer) ?? new Map<string, number>();
    this.#tries.set(peer, budget.set(wire, tries + 1));
    try {
      if (!(await outbox.resendPending(peer, message, { wake }))) return false;
    } catch (error) {
      logError(log, "redrive_fail", error, { wire });
      return false;
    }
    const age = Math.floor((now - ts) / 1000);
    log("msg", "redrive", { to: shortId(peer), wire, try: tries + 1, age_s: age, wake });
    return true;
  }

  /** Looks whether the peer has other devices by now. Only then is it worth waking them. */
  async #wakeStale(peer: string): Promise<Wake | undefined> {
    const { log, peerDevices } = this.app;
    const to = shortId(peer);
    if (this.#stalePeers.has(peer)) return undefined;
    // Marked before the lookup, so that neither a second message during the wait nor a failed
    // lookup starts another one.
    this.#stalePeers.add(peer);
    log("msg", "redrive_stale_peer", { to });
    try {
      return (await peerDevices.ensurePeerDeviceBundles(peer)) ? "msg" : undefined;
    } catch (error) {
      logError(log, "devlist_refresh_fail", error, { to });
      return undefined;
    }
  }

  /**
   * Gives the number of messages that had been tried, not of tries: two messages that went three
   * times and once give 2. The peer's devices may be looked up anew afterwards.
   */
  resetBudget(peer: string): number {
    const tried = this.#tries.get(peer)?.size ?? 0;
    this.#tries.delete(peer);
    this.#stalePeers.delete(peer);
    return tried;
  }

  /** Sends one device of a peer what its others have had since then, the last 50 at most. */
  async resendOpenedElsewhere(peer: string, device: string, since: unknown): Promise<void> {
    const { blocks, clock, contacts, conversations, log, messageStore, outbox, peerDevices, relayChannel } =
      this.app;
    const now = clock.now();
    // Without a usable `since` there is no floor, and then nothing is sent.
    const floor = copyResend.floorOf(since, now, retentionWindow);
    const isOut = blocks.isBlocked(peer) || peerDevices.gonePeers.has(peer) || contacts.isOfficial(peer);
    if (!relayChannel?.joined || isOut || floor === undefined) return;
    const to = shortId(peer);
    if (!peerDevices.peerDevices.get(peer)?.some(({ id }) => id === device)) {
      log("msg", "resend_dev_unknown", { to });
      return;
    }
    const chat = conversations.byAccount(peer);
    if (!chat) return;
    const keyOf = ({ wireId }: SentMessage) => `${wireId}|${device}`;
    const delivered = (await messageStore.loadDelivered(chat.contact.id, floor)) as SentMessage[];
    const missed = delivered.filter(
      (message) => !outbox.withdrawn.has(message.wireId) && !this.#resentToDevice.has(keyOf(message)),
    );
    if (missed.length === 0) return;
    const chosen = copyResend.newest(missed, ({ sentAt, ts }) => sentAt ?? ts);
    let n = 0;
    for (const message of chosen) {
      // Noted before the send, so a call that runs at the same time passes over it. What wasn't
      // chosen isn't noted, and a later call can still send it.
      this.#resentToDevice.add(keyOf(message));
      try {
        if (await outbox.resendPending(peer, message, { wake: "none", onlyDev: device })) n++;
      } catch (error) {
        logError(log, "resend_dev_fail", error, { wire: message.wireId });
      }
    }
    const left = missed.length - chosen.length;
    log("msg", "resend_dev", { to, n, ...(left > 0 && { left }), from_s: Math.floor((now - floor) / 1000) });
  }
}
