import { Family } from "#core/family.ts";
import type { SignedText } from "#crypto/devices/device-trust.ts";
import type { VelmuraIdentity } from "#crypto/identity/identity.ts";
import { type PeerPq, pqPrekey } from "#crypto/identity/pq-prekeys.ts";
import { fromBase64, toBase64 } from "#crypto/primitives/encoding.ts";
import type { PqKeyPair } from "#crypto/primitives/post-quantum.ts";
import { pqKat } from "#crypto/primitives/pq-self-test.ts";
import type { KeyPair } from "#crypto/primitives/primitives.ts";
import { previewCrypto } from "#crypto/sessions/preview-crypto.ts";
import { type SealedContent, type SealingKeys, sealedSender } from "#crypto/sessions/sealed-sender.ts";
import type { KeyBundle } from "#net/api/key-calls.ts";
import { shortId } from "#platform/log-text.ts";
import { PlatformError } from "#platform/platform.ts";
import type { Former } from "#records/former-keys.ts";
import type { Json } from "#records/message.ts";
import { mostDevices } from "#records/wire-names.ts";
import type { ReceivedControl } from "../receiving/control.ts";
import { readWrapped } from "../sending/preview-wrapper.ts";
import { certifiedWord, type SessionPromise } from "../sessions/certified-only.ts";
import { PeerSeals, type SealRefusal } from "./peer-seals.ts";

type SealedControl = Json & SessionPromise & { readonly dl?: SignedText | undefined };

/** The account's keys for sealing. */
interface UnsealingKeys {
  readonly identity: KeyPair;
  readonly pq: PqKeyPair;
}

/** Hides from the relay who wrote an envelope. */
export class Sealing extends Family {
  /** The key from which each peer is given one for previews; base64. */
  myNpkB64: string | undefined;
  /** Who is being told right now how to seal to this account. */
  readonly #announcing = new Set<string>();
  readonly #peers = new PeerSeals(this.app);
  /** Every envelope needs them. They go with the identity, which the lock takes out of memory. */
  readonly #own = new WeakMap<VelmuraIdentity, UnsealingKeys>();
  /** What is logged once for each peer. */
  readonly #told = new Set<string>();
  /** The former signing key for which the one for previews was renewed last. */
  #renewedFor: string | undefined;

  override async load(): Promise<void> {
    const { log, secureStore } = this.app;
    this.myNpkB64 = await secureStore.npk.read();
    if (this.myNpkB64) return;
    this.myNpkB64 = previewCrypto.newNpkB64();
    await secureStore.npk.save(this.myNpkB64);
    log("push", "npk_minted");
  }

  override joined(): void {
    this.#peers.endPauses();
  }

  override accountReplaced(): void {
    this.#announceAnew();
  }

  override identityReplaced(): void {
    this.#announceAnew();
  }

  override async keysLeft({ signing }: Former): Promise<void> {
    if (this.#renewedFor === signing) return;
    await this.renewPreviewKey();
    this.#renewedFor = signing;
  }

  /** Makes a new key for previews: whoever has a copy of the old one must not read on. Each person gets it with the next message. */
  async renewPreviewKey(): Promise<void> {
    const key = previewCrypto.newNpkB64();
    await this.app.secureStore.npk.save(key);
    this.myNpkB64 = key;
    this.app.profile.previewKeyChanged();
  }

  /**
   * The keys with which this person seals the previews of what they send here: those of the devices that they still have, parted by blanks.
   */
  previewKeysOf(account: string): string {
    const { peerDeviceLists, peerNpks } = this.app.rows;
    const theirs = peerDeviceLists.get(account)?.usable;
    const keys = [...(peerNpks.get(account) ?? [])];
    return keys.flatMap(([device, key]) => (!device || (theirs?.has(device) ?? true) ? key : [])).join(" ");
  }

  /** Notes the key for previews of a device of theirs. Gives whether it is new. */
  async notePreviewKey(account: string, key: string, device = ""): Promise<boolean> {
    const { rows } = this.app;
    const known = rows.peerNpks.get(account);
    if (known?.get(device) === key) return false;
    const others = [...(known ?? [])].filter(([id]) => id !== "" && id !== device);
    const all = [...others, [device, key] as const].slice(-mostDevices);
    rows.peerNpks.set(account, new Map(all));
    this.app.changed();
    await rows.saved();
    return true;
  }

  /** Announces the keys for sealing anew: nobody has them yet, or knows whose they are. */
  #announceAnew(): void {
    const { sealAnnounced } = this.app.rows;
    for (const peer of [...sealAnnounced.all.keys()]) sealAnnounced.delete(peer);
  }

  /** Whether a device can have sessions of its own; without one, whether any of the peer's can. */
  hasOwnSessions(peer: string, device?: string): boolean {
    if (this.#peers.can(peer, "x3v2")) return true;
    const able = this.#peers.devices.x3v2.get(peer);
    return device === undefined ? Boolean(able?.size) : able?.has(device) === true;
  }

  /** The sealed envelope; nothing when it has to go the classic way, and false while a key can't be read from the disk. */
  async sealFor(peer: string, ciphertext: string, device?: string): Promise<string | false | undefined> {
    const { identity, log, relayAccountId } = this.app;
    if (peer === relayAccountId && device && sealedSender.isDeviceSealed(ciphertext)) return ciphertext;
    this.app.aside("seal_announce_fail", this.announceSealedTo(peer));
    const unsealed = this.mustSeal(peer) ? false : undefined;
    if (!identity || !relayAccountId || !(await pqKat.run()).ok) return unsealed;
    try {
      const keys = await this.#keysFor(peer);
      if (typeof keys === "string") {
        if (unsealed === undefined) this.#logOnce("crypto", "sealed_classic", peer, keys);
        return unsealed;
      }
      const { inner, preview } = this.#takePreview(peer, ciphertext, device);
      const sealed = await this.#seal({ from: relayAccountId, inner }, keys, peer, device);
      this.#logOnce("crypto", "sealed_out", peer);
      const bound = preview && previewCrypto.sealBound(preview.text, preview.key, sealed);
      if (!bound) return sealed;
      this.#logOnce("push", "pv3_out", peer);
      return `${sealed}~${bound}`;
    } catch (error) {
      log("crypto", "seal_fail", { e: String(error) });
      return error instanceof PlatformError ? false : unsealed;
    }
  }

  /** Why nothing may be sent to this peer while the relay takes sealed envelopes only. */
  async sealBlocker(peer: string): Promise<"no_identity" | "pq_selftest" | SealRefusal | undefined> {
    const { identity, relayAccountId } = this.app;
    if (!identity || !relayAccountId) return "no_identity";
    if (!(await pqKat.run()).ok) return "pq_selftest";
    const keys = await this.#keysFor(peer);
    return typeof keys === "string" ? keys : undefined;
  }

  /** Nothing for whatever isn't for this account, or for this device. */
  async openSealed(envelope: string): Promise<SealedContent | undefined> {
    const { devices, relayAccountId } = this.app;
    if (!relayAccountId) return undefined;
    if (!sealedSender.isDeviceSealed(envelope)) {
      const own = await this.#ownKeys();
      const keys = own && { identity: own.identity, kemSecret: own.pq.dk };
      return keys && sealedSender.open(envelope, keys, relayAccountId);
    }
    const own = await devices.myV2Keys();
    if (!own || !devices.deviceId) return undefined;
    const keys = { identity: own.dik, kemSecret: own.dkemSecret };
    return sealedSender.openDevice(envelope, keys, relayAccountId, devices.deviceId);
  }

  /** Tells a peer, once, how to seal to this account. */
  async announceSealedTo(peer: string): Promise<void> {
    const { program, rows } = this.app;
    // Another build had other things to announce.
    if (rows.sealAnnounced.get(peer) === program.build.number || this.#announcing.has(peer)) return;
    // Before anything waits, so that a burst of envelopes begins only one.
    this.#announcing.add(peer);
    try {
      if (await this.#announce(peer)) rows.sealAnnounced.set(peer, program.build.number);
    } finally {
      this.#announcing.delete(peer);
    }
  }

  /**
   * For a peer who may have missed it, or was told by another device of the user only. A stranger would learn by it that the user is here, so
   * they are told with whatever is sealed for them next.
   */
  async announceSealedAgain(peer: string): Promise<void> {
    const { gate, rows } = this.app;
    rows.sealAnnounced.delete(peer);
    if (gate.admits(peer, "member")) await this.announceSealedTo(peer);
  }

  async #announce(peer: string): Promise<boolean> {
    const { gate, outgoing, relayAccountId } = this.app;
    const control = peer === relayAccountId ? undefined : await this.announcement(peer);
    if (!control) return false;
    return outgoing.sealFanOut(peer, gate.controlBody(peer, control), { exception: "repair" });
  }

  /** How to seal to this account, and what this device can do. */
  async announcement(peer: string, device?: string): Promise<Json | undefined> {
    const { devices, identity, sessions } = this.app;
    const own = await this.#ownKeys();
    if (!identity || !own) return undefined;
    const isPromised = sessions.certified.isPromised(peer, device);
    const more = [...(identity.deviceSeed ? ["x3v2"] : []), ...(isPromised ? [certifiedWord] : [])];
    return {
      op: "sealed",
      ik: toBase64(own.identity.pub),
      ek: toBase64(own.pq.ek),
      caps: ["sealed", "pv3", "sb2", "gk1", ...more],
      dev: devices.deviceId,
    };
  }

  /** Done when it is on the disk: nobody says it a second time. */
  async learnSealedCtl({ certified, device, fields, from }: ReceivedControl<SealedControl>): Promise<void> {
    if (from !== this.app.relayAccountId) this.#peers.learnAnnounced(from, fields);
    else if (fields.dl) await this.app.aside("dl_hint_fail", this.app.devices.hearOwnList(fields.dl));
    if (certified && device !== undefined) this.app.sessions.certified.learn(from, device, fields);
    await this.app.rows.saved();
  }

  /** What the peer has said to another device of the user, or before a backup was made. What they have said here is newer. */
  saidElsewhere(peer: string, caps: readonly string[]): void {
    const { peerCaps } = this.app.rows;
    if (!peerCaps.has(peer)) peerCaps.set(peer, new Set(caps));
  }

  /** `pq` is the prekey of the bundle, if its signatures hold. */
  learnPeerSeal(peer: string, bundle: KeyBundle, pq: PeerPq | undefined): void {
    this.#peers.learnPublished(peer, bundle, pq);
  }

  /** Forgets the peer's key for sealing: since their move, nobody can open what would be sealed with it. */
  peerMoved(peer: string): void {
    this.app.rows.peerSealKems.delete(peer);
  }

  /** Every device of the peer reads envelopes that are sealed once for a whole group. */
  gk1Ok(peer: string): boolean {
    return this.#peers.capDevsOk("gk1", peer, undefined);
  }

  /** Typing and receipts go to this peer in sealed envelopes, and not by way of the relay's own events. */
  sealedPeer(peer: string | undefined): boolean {
    return peer !== undefined && this.#peers.can(peer, "sealed");
  }

  /** The peer has said that they open sealed envelopes, so they get no others, even while the relay withholds their keys. */
  mustSeal(peer: string): boolean {
    return this.app.rows.peerCaps.get(peer)?.has("sealed") === true;
  }

  async #ownKeys(): Promise<UnsealingKeys | undefined> {
    const { identity } = this.app;
    const known = identity && this.#own.get(identity);
    if (!identity || known) return known;
    const pq = await pqPrekey.keyPair(identity);
    const own = pq && { identity: identity.identityKeyPair(), pq };
    if (own) this.#own.set(identity, own);
    return own;
  }

  async #keysFor(peer: string): Promise<SealingKeys | SealRefusal> {
    if (peer !== this.app.relayAccountId) return this.#peers.keysOf(peer);
    const own = await this.#ownKeys();
    return own ? { identity: own.identity.pub, kem: own.pq.ek } : "own_keys";
  }

  async #seal(
    content: SealedContent,
    keys: SealingKeys,
    peer: string,
    device: string | undefined,
  ): Promise<string> {
    const own = device === undefined ? undefined : this.app.devices.v2DeviceKeys(peer, device);
    if (device === undefined || !own) {
      const packed = this.#peers.capDevsOk("sb2", peer, device);
      return sealedSender.seal(content, keys, peer, { packed });
    }
    const deviceKeys = {
      identity: fromBase64(own.dik),
      kem: await this.app.peerDevices.kemKeyOf(peer, device),
    };
    const sealed = sealedSender.sealDevice(content, deviceKeys, peer, device);
    this.#logOnce("crypto", "ss3_out", peer);
    return sealed;
  }

  /** Takes the preview out of the envelope for a device that reads it beside the sealed one. */
  #takePreview(peer: string, ciphertext: string, device: string | undefined) {
    const whole = { inner: ciphertext, preview: undefined };
    const wrapped = this.#peers.capDevsOk("pv3", peer, device) ? readWrapped(ciphertext) : undefined;
    if (!wrapped?.preview || !this.myNpkB64) return whole;
    const key = previewCrypto.pairwiseNpk(this.myNpkB64, peer);
    const text = key && previewCrypto.open(wrapped.preview, key);
    return key && text !== undefined ? { inner: wrapped.envelope, preview: { text, key } } : whole;
  }

  #logOnce(category: string, event: string, peer: string, why?: string): void {
    const told = `${event}|${why}|${peer}`;
    if (this.#told.has(told)) return;
    this.#told.add(told);
    this.app.log(category, event, { peer: shortId(peer), why });
  }
}
