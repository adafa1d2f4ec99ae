import type { AppState } from "#core/hall.ts";
import type { RatchetSession } from "#crypto/sessions/session.ts";
import { mayWait, noLimit, type Terms } from "#net/channel/relay-item.ts";
import { shortId } from "#platform/log-text.ts";
import { unlessOver } from "#platform/over.ts";
import { byUser } from "#records/message.ts";
import type { KeptSessions } from "./kept-sessions.ts";
import type { About, Opening } from "./opening.ts";
import { sessionAddress } from "./session-address.ts";
import { type PeerDeviceKeys, SessionSetUp } from "./session-set-up.ts";

export interface EncryptOptions {
  /** Without it no session is begun, so what is sent is never the first message of one. */
  handshake?: boolean;
  /** Asked at the last moment: beginning a session may have taken long. */
  isWanted?: (() => boolean) | undefined;
  /** How long the body may leave. */
  terms?: Terms;
  /** The message in it. */
  about?: About | undefined;
}

export interface DeviceOptions extends EncryptOptions {
  /** The session takes the place of a broken one. */
  rekey?: boolean;
}

/** What waits for a connection may wait so much shorter than it could, or each word of a call would begin a session of its own. */
const leeway = 30_000;
const always: Terms = { until: noLimit };

/** Writes to peers in the best session that there can be. Its callers stand in the queue of the address. */
export class SessionWriter {
  readonly #setUp: SessionSetUp;

  constructor(
    private readonly app: AppState,
    private readonly kept: KeptSessions,
  ) {
    this.#setUp = new SessionSetUp(app);
  }

  async toAccount(peer: string, body: Uint8Array, options: EncryptOptions = {}): Promise<string | undefined> {
    // Whoever was promised certificates reads nothing that is written to the account as a whole.
    if (!this.#mayWrite || this.app.sessions.certified.isPromised(peer)) return undefined;
    const live = await this.#session(peer, options);
    if (options.handshake === false) return this.#write({ peer }, begun(live), body, options);
    const better = await (live
      ? this.#setUp.upgradeAccount(peer, live)
      : this.#setUp.initiateAccountSession(peer));
    return this.#write({ peer }, better ?? live, body, options);
  }

  async toDevice(
    keys: PeerDeviceKeys,
    body: Uint8Array,
    options: DeviceOptions = {},
  ): Promise<string | undefined> {
    if (!this.#mayWrite) return undefined;
    const address = sessionAddress(keys.peer, keys.device);
    const live = await this.#session(address, options);
    if (options.handshake === false) return this.#write(keys, begun(live), body, options);
    // Only one earlier session is kept, and the device writes in that until it has answered in this one.
    const isChanging =
      live?.unanswered &&
      ((await this.kept.prevSession(address)) ?? (await this.kept.trialSession(address))) !== undefined;
    const better =
      live?.x3dhVersion === 2 || isChanging ? undefined : await this.#betterSession(address, keys, live);
    if (better) this.app.sessions.noteMade(address);
    if (better?.x3dhVersion === 1) this.app.sessions.certified.beganOlder(keys.peer, keys.device, better);
    const session = better ?? live;
    if (!session || !this.#counts(keys, session)) return undefined;
    if (options.rekey) session.markRekey();
    return this.#write(keys, session, body, options);
  }

  /** Whether the device will read what is written in the session. */
  #counts({ device, peer }: PeerDeviceKeys, { originEk, x3dhVersion }: RatchetSession): boolean {
    return (
      x3dhVersion === 2 || originEk !== undefined || !this.app.sessions.certified.isPromised(peer, device)
    );
  }

  /** What comes back in it makes it the one in use. */
  async beside(peer: string, device: string, body: Uint8Array): Promise<string | undefined> {
    const address = sessionAddress(peer, device);
    if (!this.#mayWrite || (await this.kept.trialSession(address))) return undefined;
    // The device may have begun one meanwhile. It would give that up for this one, with what is written in it here.
    if ((await this.kept.session(address))?.x3dhVersion === 2) return undefined;
    const session = await this.#setUp.initiateV2(peer, device, { isTrial: true });
    const stamped = session && (await this.app.outgoing.stampEnvelope(body, peer));
    if (!stamped || !this.app.identity) return undefined;
    this.app.sessions.certified.beganOlder(peer, device, session);
    const envelope = session.encrypt(stamped, { sdev: this.app.devices.deviceId });
    await this.kept.keep(address, { trial: session });
    return envelope;
  }

  /** The session in use, as long as its first envelope may leave: whatever is written in it brings that there as well. */
  async #session(address: string, { terms = always }: EncryptOptions) {
    const live = await this.kept.session(address);
    const first = this.kept.untakenFirst(address);
    if (!first) return live;
    const { clock, relayChannel } = this.app;
    const now = clock.now();
    // What waits for a connection needs the first envelope for as long as it may wait itself.
    const needed = relayChannel?.carries ? now : Math.max(now, terms.until - leeway);
    if (mayWait(first, now) && first.until >= needed && (await this.#stands(first))) return live;
    return this.kept.changePlaces(address);
  }

  async #stands({ about }: Opening): Promise<boolean> {
    if (!about) return true;
    const { gate, messageStore } = this.app;
    const message = await unlessOver(messageStore.messageByWire(about.chat, about.wire, byUser));
    return message !== undefined && gate.mayLeave(about.chat, message);
  }

  /** Whether anything may be written. Without the pinned keys, a session could be begun with whomever the relay names. */
  get #mayWrite(): boolean {
    return this.app.identity !== undefined && this.app.rows.isOpen;
  }

  async #betterSession(
    address: string,
    keys: PeerDeviceKeys,
    live: RatchetSession | undefined,
  ): Promise<RatchetSession | undefined> {
    const { peer, device } = keys;
    const certified = await this.#setUp.initiateV2(peer, device);
    if (!certified) {
      return live ? this.#setUp.upgradeDevice(address, keys, live) : this.#setUp.initiateDevice(keys);
    }
    const upgrade = live !== undefined || this.kept.previous.has(address);
    this.app.log("crypto", "x3v2_out", { peer: shortId(peer), upgrade });
    return certified;
  }

  async #write(
    { peer, device }: { peer: string; device?: string },
    session: RatchetSession | undefined,
    body: Uint8Array,
    { about, isWanted, terms = always }: EncryptOptions,
  ): Promise<string | undefined> {
    if (!session) return undefined;
    const { devices, outgoing } = this.app;
    const sdev = device === undefined ? undefined : devices.deviceId;
    const stamped = await outgoing.stampEnvelope(body, peer);
    // The lock may have come first.
    if (!this.app.identity || isWanted?.() === false) return undefined;
    const isFirst = session.pending !== undefined;
    const envelope = session.encrypt(stamped, { sdev });
    await this.kept.keep(sessionAddress(peer, device), {
      live: session,
      first: isFirst ? { ...terms, envelope, about } : undefined,
    });
    return envelope;
  }
}

/** The session, if the peer knows of it: its first message has left. */
function begun(live: RatchetSession | undefined): RatchetSession | undefined {
  return live?.pending ? undefined : live;
}
