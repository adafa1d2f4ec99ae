import { Family } from "#core/family.ts";
import { asObject, readJsonObject } from "#core/json.ts";
import { Rounds, Serial } from "#core/serial.ts";
import { linkV3 } from "#crypto/devices/device-link.ts";
import type { DeviceKeys } from "#crypto/devices/device-trust.ts";
import type { VelmuraIdentity } from "#crypto/identity/identity.ts";
import { fromBase64, toBase64 } from "#crypto/primitives/encoding.ts";
import { mlKem1024 } from "#crypto/primitives/post-quantum.ts";
import { pqKat } from "#crypto/primitives/pq-self-test.ts";
import { ed25519Pair, type KeyPair, randomBytes } from "#crypto/primitives/primitives.ts";
import type { CertObject } from "#crypto/sessions/session-start-v2.ts";
import type { RelayLogin } from "#net/api/account-calls.ts";
import type { Timer } from "#platform/clock.ts";
import { loginLinked } from "./linked-login.ts";
import { listedOwnCert, ownCertHashes } from "./own-cert.ts";
import { registerDevice } from "./registration.ts";

/** How long a device gets no new session of the kind that failed with it. */
const fallbackTime = 86_400_000;
/** How often a device that waits to be let in asks again. */
const approvalPause = 30_000;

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
  /** By which the relay knows this device; `deviceToken` also asks for one. */
  deviceTokenCache: string | undefined;
  /** The relay has this device's record. Whoever wants it sent again clears this first. */
  deviceRecordKnown = false;
  /** The account's words are no longer those that this device has. */
  wordsRetired = false;
  /** Another device has to let this one in; it holds what the relay says about that. */
  approvalRequest: Readonly<Record<string, unknown>> | undefined;
  deviceBlocked = false;
  /** Those that the relay signed out to make room for this one. */
  replacedDevices: readonly string[] = [];

  #seeds = new Serial();
  #registrations = new Rounds(() => registerDevice(this.app));
  #approvalPoll: Timer | undefined;
  /** They go with the identity, which the lock takes out of memory. */
  readonly #v2Keys = new WeakMap<VelmuraIdentity, V2Keys>();

  abstract refreshDevices(): Promise<boolean>;

  /** It has a part in the account, but not the words that the account is made of. */
  get linkedWithoutWords(): boolean {
    return this.app.identity?.isHolder === false;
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

  /** Also gives the account's identity what it needs for this device's keys. */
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
  v2DeviceKeys(peer: string, device: string): DeviceKeys | undefined {
    const { clock, peerDevices, sealing, sessions } = this.app;
    const able = peerDevices.v2PeerWanted(peer) && sealing.x3v2Devs.get(peer)?.has(device);
    if (!able || !peerDevices.peerUsableDevices.get(peer)?.has(device)) return undefined;
    // The last such session with it had to be given up.
    const fellBackAt = sessions.v2FallbackAt.get(`${peer}|${device}`) ?? Number.NEGATIVE_INFINITY;
    if (clock.now() - fellBackAt < fallbackTime) return undefined;
    return peerDevices.peerDeviceKeys.get(peer)?.get(device);
  }

  /** With which this device starts a session; nothing unless the account's list names exactly that certificate. */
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

  /** By which the relay knows this device. Without one it is registered anew; nothing when that fails. */
  async deviceToken(): Promise<string | undefined> {
    const { deviceToken } = this.app.secureStore;
    const stored = await deviceToken.read();
    if (stored) return stored;
    this.deviceRecordKnown = false;
    await this.ensureDeviceRecord();
    return (await deviceToken.read()) || undefined;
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

  startApprovalPoll(): void {
    this.#approvalPoll ??= this.app.clock.every(approvalPause, () =>
      this.approvalRequest ? this.checkApprovalNow() : this.stopApprovalPoll(),
    );
  }

  stopApprovalPoll(): void {
    this.#approvalPoll?.stop();
    this.#approvalPoll = undefined;
  }

  async checkApprovalNow(): Promise<void> {
    if (!this.approvalRequest) return;
    this.deviceRecordKnown = false;
    await this.ensureDeviceRecord();
  }
}
