import { minute } from "#core/durations.ts";
import { Family } from "#core/family.ts";
import { asObject, readJsonObject } from "#core/json.ts";
import { Rounds, Serial } from "#core/serial.ts";
import { linkV3 } from "#crypto/devices/device-link.ts";
import type { VelmuraIdentity } from "#crypto/identity/identity.ts";
import { ed25519Pair, ed25519Sign } from "#crypto/primitives/ed25519.ts";
import { fromBase64, toBase64 } from "#crypto/primitives/encoding.ts";
import { mlKem1024 } from "#crypto/primitives/post-quantum.ts";
import { pqKat } from "#crypto/primitives/pq-self-test.ts";
import { type KeyPair, randomBytes } from "#crypto/primitives/primitives.ts";
import type { CertObject } from "#crypto/sessions/session-start-v2.ts";
import { whyNotDone } from "#features/security/sign-in/account-control-sentence.ts";
import type { RelayLogin, SignedDevice } from "#net/api/account-calls.ts";
import { RelayDeviceBlocked } from "#net/api/pin-errors.ts";
import {
  isRefusal,
  RelayCertRefused,
  RelayDeviceRemoved,
  type RelayException,
  RelayUnauthorized,
} from "#net/api/relay-errors.ts";
import type { Timer } from "#platform/clock.ts";
import { logError } from "#platform/log-error.ts";
import { shortId } from "#platform/log-text.ts";
import type { Json } from "#records/message.ts";
import type { CertifiedKeys } from "#records/peer.ts";
import { listedOwnCert, ownCertHashes } from "./certificates/own-cert.ts";
import { loginLinked } from "./linked-login.ts";
import { type Registration, registerDevice } from "./registration.ts";
import { notLinkedNow } from "./screen/device-texts.ts";

/** How often a device that waits to be let in asks again. */
const approvalPause = 30_000;
/** After the relay has refused its record, which leaves the device without messages. */
const refusalPause = minute;

/** The record by which a device that was let in without the words is known, signed by the account. */
export interface LinkedRecord {
  readonly label?: string | undefined;
  readonly signature: string;
  readonly spk_sig?: string | undefined;
}

/** This device's own keys for sessions. */
export interface V2Keys {
  readonly dik: KeyPair;
  readonly dkemSecret: Uint8Array;
  readonly dspk: KeyPair;
}

/** This device among the others: its id, its keys, its certificate and its place at the relay. */
export abstract class ThisDevice extends Family {
  /** Known once `ensureDeviceId` has worked it out. */
  deviceId: string | undefined;

  #token: string | undefined;
  #recordKnown = false;
  #wordsRetired = false;
  #approvalRequest: Json | undefined;
  #blocked = false;
  #joinsAgain = false;
  #replaced: readonly string[] = [];
  #seeds = new Serial();
  #registrations = new Rounds(() => this.#register());
  #approvalPoll: Timer | undefined;
  #refusalRetry: Timer | undefined;
  /** These keys go with the identity, which the lock takes out of memory. */
  readonly #v2Keys = new WeakMap<VelmuraIdentity, V2Keys>();

  abstract refreshDevices(): Promise<boolean>;

  /** The token by which the relay knows this device; `deviceToken` also asks for one. */
  get deviceTokenCache(): string | undefined {
    return this.#token;
  }

  /** The relay has this device's record. */
  get deviceRecordKnown(): boolean {
    return this.#recordKnown;
  }

  /** The account's words are no longer those that this device has. */
  get wordsRetired(): boolean {
    return this.#wordsRetired;
  }

  /** What the relay says about the wait for another device that has to let this one in. */
  get approvalRequest(): Json | undefined {
    return this.#approvalRequest;
  }

  get deviceBlocked(): boolean {
    return this.#blocked;
  }

  /** The devices that the relay signed out to make room for this one. */
  get replacedDevices(): readonly string[] {
    return this.#replaced;
  }

  /** Whether this device has a part in the account, but not the words that the account is made of. The quiet session passes for such a device. */
  get linkedWithoutWords(): boolean {
    return this.app.identity ? !this.app.identity.isHolder : this.app.quiet.decoyActive;
  }

  override joined(): void {
    this.#blocked = false;
    this.app.changed();
  }

  /** Behind the lock nobody waits. The next connection tells whether this device still has to. */
  override hangUp(): void {
    this.#refusalRetry?.stop();
    this.endApproval();
  }

  override accountForgotten(): void {
    this.forgetRecord();
    this.#token = undefined;
  }

  override accountReplaced(): void {
    this.forgetRecord();
  }

  /** The relay has to hear of this device again, signed with the new keys. */
  override identityReplaced(): void {
    this.forgetRecord();
    this.#wordsRetired = false;
  }

  /** The relay gets it again with the next occasion. */
  forgetRecord(): void {
    this.#recordKnown = false;
  }

  noteWordsRetired(): void {
    this.#wordsRetired = true;
  }

  /** Notes that another device of the account has turned this one away. */
  noteBlocked(): void {
    this.endApproval();
    this.#blocked = true;
    this.app.changed();
  }

  /** What all of this device's own keys come from; made when there is none. */
  deviceSeed(): Promise<Uint8Array> {
    return this.#seeds.run(async () => {
      const { deviceSeed } = this.app.secureStore;
      const stored = await deviceSeed.read();
      if (stored) return fromBase64(stored);
      const seed = randomBytes(32);
      await deviceSeed.save(toBase64(seed));
      return seed;
    });
  }

  /** The pair of keys with which this device signs. The public one names the device. */
  async signing(): Promise<KeyPair> {
    return ed25519Pair(await this.deviceSeed());
  }

  /** Shows the relay that this is the device which signs in. */
  async signedLogin(account: string, nonce: string): Promise<SignedDevice> {
    const { pub, secret } = await this.signing();
    const message = linkV3.loginMessage(account, linkV3.deviceIdOf(pub), nonce);
    return { pub: toBase64(pub), signature: toBase64(ed25519Sign(message, secret)) };
  }

  /** Gives this device's id, and the account's identity what it needs for this device's keys. */
  async ensureDeviceId(): Promise<string> {
    const seed = await this.deviceSeed();
    if (this.app.identity) this.app.identity.deviceSeed = seed;
    this.deviceId = linkV3.deviceIdOf(ed25519Pair(seed).pub);
    return this.deviceId;
  }

  /** For sessions between two certified devices; nothing when this one can't have any. */
  async myV2Keys(): Promise<V2Keys | undefined> {
    const { identity } = this.app;
    if (!identity?.deviceSeed || !(await pqKat.run()).ok) return undefined;
    const known = this.#v2Keys.get(identity);
    if (known) return known;
    const keys = {
      dik: identity.deviceIdentityKeyPair(),
      dkemSecret: mlKem1024.keygenFromSeed(identity.deviceKemSeed()).dk,
      dspk: identity.deviceSignedPreKeyPair(),
    };
    this.#v2Keys.set(identity, keys);
    return keys;
  }

  /** Nothing for a device that isn't to be reached by a session of its own. */
  v2DeviceKeys(peer: string, device: string): CertifiedKeys | undefined {
    const { peerDevices, sealing, sessions } = this.app;
    const isAble = () => peerDevices.v2PeerWanted(peer) && sealing.hasOwnSessions(peer, device);
    const isWanted =
      sessions.certified.isPromised(peer, device) || (isAble() && !sessions.hasFallenBack(peer, device));
    return isWanted && sessions.certified.isPossible(peer)
      ? peerDevices.devicesOf(peer)?.get(device)?.keys
      : undefined;
  }

  /** The certificate with which this device starts a session; nothing unless the account's list names exactly that one. */
  myV2Cert(): Promise<CertObject | undefined> {
    return listedOwnCert(this.app);
  }

  /** Of all certificates under which a peer may have started a session with this device. */
  ownCertHashes(): Promise<Set<string>> {
    return ownCertHashes(this.app);
  }

  /** Never fails: the log has what came of it. */
  async ensureDeviceRecord(): Promise<void> {
    if (await this.#registrations.run()) await this.refreshDevices();
  }

  /** Sends this device's record although the relay has had one. */
  registerAgain(): Promise<void> {
    this.forgetRecord();
    return this.ensureDeviceRecord();
  }

  /** Presents this device although another one has removed it. Gives whether it has a place again, or waits for one. */
  async presentAgain(): Promise<boolean> {
    this.#joinsAgain = true;
    try {
      await this.registerAgain();
      // The account's list may date the removal later than this device's clock, and then it registers once more.
      await this.ensureDeviceRecord();
    } finally {
      this.#joinsAgain = false;
    }
    return this.#recordKnown || this.#approvalRequest !== undefined;
  }

  /** Gives whether this device got a place among the account's devices just now. */
  async #register(): Promise<boolean> {
    const { connection, log } = this.app;
    const again = this.#joinsAgain;
    if (this.#recordKnown || this.#wordsRetired || (connection.turnedAway && !again)) return false;
    try {
      const answer = await registerDevice(this.app, { again });
      return answer !== undefined && (await this.#takeAnswer(answer));
    } catch (error) {
      if (error instanceof RelayDeviceRemoved) {
        connection.noteTurnedAway("device_removed");
        return false;
      }
      if (error instanceof RelayDeviceBlocked) {
        log("security", "device_blocked", { at: "register" });
        this.noteBlocked();
        return false;
      }
      logError(log, "device_register_fail", error);
      // The PIN or the words have changed while it waited, which has ended its token.
      if (error instanceof RelayUnauthorized && this.#approvalRequest)
        this.app.aside("connect_fail", this.app.connection.connectChannel());
      if (isRefusal(error) && !(error instanceof RelayUnauthorized)) this.#noteRefusal(error);
      return false;
    }
  }

  /** The account is signed in, and would look as if all was well. */
  #noteRefusal(error: unknown): void {
    const { clock, connection } = this.app;
    connection.setStatus("error", whyNotDone(error, whyRefused));
    this.#refusalRetry?.stop();
    this.#refusalRetry = clock.after(refusalPause, () => this.ensureDeviceRecord());
  }

  async #takeAnswer({ deviceToken, replaced, request }: Registration): Promise<boolean> {
    const { connection, log } = this.app;
    if (request) {
      log("device", "awaiting_approval");
      this.awaitApproval(request);
      return false;
    }
    if (deviceToken) {
      await this.keepDeviceToken(deviceToken);
      log("device", "device_token");
    }
    this.#recordKnown = true;
    this.#refusalRetry?.stop();
    if (connection.relayStatus === "error") connection.setStatus("registered");
    if (this.#approvalRequest) {
      this.endApproval();
      log("device", "approved");
      this.app.changed();
      // A connection that was opened before this is refused.
      connection.disconnect();
      this.app.aside("connect_fail", connection.connectChannel());
    }
    log("device", "registered", { id: shortId(this.deviceId) });
    if (replaced.length > 0) {
      this.#replaced = replaced;
      log("device", "replaced", { n: replaced.length, ids: replaced.map(shortId) });
    }
    return true;
  }

  /** The token by which the relay knows this device. Without one it is registered anew; nothing when that fails. */
  async deviceToken(): Promise<string | undefined> {
    const { deviceToken } = this.app.secureStore;
    if (!(await deviceToken.read())) await this.registerAgain();
    return (await deviceToken.read()) || undefined;
  }

  async loadDeviceToken(): Promise<void> {
    this.#token ??= (await this.app.secureStore.deviceToken.read()) || undefined;
  }

  /**
   * Keeps the device's token after a sign-in. There is none from a relay that doesn't know this device; one that does may have gone back to
   * an older record of it.
   */
  async noteSignedIn(token: string | undefined): Promise<void> {
    this.forgetRecord();
    await this.keepDeviceToken(token);
  }

  async keepDeviceToken(token: string | undefined): Promise<void> {
    await this.app.secureStore.deviceToken.save(token);
    this.#token = token;
  }

  /** What a linked device keeps in place of the words. */
  async linkedStore(): Promise<Record<string, unknown> | undefined> {
    return readJsonObject((await this.app.secureStore.linkedSecrets.read()) ?? "");
  }

  /** Signs a device in that hasn't the words, into its own account or the one that it is given. */
  loginLinked(account?: string): Promise<RelayLogin> {
    return loginLinked(this.app, account);
  }

  async linkedRecord(): Promise<LinkedRecord | undefined> {
    return asObject((await this.linkedStore())?.record) as LinkedRecord | undefined;
  }

  /** Asks the relay again and again until another device has let this one in. */
  awaitApproval(request: Json): void {
    // The lock has come first.
    if (this.app.appLock.locked) return;
    this.#approvalRequest = request;
    this.#approvalPoll ??= this.app.clock.every(approvalPause, () => {
      const { accountPin, connection } = this.app;
      // Whoever has turned away from the question for the PIN is asked again when they want to go on.
      return accountPin.asking || connection.signInNeeded ? undefined : this.checkApprovalNow();
    });
    this.app.changed();
  }

  async checkApprovalNow(): Promise<void> {
    if (this.#approvalRequest) await this.registerAgain();
  }

  /** Ends the wait to be let in: nobody can do it any more, or somebody has. */
  endApproval(): void {
    this.#approvalRequest = undefined;
    this.#approvalPoll?.stop();
    this.#approvalPoll = undefined;
  }
}

/** What the relay refuses only to a device that presents itself. */
function whyRefused(refusal: RelayException): string | undefined {
  if (refusal instanceof RelayCertRefused) return notLinkedNow;
  if (refusal.message !== "device_cap") return undefined;
  return "Your account has no place left for this device. On another one, remove a device that you no longer use: Settings → Account → Linked devices.";
}
