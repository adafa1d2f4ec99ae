import type { AppState } from "#core/hall.ts";
import { RecentMap } from "#core/recent-map.ts";
import { utf8 } from "#crypto/primitives/encoding.ts";
import { shortId } from "#platform/log-text.ts";

const restartPause = 15_000;
const recordPause = 30_000;
const nudgePause = 60_000;

/** What is done when a peer's envelopes don't open: somebody doesn't know somebody's devices or sessions any more. */
export class UnreadableEnvelopes {
  readonly #restartedAt = new RecentMap<number>(500);
  readonly #nudgedAt = new RecentMap<number>(500);
  #recordedAt = 0;

  constructor(private readonly app: AppState) {}

  async mend(
    peer: string,
    device: string | undefined,
    envelope: string,
    relayAt: number | undefined,
  ): Promise<void> {
    const { clock, devices, sessions } = this.app;
    if (device !== undefined) return sessions.envelopeFailed(peer, envelope, relayAt);
    this.nudgeDevlist(peer);
    await this.#restartLegacy(peer);
    const now = clock.now();
    if (devices.ownDevices.length < 2 || now - this.#recordedAt <= recordPause) return;
    this.#recordedAt = now;
    await devices.ensureDeviceRecord();
  }

  /** Whoever writes to the account as a whole may not know that it has several devices. */
  nudgeDevlist(peer: string): void {
    const { devices, log } = this.app;
    if (devices.ownDevices.length < 2 || !this.#isDue(this.#nudgedAt, peer, nudgePause)) return;
    this.app.aside("device_list_fail", devices.broadcastDeviceList({ toPeer: peer }));
    log("device", "devlist_nudge", { to: shortId(peer) });
  }

  /** Begins a new session with the account as a whole, and says so in there. */
  async #restartLegacy(peer: string): Promise<void> {
    const { log, relayChannel, sessions } = this.app;
    if (!relayChannel || !this.#isDue(this.#restartedAt, peer, restartPause)) return;
    // The old one still opens what is on its way.
    await sessions.withRatchet(peer, () => sessions.retire(peer));
    const envelope = await sessions.ratchetEncrypt(peer, utf8('{"ctl":{"op":"rekey_ping"}}'));
    if (envelope === undefined) return;
    relayChannel.sendMessage(peer, envelope, "none");
    log("device", "legacy_reinit", { to: shortId(peer) });
    this.app.profile.offerAgain(peer);
  }

  #isDue(last: RecentMap<number>, peer: string, pause: number): boolean {
    const now = this.app.clock.now();
    if (now - (last.get(peer) ?? 0) < pause) return false;
    last.set(peer, now);
    return true;
  }
}
