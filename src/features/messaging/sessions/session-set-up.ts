import type { AppState } from "#core/hall.ts";
import type { VelmuraIdentity } from "#crypto/identity/identity.ts";
import { pqAuth } from "#crypto/identity/pq-auth.ts";
import type { PeerPq } from "#crypto/identity/pq-prekeys.ts";
import { fromBase64, readBase64 } from "#crypto/primitives/encoding.ts";
import { pqKat } from "#crypto/primitives/pq-self-test.ts";
import type { RatchetSession } from "#crypto/sessions/session.ts";
import { initiate } from "#crypto/sessions/session-start.ts";
import { initiateV2 } from "#crypto/sessions/session-start-v2.ts";
import type { KeyBundle } from "#net/api/key-calls.ts";
import { errorText, shortId } from "#platform/log-text.ts";
import type { LearntBundle } from "../peers/learn-bundle.ts";

/** One device of a peer, with the account's identity key and the device's own signed prekey. */
export interface PeerDeviceKeys {
  readonly peer: string;
  readonly device: string;
  readonly identity: Uint8Array;
  readonly signed: Uint8Array;
}

/** Begins sessions. Nothing comes of it, and nothing fails, when there can't be one now. */
export class SessionSetUp {
  /** Addresses whose session was replaced by a post-quantum one in this run. */
  readonly #pqUpgraded = new Set<string>();
  readonly #skipLogged = new Set<string>();

  constructor(private readonly app: AppState) {}

  /** Begins a session with the keys that the peer's account has published. An upgrade never makes a classical one. */
  async initiateAccountSession(peer: string, { upgrade = false } = {}): Promise<RatchetSession | undefined> {
    const { identity, log, peerDevices } = this.app;
    if (!identity) return undefined;
    try {
      const bundle = await peerDevices.bundles.get(peer);
      return bundle && (await this.#initiate(identity, peer, bundle, upgrade));
    } catch (error) {
      const text = errorText(error);
      if (text.includes("pq_")) log("security", "pq_encaps_fail", { to: shortId(peer), e: text });
      return undefined;
    }
  }

  async #initiate(
    identity: VelmuraIdentity,
    peer: string,
    bundle: LearntBundle,
    upgrade: boolean,
  ): Promise<RatchetSession | undefined> {
    const { clock, peerKeys, relay } = this.app;
    const { pq, published } = bundle;
    const { identity_key: identityKey, signed_prekey: signed } = published;
    if (!signed || !identityKey) return undefined;
    if (!pq && (await peerKeys.pqPinHolds(peer))) {
      if (!upgrade) peerKeys.refusePqDowngrade(peer);
      return undefined;
    }
    if (!pq && upgrade) return undefined;
    if (!(await this.#takesSignedPrekey(peer, published))) return undefined;
    const oneTime = await relay.takeOneTimePrekey(peer, identityKey);
    const keys = {
      identity: fromBase64(identityKey),
      signed: fromBase64(signed.public_key ?? ""),
      oneTime,
      pq,
    };
    return initiate(identity, keys, clock.now());
  }

  async #takesSignedPrekey(peer: string, bundle: KeyBundle): Promise<boolean> {
    const { log, peerKeys } = this.app;
    const { public_key: spk, signature, pq_signature: pqSignature } = bundle.signed_prekey ?? {};
    const claim = {
      spk: readBase64(spk) ?? new Uint8Array(),
      signature: readBase64(signature),
      pqSignature: readBase64(pqSignature),
    };
    const refusal = await pqAuth.checkSpk(claim, {
      ed: readBase64(peerKeys.peerSigningKeys.get(peer) ?? bundle.signing_key),
      pq: readBase64(await peerKeys.peerPqSigningKeys.read(peer)),
    });
    if (!refusal) return true;
    if (refusal === "spk_unverifiable" && !peerKeys.spkMustBeSigned(peer, bundle)) return true;
    log("security", refusal, { peer: shortId(peer) });
    return false;
  }

  /** Begins a session with one device, by its signed prekey alone. */
  async initiateDevice(keys: PeerDeviceKeys): Promise<RatchetSession | undefined> {
    const { identity, peerKeys } = this.app;
    const { peer } = keys;
    if (!identity) return undefined;
    try {
      const pq = peerKeys.peerPqKeys.get(peer) ?? (await this.#pinnedPq(peer));
      if (pq === "missing") {
        peerKeys.refusePqDowngrade(peer);
        return undefined;
      }
      return await this.#initiateDevice(identity, keys, pq);
    } catch {
      return undefined;
    }
  }

  /** The post-quantum prekey of a peer who has shown one before, or "missing" if they show none now. Nothing for others. */
  async #pinnedPq(peer: string): Promise<PeerPq | "missing" | undefined> {
    const { peerDevices, peerKeys } = this.app;
    if (!(await peerKeys.pqPinHolds(peer))) return undefined;
    const bundle = await peerDevices.bundles.get(peer);
    if (!bundle) throw new Error("the peer has other keys now");
    return bundle.pq ?? "missing";
  }

  #initiateDevice(
    identity: VelmuraIdentity,
    { identity: theirs, signed }: PeerDeviceKeys,
    pq: PeerPq | undefined,
  ): Promise<RatchetSession> {
    return initiate(identity, { identity: theirs, signed, ofDevice: true, pq }, this.app.clock.now());
  }

  /** Begins a session between two certified devices, which is the best there is. */
  async initiateV2(
    peer: string,
    device: string,
    { isTrial = false } = {},
  ): Promise<RatchetSession | undefined> {
    const { clock, devices, log, peerDevices } = this.app;
    const theirs = isTrial
      ? peerDevices.devicesOf(peer)?.get(device)?.keys
      : devices.v2DeviceKeys(peer, device);
    if (!theirs) return undefined;
    const own = await devices.myV2Keys();
    const cert = await devices.myV2Cert();
    if (!own || !cert) {
      const why = own ? "cert" : "keys";
      if (!this.#skipLogged.has(why)) log("crypto", "x3v2_skip", { why });
      this.#skipLogged.add(why);
      return undefined;
    }
    // The prekey that the device's certificate names, whatever the relay says.
    const signed = peerDevices.devicesOf(peer)?.get(device)?.spk;
    if (signed === undefined) return undefined;
    const kem = await peerDevices.kemKeyOf(peer, device);
    try {
      const keys = {
        certHash: theirs.ch,
        identity: fromBase64(theirs.dik),
        signed: fromBase64(signed),
        kem,
      };
      return initiateV2(cert, own.dik, keys, clock.now());
    } catch (error) {
      log("crypto", "x3v2_skip", { why: shortId(error instanceof Error ? error.message : String(error)) });
      return undefined;
    }
  }

  /** A post-quantum session with the account to replace the one that there is, when it is time for that. */
  async upgradeAccount(peer: string, live: RatchetSession): Promise<RatchetSession | undefined> {
    if (!(await this.#pqUpgradeDue(peer, peer, live))) return undefined;
    const session = await this.initiateAccountSession(peer, { upgrade: true });
    if (!session?.postQuantum) return undefined;
    this.app.log("crypto", "pq_upgraded", { peer: shortId(peer) });
    return session;
  }

  async upgradeDevice(
    address: string,
    keys: PeerDeviceKeys,
    live: RatchetSession,
  ): Promise<RatchetSession | undefined> {
    const { identity, log, peerKeys } = this.app;
    const { peer, device } = keys;
    const pq = peerKeys.peerPqKeys.get(peer);
    if (!identity || !pq || !(await this.#pqUpgradeDue(address, peer, live, device))) return undefined;
    try {
      const session = await this.#initiateDevice(identity, keys, pq);
      if (!session.postQuantum) return undefined;
      log("crypto", "pq_upgraded", { peer: shortId(peer), dev: "set" });
      return session;
    } catch {
      return undefined;
    }
  }

  /** Only the side whose id sorts first replaces a session: the other one meets it as a peer's. */
  async #pqUpgradeDue(
    address: string,
    peer: string,
    live: RatchetSession,
    device?: string,
  ): Promise<boolean> {
    const { devices, peerKeys, relayAccountId } = this.app;
    if (live.postQuantum || this.#pqUpgraded.has(address) || !peerKeys.pqPinnedPeers.has(peer)) return false;
    const [own, theirs] = peer === relayAccountId ? [devices.deviceId, device] : [relayAccountId, peer];
    if (!own || !theirs || own >= theirs || !(await pqKat.run()).ok) return false;
    this.#pqUpgraded.add(address);
    return true;
  }
}
