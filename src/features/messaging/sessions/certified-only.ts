import { minute } from "#core/durations.ts";
import type { AppState } from "#core/hall.ts";
import { OncePer } from "#core/once-per.ts";
import { RecentMap } from "#core/recent-map.ts";
import { deviceCertMsg } from "#crypto/devices/device-cert.ts";
import { sessionCrossing } from "#crypto/sessions/crossed-session.ts";
import type { RatchetSession } from "#crypto/sessions/session.ts";
import { shortId } from "#platform/log-text.ts";
import { sessionAddress } from "./session-address.ts";

/** With this word among what it can do, a device says that it begins sessions with its certificate only. */
export const certifiedWord = "x3all";
/** So long a new device of the user has to say that. */
const patience = minute;
/** So much earlier one of two devices tries it. */
const headStart = 2000;
const newcomersTime = 10 * minute;
/** So many of its older sessions a device can name. */
const mostOlder = 8;

/** What a device has said of itself and how it begins sessions. */
export interface SessionPromise {
  readonly caps?: readonly string[] | undefined;
  /** With which keys it began the older sessions that it has used until now. They still count. */
  readonly older?: readonly string[] | undefined;
  /** It wants to hear the same from this device. */
  readonly ask?: boolean | undefined;
}

/**
 * All linked devices of an account have its common keys, also those that were removed. So these prove nothing once an account has said that
 * its devices always show their certificates: then only sessions count that are bound to a device, because it has shown its own,
 * or because this side has begun the session with the prekey that is named in there.
 */
export class CertifiedOnly {
  /** Own devices that were told this, and asked for the same, lately. */
  readonly #questions: OncePer;
  /** Own devices for which such a session was tried in this run. */
  readonly #tried = new Set<string>();
  /** New ones that have yet to show whether they can have such. */
  readonly #expected = new Set<string>();
  /** The devices whose first envelopes wait until it is known what they are. */
  readonly #awaited = new Set<string>();
  /** With which keys the sessions of such envelopes begin. */
  readonly #waiting = new RecentMap<true>(100);

  constructor(private readonly app: AppState) {
    this.#questions = new OncePer(app.clock, patience);
  }

  /**
   * Whether what a device writes in a session counts. "later": it may be a device of the user that has yet to say how it begins them.
   */
  judge(
    peer: string,
    device: string | undefined,
    { originEk, x3dhVersion }: Pick<RatchetSession, "originEk" | "x3dhVersion">,
  ): "yes" | "no" | "later" {
    const { relayAccountId, rows } = this.app;
    const isOwn = peer === relayAccountId;
    if (x3dhVersion === 2) return this.isPossible(peer) ? "yes" : "no";
    if (device !== undefined && originEk === undefined) return "yes";
    if (this.isOlder(peer, device, originEk)) return "yes";
    if (isOwn && device !== undefined && this.#hasSaid(device)) return "no";
    if (!rows.certifiedOnly.has(peer)) return "yes";
    // Nobody writes to themselves.
    if (!isOwn || device === undefined || device === this.app.devices.deviceId) return "no";
    if (this.#hasJustJoined(device)) return "yes";
    if (originEk !== undefined) this.#waiting.set(originEk, true);
    this.#await(device, originEk);
    return "later";
  }

  /** Whether something in a session has waited here until it was known what its device is. The relay may have yet to bring that again. */
  hasWaited({ originEk }: Pick<RatchetSession, "originEk">): boolean {
    return originEk !== undefined && this.#waiting.has(originEk);
  }

  /** Whether it is a session that a device had used before it said so. Those still count. */
  isOlder(peer: string, device: string | undefined, originEk: string | undefined): boolean {
    const older = this.app.rows.certifiedDevices.get(peer)?.get(device ?? "");
    return originEk !== undefined && older?.includes(originEk) === true;
  }

  /**
   * Whether a device began a session, with `first` in it, before it had the one in use: it has said so in there, or the first envelope has
   * waited here until the device answered in that. Own devices go on in a certified session as soon as they have one, in whatever order
   * their first words come.
   */
  isOutdated(
    peer: string,
    device: string | undefined,
    { originEk, x3dhVersion }: RatchetSession,
    live: RatchetSession,
    first: Uint8Array,
  ): boolean {
    if (live.x3dhVersion === 1)
      return this.hasWaited({ originEk }) && live.originEk === undefined && !live.unanswered;
    const isOwn = peer === this.app.relayAccountId;
    const isLate = isOwn && x3dhVersion === 1 && !sessionCrossing.rekeyOf(first);
    return isLate || this.isOlder(peer, device, originEk);
  }

  /**
   * Whether a peer can be asked for certified sessions only. Certificates are signed with both of an account's signing keys, and the safety
   * number covers only the post-quantum one. Without that, a relay could make certificates up, and people would compare their numbers in vain.
   */
  isPossible(peer: string): boolean {
    const { peerKeys, relayAccountId } = this.app;
    return peer === relayAccountId || peerKeys.peerPqSigningKeys.has(peer);
  }

  /** Whether this device has promised to begin its sessions with another one in this way alone. */
  isPromised(peer: string, device?: string): boolean {
    return this.app.rows.certifiedTold.has(this.#listenerOf(peer, device));
  }

  /** Whether this device has begun the session only to see whether the other one can have such. */
  isTrial(peer: string, device: string | undefined, { x3dhVersion }: RatchetSession): boolean {
    return x3dhVersion === 2 && peer === this.app.relayAccountId && !this.isPromised(peer, device);
  }

  /** This device begins an older session. With another one of the user's, what it writes in there is to count for good. */
  beganOlder(peer: string, device: string, { made }: RatchetSession): void {
    const { relayAccountId, rows } = this.app;
    if (peer !== relayAccountId || !made?.ek) return;
    const known = rows.olderStarts.get(peer);
    const keys = [...(known?.get(device) ?? []), made.ek].slice(-mostOlder);
    rows.olderStarts.set(peer, new Map(known).set(device, keys));
  }

  /** Called when something has come from a device in a certified session, so that it can be told the same. */
  heard(peer: string, device: string): void {
    const { gate, relayAccountId, rows, sealing } = this.app;
    const isPromised = this.isPromised(peer, device);
    if (peer === relayAccountId) {
      // What either of them has said may be lost, so it is said until both have heard it.
      const isOver = isPromised && this.#hasSaid(device);
      if (!isOver && this.#questions.take(device)) this.app.aside("certified_fail", this.#promise(device));
      return;
    }
    // A stranger would learn by it that the user is here.
    if (isPromised || !this.#isWhole || !gate.admits(peer, "member")) return;
    rows.certifiedTold.set(peer, true);
    this.app.aside("seal_announce_fail", sealing.announceSealedAgain(peer));
  }

  /** An own device has written in an older session that this one had begun, so it really is that device. */
  heardOlder(device: string): void {
    if (!this.#isWhole || this.#isAble(device) || this.#expected.has(device)) return;
    if (!this.#hasJustJoined(device)) return void this.#takeBack(device);
    // The device begins with its certificate as soon as the account's list names that.
    this.#expected.add(device);
    this.#afterTimeFor(patience, () => {
      this.#expected.delete(device);
      if (this.#isWhole && !this.#isAble(device)) this.#takeBack(device);
    });
  }

  #takeBack(device: string): void {
    const { connection, log, relayAccountId = "", rows, sealing } = this.app;
    log("security", "certified_taken_back", { dev: shortId(device) });
    rows.certifiedOnly.delete(relayAccountId);
    for (const peer of [...rows.certifiedTold.all.keys()]) {
      if (peer.startsWith(`${relayAccountId}|`)) continue;
      rows.certifiedTold.delete(peer);
      this.app.aside("seal_announce_fail", sealing.announceSealedAgain(peer));
    }
    // What it wrote before has waited for this.
    connection.lookAgain();
  }

  /** What a device says in a session that is bound to it. */
  learn(peer: string, device: string, { ask, caps = [], older = [] }: SessionPromise): void {
    const { connection, log, peerDevices, relayAccountId, rows } = this.app;
    const known = rows.certifiedDevices.get(peer);
    // A device of the user's that has left since won't say it any more. What it wrote in other sessions than these isn't certainly its own.
    const isLastWord = peer === relayAccountId && peerDevices.former.leftAt(peer, device) !== undefined;
    if (caps.includes(certifiedWord) || isLastWord) {
      rows.certifiedDevices.set(peer, new Map(known).set(device, [...older]));
      if (!known?.has(device))
        log("security", "certified_only", { from: shortId(peer), dev: shortId(device) });
      if (peer !== relayAccountId) return void rows.certifiedOnly.set(peer, true);
      if (ask) this.app.aside("certified_fail", this.#promise(device));
      this.settle();
      // What it wrote before may have waited for this.
      connection.lookAgain();
    } else if (peer !== relayAccountId && known?.has(device)) {
      rows.certifiedDevices.delete(peer);
      rows.certifiedOnly.delete(peer);
    }
  }

  /** Sees to the user's own devices, once it is known which there are. Those that haven't said yet how they begin sessions are tried. */
  settle(): void {
    const { clock, devices, peerDevices, relayAccountId = "", rows } = this.app;
    const { deviceId = "" } = devices;
    if (!peerDevices.devicesOf(relayAccountId)?.has(deviceId)) return;
    const silent = devices.siblingDevices().filter(({ device_id }) => !this.#hasSaid(device_id));
    if (silent.length === 0 && !this.#isWhole) rows.certifiedOnly.set(relayAccountId, true);
    for (const { device_id: device } of silent) {
      if (this.#tried.has(device)) continue;
      this.#tried.add(device);
      // One of the two is enough, unless that can't: it may still need the session before the one in use.
      const begin = () => this.app.aside("certified_fail", this.#try(device));
      if (deviceId < device) clock.after(0, begin);
      else this.#afterTimeFor(headStart, begin);
    }
  }

  get #isWhole(): boolean {
    return this.app.rows.certifiedOnly.has(this.app.relayAccountId ?? "");
  }

  #hasSaid(device: string): boolean {
    return this.app.rows.certifiedDevices.get(this.app.relayAccountId ?? "")?.has(device) === true;
  }

  /** Whether an own device has written in a certified session, though it may yet have to say that it always does. */
  #isAble(device: string): boolean {
    return this.#hasSaid(device) || this.isPromised(this.app.relayAccountId ?? "", device);
  }

  /** Whether a device is new. Nothing that it does at once, such as syncing, waits until it has said how it begins its sessions. */
  #hasJustJoined(device: string): boolean {
    const { connection, devices } = this.app;
    const row = devices.speaking.find(({ device_id }) => device_id === device);
    const issuedAt = deviceCertMsg.parseCert(String(row?.cert?.msg))?.issuedAt ?? 0;
    return connection.sharedNow - issuedAt * 1000 < newcomersTime;
  }

  /** Friends hear it as a whole, own devices one by one. */
  #listenerOf(peer: string, device = ""): string {
    return peer === this.app.relayAccountId ? sessionAddress(peer, device) : peer;
  }

  /** Tries a certified session beside the one in use: a device that can't have such yet passes it over, and misses nothing. */
  async #try(device: string): Promise<void> {
    const { fanOut, relayAccountId, relayChannel, rows, sealing, sessions } = this.app;
    if (!relayAccountId || this.#hasSaid(device)) return;
    if (this.isPromised(relayAccountId, device)) return this.#promise(device);
    // This side would go on in a session whose first envelope has never left. With each connection, `settle` comes again.
    const carries = await relayChannel?.whenCarrying();
    const control = carries ? await sealing.announcement(relayAccountId) : undefined;
    const ctl = { ...control, older: rows.olderStarts.get(relayAccountId)?.get(device) };
    const envelope = control && (await sessions.encryptBeside(relayAccountId, device, { ctl }));
    if (envelope === undefined) this.#tried.delete(device);
    else fanOut.passRestart(relayAccountId, envelope, device);
  }

  async #promise(device: string): Promise<void> {
    const { outgoing, relayAccountId, rows, sealing } = this.app;
    if (!relayAccountId) return;
    const older = rows.olderStarts.get(relayAccountId)?.get(device);
    rows.certifiedTold.set(sessionAddress(relayAccountId, device), true);
    const control = await sealing.announcement(relayAccountId, device);
    const ctl = { ...control, older, ask: !this.#hasSaid(device) || undefined };
    if (control) await outgoing.sealFanOut(relayAccountId, { ctl }, { onlyDev: device });
  }

  /** Waits in two steps: if the computer slept, the other device has had no time to answer when the first one is over. */
  #afterTimeFor(ms: number, run: () => void): void {
    const { clock } = this.app;
    clock.after(ms / 2, () => clock.after(ms / 2, run));
  }

  /**
   * Gives a device time to say how it begins its sessions. If it doesn't, one is begun here: by going on in that, it shows who it is. Once in a
   * run is enough.
   */
  #await(device: string, unread: string | undefined): void {
    if (this.#awaited.has(device)) return;
    this.#awaited.add(device);
    this.#afterTimeFor(2 * patience, () => {
      const { relayAccountId = "", sessions } = this.app;
      if (this.#isWhole && !this.#isAble(device))
        this.app.aside("rekey_reinit_fail", sessions.reinitDevice(relayAccountId, device, unread));
    });
  }
}
