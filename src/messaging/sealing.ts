/*
 * Seals envelopes so that the sender's account id travels inside, and opens those that arrive. On
 * the way out, sealFor gets the peer's keys, lifts out a preview if the device reads it
 * separately, seals the rest, and binds the preview to the result. What peers can open comes from
 * their own announcements and from the relay's bundles; both end in one setter that also stores
 * it. load comes first, since it replaces what is known of peers and provides the key without
 * which previews stay inside.
 */
import { Family } from "../app/family.ts";
import { fromBase64, readBase64, readJsonObject, toBase64, utf8 } from "../crypto/encoding.ts";
import type { VelmuraIdentity } from "../crypto/identity.ts";
import type { PqKeyPair } from "../crypto/post-quantum.ts";
import { type PeerPq, pqPrekey } from "../crypto/pq-prekeys.ts";
import { pqKat } from "../crypto/pq-self-test.ts";
import { previewCrypto } from "../crypto/preview-crypto.ts";
import type { KeyPair } from "../crypto/primitives.ts";
import { type SealedContent, type SealingKeys, sealedSender } from "../crypto/sealed-sender.ts";
import type { KeyBundle } from "../net/api/key-calls.ts";
import { logError } from "../platform/log-error.ts";
import { shortId } from "../platform/log-text.ts";
import type { Json } from "../records/message.ts";
import { CapableDevices } from "./capable-devices.ts";
import { learnBundle } from "./learn-bundle.ts";
import { readWrapped } from "./preview-wrapper.ts";
import {
  announcedSealInfo,
  canSeal,
  haveSealingSizes,
  type PeerSealInfo,
  sameSealInfo,
  sealInfos,
} from "./seal-info.ts";

/** How long the keys of a peer who can't be sealed to are not asked for again. */
const keysPause = 10 * 60_000;
/**
 * Sealing waits for this request, so a slow relay holds an envelope up for no longer than this.
 */
const keysLimit = 5000;

/**
 * The account's keys, kept with the identity they belong to, so that #ownKeys notices when another
 * identity has taken its place.
 */
interface OwnKeys {
  readonly of: VelmuraIdentity;
  readonly identity: KeyPair;
  readonly pq: PqKeyPair;
}

/** Hides from the relay who wrote an envelope. */
export class Sealing extends Family {
  /** From which each peer is given a key for previews; base64. */
  myNpkB64: string | undefined;
  /**
   * By account id. An entry alone doesn't mean that the peer can be sealed to: canSeal decides
   * that.
   */
  peerSeal = new Map<string, PeerSealInfo>();
  /** Who was told how to seal to this account. */
  sealAnnounced = new Set<string>();
  /** Devices that take a preview beside the envelope, that read packed envelopes, and that have sessions of their own. */
  readonly pv3Devs = new CapableDevices(this.app, "pv3");
  readonly sb2Devs = new CapableDevices(this.app, "sb2");
  readonly x3v2Devs = new CapableDevices(this.app, "x3v2");
  #own: OwnKeys | undefined;
  /**
   * When each peer's keys were last asked for, whether or not the answer came.
   */
  #keysAskedAt = new Map<string, number>();
  #told = new Set<string>();

  async load(): Promise<void> {
    const { log, program, secureStore } = this.app;
    this.peerSeal = sealInfos.decode(await secureStore.peerSeal.read());
    // With nothing stored, or after a change of build, the set stays empty, and each peer is told
    // again at the next envelope to it.
    const { b, to } = readJsonObject((await secureStore.sealAnnounced.read()) ?? "") ?? {};
    // Another build may have more to say.
    if (b === program.build.number && Array.isArray(to)) this.sealAnnounced = new Set(to.map(String));
    for (const devices of [this.pv3Devs, this.sb2Devs, this.x3v2Devs]) await devices.load();
    this.myNpkB64 = await secureStore.npk.read();
    // Made only when none is stored. The keys for peers derive from it, so another one would no
    // longer match the keys they were given.
    if (this.myNpkB64) return;
    this.myNpkB64 = previewCrypto.newNpkB64();
    await secureStore.npk.save(this.myNpkB64);
    log("push", "npk_minted", {});
  }

  wipe(): void {
    this.peerSeal.clear();
    this.resetSealCaches();
  }

  /** The sealed envelope; nothing when it has to go the classic way. */
  async sealFor(peer: string, ciphertext: string, device?: string): Promise<string | undefined> {
    const { identity, log, relayAccountId } = this.app;
    // An envelope for another device of this account may come sealed already; sealing it again
    // would put one seal inside the other.
    if (peer === relayAccountId && device && sealedSender.isDeviceSealed(ciphertext)) return ciphertext;
    // Runs aside, so the envelope doesn't wait for the announcement.
    if (!this.sealAnnounced.has(peer)) this.app.aside("seal_announce", this.announceSealedTo(peer));
    if (!identity || !relayAccountId || !(await pqKat.run()).ok) return undefined;
    try {
      const keys = await this.#keysFor(peer);
      if (typeof keys === "string") return this.#classicOut(peer, keys);
      // The order matters: the preview has to leave the envelope before sealing, and can be bound
      // only to the finished sealed text.
      const { inner, preview } = this.#takePreview(peer, ciphertext, device);
      const sealed = this.#seal({ from: relayAccountId, inner }, keys, peer, device);
      this.#logOnce("crypto", "sealed_out", peer);
      const bound = preview && previewCrypto.sealBound(preview.text, preview.key, sealed);
      if (!bound) return sealed;
      this.#logOnce("push", "pv3_out", peer);
      return `${sealed}~${bound}`;
    } catch (error) {
      // A failure looks to the caller just like missing keys: nothing comes back. sealBlocker is
      // what tells the reasons apart.
      log("crypto", "seal_fail", { e: String(error) });
      return undefined;
    }
  }

  /** Why nothing may be sent to this peer while the relay takes sealed envelopes only. */
  async sealBlocker(peer: string): Promise<string | undefined> {
    // Makes the same checks as sealFor, and may ask the relay for keys as well. Undefined means
    // that none of them stands in the way.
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
    // The form of the envelope decides the keys: one sealed for a device needs that device's keys
    // and id, any other the account's.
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
    if (this.sealAnnounced.has(peer)) return;
    // Before anything waits, so that a burst of envelopes begins only one.
    this.sealAnnounced.add(peer);
    let sent = false;
    try {
      sent = await this.#announce(peer);
    } finally {
      // Also runs when #announce throws. A peer who wasn't told, for instance because it is
      // blocked, is taken out again, so that a later envelope tries anew.
      if (!sent) this.sealAnnounced.delete(peer);
    }
    if (!sent) return;
    const { program, secureStore } = this.app;
    await secureStore.sealAnnounced.save(
      JSON.stringify({ b: program.build.number, to: [...this.sealAnnounced] }),
    );
  }

  async #announce(peer: string): Promise<boolean> {
    const { blocks, devices, identity, outgoing, relayAccountId } = this.app;
    if (!identity || peer === relayAccountId || blocks.isBlocked(peer)) return false;
    const own = await this.#ownKeys();
    if (!own) return false;
    const control = {
      op: "sealed",
      ik: toBase64(identity.identityPub),
      ek: toBase64(own.pq.ek),
      caps: ["sealed", "pv3", "sb2", ...(identity.deviceSeed ? ["x3v2"] : [])],
      dev: devices.deviceId,
    };
    const body = utf8(JSON.stringify({ ctl: control, ...outgoing.idWire() }));
    return outgoing.sealFanOut(peer, body, { wake: "none" });
  }

  /** What a peer announces of itself. */
  learnSealedCtl(from: string, control: Json): void {
    const info = announcedSealInfo(control, this.app.peerKeys.peerIdKeys.get(from));
    // An announcement that is turned down here changes nothing about the peer's devices either.
    if (!info) return;
    this.#setPeerSeal(from, info);
    const { dev } = control;
    if (typeof dev !== "string" || !dev) return;
    // Noted whether present or not: a device that announces only pv3 is noted with true, false and
    // false.
    this.pv3Devs.note(from, dev, info.caps.includes("pv3"));
    this.sb2Devs.note(from, dev, info.caps.includes("sb2"));
    this.x3v2Devs.note(from, dev, info.caps.includes("x3v2"));
  }

  /** What the relay says of a peer; `pq` is the prekey in it, if its signatures hold. */
  learnPeerSeal(peer: string, bundle: KeyBundle, pq: PeerPq | undefined): void {
    const known = this.peerSeal.get(peer);
    // A key already known for the peer wins over the one that the relay names.
    const ik = this.app.peerKeys.peerIdKeys.get(peer) ?? bundle.identity_key;
    if (!ik) return;
    // Only a prekey of level 1024 replaces the known one. In the same way an empty list of caps
    // counts as no news: known caps of "sealed" stay when the bundle brings none.
    const ek = pq?.kem.params.level === 1024 ? toBase64(pq.ek) : known?.ek;
    const caps = bundle.caps.length > 0 ? bundle.caps : (known?.caps ?? []);
    this.#setPeerSeal(peer, { ik, ek, caps });
  }

  #setPeerSeal(peer: string, info: PeerSealInfo): void {
    const known = this.peerSeal.get(peer);
    // Unchanged news ends here, so repeated announcements cause no writing.
    if (sameSealInfo(known, info)) return;
    this.peerSeal.set(peer, info);
    // Logged only when the peer turns from one who can't be sealed to into one who can.
    if (!canSeal(known) && canSeal(info)) {
      this.app.log("crypto", "sealed_peer_ok", { peer: shortId(peer) });
    }
    this.app.aside("seal_save", this.app.secureStore.peerSeal.save(sealInfos.encode(this.peerSeal)));
  }

  sealedPeer(peer: string | undefined): boolean {
    return peer !== undefined && canSeal(this.peerSeal.get(peer));
  }

  /** Whether a device can do something; without one, whether all devices of the peer can. */
  capDevsOk(capable: CapableDevices, peer: string, device?: string): boolean {
    const able = capable.get(peer);
    if (!able?.size) return false;
    if (device) return able.has(device);
    const { peerDevices } = this.app;
    const known = peerDevices.peerDevices.get(peer) ?? [];
    // Without a known device the answer is no for now; the list is fetched aside, for a later
    // call. With d1 and d2 known and only d1 able, the answer is no for the whole peer, but yes
    // for d1.
    if (known.length === 0) this.app.aside("peer_bundles", peerDevices.ensurePeerDeviceBundles(peer));
    return known.length > 0 && known.every(({ id }) => able.has(id));
  }

  /** For when the account's identity is forgotten. */
  resetSealCaches(): void {
    // What is known of peers stays, as it doesn't depend on this account's identity.
    this.#own = undefined;
    this.sealAnnounced.clear();
    this.#told.clear();
  }

  async #ownKeys(): Promise<OwnKeys | undefined> {
    const { identity } = this.app;
    // Compares the identity object itself. Without an identity this gives undefined, even if older
    // keys are still held.
    if (!identity || this.#own?.of === identity) return identity && this.#own;
    const pq = await pqPrekey.keyPair(identity);
    const own = pq && { of: identity, identity: identity.identityKeyPair(), pq };
    // If no pair came, undefined is kept, which matches no identity, so the next call tries again.
    this.#own = own;
    return own;
  }

  /** The keys of an account, or why it can't be sealed to. */
  async #keysFor(peer: string): Promise<SealingKeys | "own_keys" | "peer_cannot_open" | "key_shape"> {
    // For the account itself the keys are at hand, and the relay isn't asked.
    if (peer === this.app.relayAccountId) {
      const own = await this.#ownKeys();
      return own ? { identity: own.identity.pub, kem: own.pq.ek } : "own_keys";
    }
    if (!this.sealedPeer(peer)) await this.#learnSealKeys(peer);
    // Read only now, because the request before it may have filled the entry in.
    const info = this.peerSeal.get(peer);
    if (!canSeal(info)) return "peer_cannot_open";
    const [identity, kem] = [readBase64(info.ik), readBase64(info.ek)];
    return identity && kem && haveSealingSizes(identity, kem) ? { identity, kem } : "key_shape";
  }

  async #learnSealKeys(peer: string): Promise<void> {
    const { clock, contacts, log, program, relay } = this.app;
    const now = clock.now();
    // Asked at minute 0, a call at minute 9 returns at once and one at minute 10 asks again.
    if (now - (this.#keysAskedAt.get(peer) ?? 0) < keysPause) return;
    // Noted before the request, so that a failed one also starts the pause.
    this.#keysAskedAt.set(peer, now);
    try {
      const bundle = await clock.within(keysLimit, () => relay.fetchBundle(peer));
      // For an official account the key built into the program counts: a bundle with another one
      // is logged and not learned from.
      if (contacts.isOfficial(peer) && bundle.identity_key !== program.build.official.identityKey) {
        log("security", "official_pin_mismatch", { where: "seal" });
      } else {
        await learnBundle(this.app, peer, bundle);
      }
    } catch (error) {
      if (!this.app.ended.aborted) logError(log, "seal_keys", error);
    }
  }

  #seal(content: SealedContent, keys: SealingKeys, peer: string, device: string | undefined): string {
    // With keys of its own a device gets an envelope that only it is meant to open. Otherwise the
    // account's keys are used, packed only if capDevsOk says that this can be read.
    const own = device === undefined ? undefined : this.app.devices.v2DeviceKeys(peer, device);
    if (device === undefined || !own) {
      return sealedSender.seal(content, keys, peer, { packed: this.capDevsOk(this.sb2Devs, peer, device) });
    }
    const deviceKeys = { identity: fromBase64(own.dik), kem: fromBase64(own.dkem) };
    const sealed = sealedSender.sealDevice(content, deviceKeys, peer, device);
    this.#logOnce("crypto", "ss3_out", peer);
    return sealed;
  }

  /** Takes the preview out of the envelope for a device that reads it beside the sealed one. */
  #takePreview(peer: string, ciphertext: string, device: string | undefined) {
    // The way out of every step that fails: the ciphertext goes unchanged, with any preview still
    // in it.
    const whole = { inner: ciphertext, preview: undefined };
    const wrapped = this.capDevsOk(this.pv3Devs, peer, device) ? readWrapped(ciphertext) : undefined;
    if (!wrapped?.preview || !this.myNpkB64) return whole;
    const key = previewCrypto.pairwiseNpk(this.myNpkB64, peer);
    // Opened with the peer's pairwise key, since sealFor seals the text anew with that key, bound
    // to the envelope.
    const text = key && previewCrypto.open(wrapped.preview, key);
    return text ? { inner: wrapped.envelope, preview: { text, key } } : whole;
  }

  /**
   * Gives undefined, so that sealFor can return it directly as its own answer.
   */
  #classicOut(peer: string, why: string): undefined {
    this.#logOnce("crypto", "sealed_classic", peer, why);
  }

  #logOnce(category: string, event: string, peer: string, why?: string): void {
    // The reason is part of the entry: the same peer is logged again when the reason changes.
    const told = `${event}|${why}|${peer}`;
    if (this.#told.has(told)) return;
    this.#told.add(told);
    this.app.log(category, event, { peer: shortId(peer), why });
  }
}
