import { day, minute } from "#core/durations.ts";
import type { AppState } from "#core/hall.ts";
import { OncePer } from "#core/once-per.ts";
import { orNone } from "#core/or-none.ts";
import { RecentMap } from "#core/recent-map.ts";
import { readBase64, utf8 } from "#crypto/primitives/encoding.ts";
import { Envelope } from "#crypto/sessions/envelope.ts";
import { noLimit } from "#net/channel/relay-item.ts";
import { logError } from "#platform/log-error.ts";
import { shortId } from "#platform/log-text.ts";
import type { Json } from "#records/message.ts";
import { unwrapPv } from "../sending/preview-wrapper.ts";
import { sessionAddress } from "./session-address.ts";
import type { PeerDeviceKeys } from "./session-set-up.ts";

/** So often a device is asked in a row; from then on only now and then. */
const mostTries = 5;
const backOff = 10 * minute;
const askPause = 20_000;
const restartPause = 15_000;
/** A session that was just made may still be met by what was sent before. */
const settling = 6_000;
/** A relay's clock may go ahead of this one by so much. */
const clockSlack = 15 * minute;
/** How long a device gets no new session of the kind that failed with it. */
const fallbackTime = day;
/** Anybody can invent an address, so only the latest are remembered. */
const mostAddresses = 1000;

/** What to do about an envelope that doesn't open; times are those that have passed. */
export function rekeyStep({
  madeAgo,
  askedAgo,
  tries,
}: {
  madeAgo: number;
  askedAgo: number;
  tries: number;
}) {
  if (madeAgo < settling || askedAgo < askPause) return "wait";
  if (tries >= mostTries && askedAgo < backOff) return tries === mostTries ? "back_off" : "wait";
  return tries > 0 ? "ask_and_restart" : "ask";
}

/** Brings a device back whose envelopes don't open any more: it is asked to begin anew, and then this side does. */
export class DeviceSessionRepair {
  /** Addresses whose certified session was given up. For a day they get none. */
  readonly #fallbacks: OncePer;
  readonly #restarts: OncePer;
  /** When a device was last asked, and how often since it last sent something that opened. */
  readonly #rekeyAt = new RecentMap<number>(mostAddresses);
  readonly #rekeyTries = new RecentMap<number>(mostAddresses);
  /** The first envelope that didn't open, and the start of a session that couldn't be answered. */
  readonly #failSince = new RecentMap<number>(mostAddresses);
  readonly #failEk = new RecentMap<string>(mostAddresses);
  /** Addresses from which nothing has opened since this side began anew with them. */
  readonly #silentSinceRestart = new RecentMap<true>(mostAddresses);
  readonly #untrusted = new RecentMap<true>(mostAddresses);
  /** Since when something is missing for which no device was asked, since its session was new. */
  readonly #unasked = new RecentMap<number>(mostAddresses);

  constructor(private readonly app: AppState) {
    this.#fallbacks = new OncePer(app.clock, fallbackTime);
    this.#restarts = new OncePer(app.clock, restartPause);
  }

  /** With each connection the patience begins anew. */
  startAnew(): void {
    for (const marks of [this.#rekeyAt, this.#rekeyTries, this.#restarts]) marks.clear();
  }

  hasFallenBack(address: string): boolean {
    return this.#fallbacks.isRecent(address);
  }

  /** Called when a device's envelope has opened, in the session that is in use or in the one before. */
  opened(address: string, { inUse }: { inUse: boolean }): void {
    if (inUse) this.#rekeyTries.delete(address);
    this.#silentSinceRestart.delete(address);
    this.#failSince.delete(address);
    this.#failEk.delete(address);
  }

  forget(address: string): void {
    this.#rekeyAt.delete(address);
    this.#rekeyTries.delete(address);
    this.#restarts.forget(address);
  }

  /** The device couldn't show that it is its account's, so the envelope that has just failed isn't worth a repair. */
  noteUntrusted(address: string): void {
    this.#untrusted.set(address, true);
  }

  /** A device's envelope couldn't be opened. */
  async failed(peer: string, text: string, relayAt: number | undefined): Promise<void> {
    const { connection } = this.app;
    const envelope = orNone(() => Envelope.read(unwrapPv(text)));
    const device = envelope && orNone(() => envelope.sdev);
    if (!envelope || device === undefined) return;
    const address = sessionAddress(peer, device);
    if (this.#untrusted.delete(address)) return;
    const now = connection.sharedNow;
    const at = relayAt !== undefined && relayAt <= now + clockSlack ? relayAt : now;
    this.#failSince.set(address, Math.min(at, this.#failSince.get(address) ?? at));
    const ek = orNone(() => (envelope.type === "pkm" ? envelope.prekeyEk : undefined));
    if (ek) this.#failEk.set(address, ek);
    await this.app.sessions.repairFor(peer, () => this.maybeRekey(peer, device));
  }

  async maybeRekey(peer: string, device: string): Promise<void> {
    const { clock, devices, log, relayAccountId, relayChannel, sessions } = this.app;
    const { deviceId } = devices;
    // Nobody can be asked behind the lock, and the relay won't bring the envelope again.
    if (!relayChannel || !deviceId) return this.#askLater(peer, device);
    const address = sessionAddress(peer, device);
    const now = clock.steady();
    const tries = this.#rekeyTries.get(address) ?? 0;
    const madeAgo = sessions.ageOf(address);
    const step = rekeyStep({
      madeAgo,
      askedAgo: now - (this.#rekeyAt.get(address) ?? Number.NEGATIVE_INFINITY),
      tries,
    });
    if (step === "wait") {
      if (madeAgo < settling) this.#askLater(peer, device);
      return;
    }
    this.#rekeyTries.set(address, Math.min(tries + 1, mostTries + 1));
    if (step === "back_off") return log("error", "rekey_backoff", { from: shortId(peer) });
    this.#rekeyAt.set(address, now);
    this.#unasked.delete(address);
    await this.#ask(peer, {
      op: "rekey",
      dev: deviceId,
      sdev: device,
      since: this.#failSince.get(address),
      nope: this.#failEk.get(address),
    });
    log("device", "rekey_sent", { to: shortId(peer), try: tries + 1 });
    // With others, each new beginning without an answer brings an older kind of session nearer.
    const mayInsist = peer === relayAccountId || sessions.certified.isPromised(peer, device);
    if (step === "ask" && mayInsist) this.#insist(peer, device);
    if (step === "ask_and_restart") this.app.aside("rekey_reinit_fail", this.reinitDevice(peer, device));
  }

  /**
   * Asks once more. A device whose data folder was set back can't read the question either, and nothing more may come from it for days: what its
   * user writes in groups goes out under a chain, which this device may lack for the same reason.
   */
  #insist(peer: string, device: string): void {
    this.app.clock.after(askPause, () => {
      const { sessions } = this.app;
      if (this.#failSince.has(sessionAddress(peer, device)))
        this.app.aside(
          "rekey_fail",
          sessions.repairFor(peer, () => this.maybeRekey(peer, device)),
        );
    });
  }

  /**
   * What opens from now on says nothing of what has just failed. Another device of this account may have opened that, and
   * then its sender takes it for delivered and never sends it again unless asked.
   */
  #askLater(peer: string, device: string): void {
    const address = sessionAddress(peer, device);
    const since = this.#failSince.get(address);
    if (since === undefined || this.#unasked.has(address)) return;
    this.#unasked.set(address, since);
    this.app.clock.after(askPause, () => {
      if (!this.#unasked.delete(address)) return;
      this.#failSince.set(address, Math.min(since, this.#failSince.get(address) ?? since));
      this.app.aside("rekey_fail", this.maybeRekey(peer, device));
    });
  }

  /** Asks for a repair. For a stranger, that begins no chat, and it tells them nothing about the user. */
  async #ask(peer: string, ctl: Json): Promise<void> {
    const { controls, relayAccountId, selfSync } = this.app;
    if (peer === relayAccountId) await selfSync.selfCtlSent(ctl);
    else await controls.sendControl(peer, ctl, { late: noLimit, exception: "repair" });
  }

  /**
   * Begins a new session with a device, and tells it in there; `asked` when the device wants that. It never fails: the
   * log has what came of it.
   */
  async reinitDevice(
    peer: string,
    device: string,
    { asked = false, unread }: { asked?: boolean; unread?: string | undefined } = {},
  ): Promise<void> {
    const { log, peerDevices, relayChannel } = this.app;
    if (!relayChannel) return;
    if (!this.#keysOf(peer, device)) await peerDevices.ensurePeerDeviceBundles(peer);
    const keys = this.#keysOf(peer, device);
    const address = sessionAddress(peer, device);
    if (unread !== undefined) this.#failEk.set(address, unread);
    if (!keys || !this.#restarts.take(address)) return;
    try {
      const envelope = await this.#restart(address, { peer, device, ...keys }, asked);
      if (envelope === undefined) return;
      this.app.fanOut.passRestart(peer, envelope, device);
      log("device", "rekey_reinit", { to: shortId(peer), dev: "set" });
      this.app.profile.offerAgain(peer);
    } catch (error) {
      logError(log, "rekey_reinit_fail", error, { to: shortId(peer) });
    }
  }

  #keysOf(peer: string, device: string): Omit<PeerDeviceKeys, "peer" | "device"> | undefined {
    const { devices, peerDevices, peerKeys, relayAccountId } = this.app;
    if (peer === relayAccountId) return devices.siblingKeys(device);
    const identity = readBase64(peerKeys.peerIdKeys.get(peer));
    const signed = readBase64(peerDevices.peerDeviceSpk.get(peer)?.get(device));
    return identity && signed && { identity, signed };
  }

  /** In one turn of the queue, so that nobody writes with the old session in between. */
  #restart(address: string, keys: PeerDeviceKeys, asked: boolean): Promise<string | undefined> {
    const { devices, log, sessions } = this.app;
    const { peer, device, identity, signed } = keys;
    const since = this.#failSince.get(address);
    const ctl = {
      op: "rekey_ping",
      rk: 1,
      nope: this.#failEk.get(address),
      ...(since !== undefined && devices.deviceId && { dev: devices.deviceId, since }),
    };
    return sessions.withRatchet(address, async () => {
      const retired = await sessions.retire(address);
      // Anybody can send what doesn't open. Only a certified session that the device never answered speaks against
      // that kind, and only once the device itself has complained or a second one has met with silence.
      const isInVain = retired?.unanswered && (asked || this.#silentSinceRestart.has(address));
      this.#silentSinceRestart.set(address, true);
      if (isInVain && retired.x3dhVersion === 2 && !sessions.certified.isPromised(peer, device)) {
        this.#fallbacks.note(address);
        log("crypto", "x3v2_fallback", { peer: shortId(peer) });
      }
      const body = utf8(JSON.stringify({ ctl }));
      return sessions.ratchetEncryptToDeviceLocked(peer, device, identity, signed, body, { rekey: true });
    });
  }
}
