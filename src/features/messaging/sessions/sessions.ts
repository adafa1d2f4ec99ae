import { Family } from "#core/family.ts";
import { RecentMap } from "#core/recent-map.ts";
import { SerialByName } from "#core/serial.ts";
import type { RatchetSession } from "#crypto/sessions/session.ts";
import type { Conversation } from "#records/conversation.ts";
import type { Json } from "#records/message.ts";
import { bodyBytes } from "../sending/wire-body.ts";
import { CertifiedOnly } from "./certified-only.ts";
import { DeviceSessionRepair } from "./device-session-repair.ts";
import { KeptSessions } from "./kept-sessions.ts";
import type { Opening } from "./opening.ts";
import { sessionAddress } from "./session-address.ts";
import { type Opened, type OpenOptions, readEnvelope, SessionReader } from "./session-reader.ts";
import { type DeviceOptions, type EncryptOptions, SessionWriter } from "./session-writer.ts";
import { StrangerRepairs } from "./stranger-repairs.ts";

/** The ratchets, one for each device of each peer, and an older one with the account as a whole. */
export class Sessions extends Family {
  readonly #madeAt = new RecentMap<number>(1000);
  readonly #queues = new SerialByName();
  readonly #kept = new KeptSessions(this.app.messageStore);
  readonly #repair = new DeviceSessionRepair(this.app);
  readonly #strangers = new StrangerRepairs(this.app);
  readonly #writer = new SessionWriter(this.app, this.#kept);
  readonly #reader = new SessionReader(this.app, this.#kept, this.#repair);

  readonly certified = new CertifiedOnly(this.app);

  override joined(): void {
    this.#repair.startAnew();
  }

  /** Forgets the sessions in memory: none stays there while nobody may read or write. */
  forgetLive(): void {
    this.#kept.forget();
  }

  /** The session with the whole account goes. Those with its devices stay. */
  override async chatDeleted({ contact: { accountId } }: Conversation): Promise<void> {
    if (accountId) await this.forget(accountId);
  }

  /** The sessions by address, as far as they were used in this run. */
  get liveSessions(): ReadonlyMap<string, RatchetSession> {
    return this.#kept.live;
  }

  /** Milliseconds since the session of an address was made, whatever the user does to the clock; infinite unless that was lately. */
  ageOf(address: string): number {
    return this.app.clock.steady() - (this.#madeAt.get(address) ?? Number.NEGATIVE_INFINITY);
  }

  noteMade(address: string): void {
    this.#madeAt.set(address, this.app.clock.steady());
  }

  /** Whether a certified session with the device was given up within the last day: then it gets none. */
  hasFallenBack(peer: string, device: string): boolean {
    return this.#repair.hasFallenBack(sessionAddress(peer, device));
  }

  /** One action after the other for the same address, so that no two read and write the same session. */
  withRatchet<T>(address: string, action: () => T | Promise<T>): Promise<T> {
    return this.#queues.run(address, action);
  }

  /** Over the account-level session; nothing when there can't be one now. */
  ratchetEncrypt(peer: string, body: Uint8Array, options?: EncryptOptions): Promise<string | undefined> {
    return this.withRatchet(peer, () => this.ratchetEncryptLocked(peer, body, options));
  }

  /** For whoever already stands in the queue of the address. */
  ratchetEncryptLocked(
    peer: string,
    body: Uint8Array,
    options?: EncryptOptions,
  ): Promise<string | undefined> {
    return this.#writer.toAccount(peer, body, options);
  }

  /** `identity` is the peer's identity key, `signed` the device's signed prekey. */
  ratchetEncryptToDevice(
    peer: string,
    device: string,
    identity: Uint8Array,
    signed: Uint8Array,
    body: Uint8Array,
    options?: DeviceOptions,
  ): Promise<string | undefined> {
    return this.withRatchet(sessionAddress(peer, device), () =>
      this.ratchetEncryptToDeviceLocked(peer, device, identity, signed, body, options),
    );
  }

  ratchetEncryptToDeviceLocked(
    peer: string,
    device: string,
    identity: Uint8Array,
    signed: Uint8Array,
    body: Uint8Array,
    options?: DeviceOptions,
  ): Promise<string | undefined> {
    return this.#writer.toDevice({ peer, device, identity, signed }, body, options);
  }

  /** In a certified session beside the one in use, which goes on. Nothing when there can't be one now. */
  encryptBeside(peer: string, device: string, body: Json): Promise<string | undefined> {
    return this.withRatchet(sessionAddress(peer, device), () =>
      this.#writer.beside(peer, device, bodyBytes(body)),
    );
  }

  /** Fails only when the session's next state couldn't be kept: then the envelope has to come again. */
  async ratchetDecrypt(peer: string, text: string, options: OpenOptions = {}): Promise<Opened> {
    const read = readEnvelope(text);
    if (!read) return { why: "failed" };
    const address = sessionAddress(peer, read.device);
    const arrival = { ...read, peer, address, alongside: options.alongside, hash: options.hash };
    return this.withRatchet(address, () => {
      const { identity, rows } = this.app;
      if (!identity || !rows.isOpen) return { why: "later" };
      return read.first ? this.#reader.answer(identity, arrival) : this.#reader.read(arrival);
    });
  }

  /** The first envelope of the session in use, for as long as the relay hasn't taken it. */
  untakenFirst(address: string): Opening | undefined {
    return this.#kept.untakenFirst(address);
  }

  /** A session whose first envelope was refused for good can never be read, so the next body begins another. */
  firstAnswered(address: string, first: string, isTaken: boolean): void {
    const settle = async () => {
      if (this.untakenFirst(address)?.envelope !== first) return;
      await (isTaken ? this.#kept.dropFirst(address) : this.#kept.keep(address, { live: null }));
    };
    this.app.aside("session_first_fail", isTaken ? settle() : this.withRatchet(address, settle));
  }

  /** Takes a session out of use; it still opens what is on its way. Only for whoever stands in the address's queue. */
  async retire(address: string): Promise<RatchetSession | undefined> {
    const live = await this.#kept.session(address);
    if (!live) return undefined;
    const before = await this.#kept.prevSession(address);
    // Until the peer has heard of this one, they write in the last that both have used.
    const isTheirs = live.unanswered && before?.unanswered === false;
    const keepsBefore = isTheirs && !(await this.#kept.trialSession(address))?.unanswered;
    await this.#kept.keep(address, { live: null, previous: live, ...(keepsBefore && { trial: before }) });
    return live;
  }

  /** Leaves nothing of an address; gives whether there was a session in use. */
  forget(address: string): Promise<boolean> {
    return this.withRatchet(address, async () => {
      const used = this.#kept.live.has(address);
      this.#repair.forget(address);
      await this.#kept.keep(address, { live: null, previous: null, trial: null });
      return used;
    });
  }

  /** Drops all sessions: to peers, the new account is somebody else's, with whom they have none. */
  override accountReplaced(): Promise<void> {
    return this.#retireAll("", () => true);
  }

  /** Takes all sessions with a peer out of use. They still open what is on its way. */
  retirePeer(peer: string): Promise<void> {
    return this.#retireAll(peer, (address) => address === peer || address.startsWith(`${peer}|`));
  }

  async #retireAll(prefix: string, isTheirs: (address: string) => boolean): Promise<void> {
    const { messageStore, storeBoot } = this.app;
    const stored = storeBoot.isOpen
      ? await messageStore.loadSessionsByPrefix(prefix)
      : new Map<string, string>();
    const addresses = [...this.liveSessions.keys(), ...stored.keys()].map((row) => row.replace(/#\w+$/, ""));
    const theirs = new Set(addresses.filter(isTheirs));
    const retire = async (address: string) => {
      const live = await this.#kept.session(address);
      await this.#kept.keep(address, { ...(live && { live: null, previous: live }), trial: null });
    };
    await Promise.all(Array.from(theirs, (address) => this.withRatchet(address, () => retire(address))));
  }

  /** All that answers somebody whose envelopes don't open goes through here: at once, unless that would tell a stranger too much. */
  repairFor(peer: string, repair: () => Promise<void>): Promise<void> {
    return this.#strangers.repairFor(peer, repair);
  }

  /** A stranger's repair waits for its time, and would be lost with this run. */
  isRepairWaiting(peer: string): boolean {
    return this.#strangers.isWaiting(peer);
  }

  /** For an envelope that was "failed": its device is asked to begin anew, and more than that when it goes on. */
  envelopeFailed(peer: string, envelope: string, relayAt: number | undefined): Promise<void> {
    return this.#repair.failed(peer, envelope, relayAt);
  }

  maybeRekey(peer: string, device: string): Promise<void> {
    return this.#repair.maybeRekey(peer, device);
  }

  /** For a device that has asked for a new session, or whose own one isn't read: `unread` is the key with which it began that. */
  reinitDevice(peer: string, device: string, unread?: string): Promise<void> {
    return this.#repair.reinitDevice(peer, device, { asked: true, unread });
  }

  /** Whether all sessions with the peer that were used in this run are post-quantum; nothing when there was none. */
  postQuantumWith(peer: string | undefined): boolean | undefined {
    if (peer === undefined) return undefined;
    const theirs = [...this.liveSessions].filter(
      ([address]) => address === peer || address.startsWith(`${peer}|`),
    );
    return theirs.length > 0 ? theirs.every(([, session]) => session.postQuantum) : undefined;
  }
}
