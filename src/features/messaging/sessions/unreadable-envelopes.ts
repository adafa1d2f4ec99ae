import { minute } from "#core/durations.ts";
import type { AppState } from "#core/hall.ts";
import { OncePer } from "#core/once-per.ts";
import { utf8 } from "#crypto/primitives/encoding.ts";
import { shortId } from "#platform/log-text.ts";

const restartPause = 15_000;
const recordPause = 30_000;
const nudgePause = minute;

/** What is done when a peer's envelopes don't open: somebody doesn't know somebody's devices or sessions any more. */
export class UnreadableEnvelopes {
  readonly #restarts: OncePer;
  readonly #nudges: OncePer;
  readonly #records: OncePer;

  constructor(private readonly app: AppState) {
    this.#restarts = new OncePer(app.clock, restartPause);
    this.#nudges = new OncePer(app.clock, nudgePause);
    this.#records = new OncePer(app.clock, recordPause);
  }

  async mend(
    peer: string,
    device: string | undefined,
    envelope: string,
    relayAt: number | undefined,
  ): Promise<void> {
    const { devices, peerMoves, sessions } = this.app;
    // The peer's keys may be new, and what is begun with the former ones opens nowhere.
    await peerMoves.maybeApplyRotation(peer);
    if (device !== undefined) return sessions.envelopeFailed(peer, envelope, relayAt);
    this.nudgeDevlist(peer);
    await sessions.repairFor(peer, () => this.#restartLegacy(peer));
    if (devices.ownDevices.length > 1 && this.#records.take("own")) await devices.ensureDeviceRecord();
  }

  /** Tells the peer the account's devices: whoever writes to it as a whole may not know that it has several. */
  nudgeDevlist(peer: string): void {
    const { devices, log } = this.app;
    if (devices.ownDevices.length < 2 || !this.#nudges.take(peer)) return;
    this.app.aside("device_list_fail", devices.broadcastDeviceList({ toPeer: peer }));
    log("device", "devlist_nudge", { to: shortId(peer) });
  }

  /** Begins a new session with the account as a whole, and says so in there. */
  async #restartLegacy(peer: string): Promise<void> {
    const { log, peerDevices, relayChannel, sessions } = this.app;
    if (!relayChannel || !this.#restarts.take(peer)) return;
    if (sessions.certified.isPromised(peer)) {
      for (const device of peerDevices.devicesOf(peer)?.keys() ?? [])
        await sessions.reinitDevice(peer, device);
      return;
    }
    // The old one still opens what is on its way.
    await sessions.withRatchet(peer, () => sessions.retire(peer));
    const envelope = await sessions.ratchetEncrypt(peer, utf8('{"ctl":{"op":"rekey_ping"}}'));
    if (envelope === undefined) return;
    this.app.fanOut.passRestart(peer, envelope);
    log("device", "legacy_reinit", { to: shortId(peer) });
    this.app.profile.offerAgain(peer);
  }
}
