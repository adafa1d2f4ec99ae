import { minute } from "#core/durations.ts";
import type { AppState } from "#core/hall.ts";
import { OncePer } from "#core/once-per.ts";
import type { PeerPq } from "#crypto/identity/pq-prekeys.ts";
import { readBase64, toBase64 } from "#crypto/primitives/encoding.ts";
import type { SealingKeys } from "#crypto/sessions/sealed-sender.ts";
import type { KeyBundle } from "#net/api/key-calls.ts";
import { AccountGoneException } from "#net/api/relay-errors.ts";
import { logError } from "#platform/log-error.ts";
import { shortId } from "#platform/log-text.ts";
import type { Json } from "#records/message.ts";
import type { PeerSealInfo } from "#records/peer.ts";
import { CapableDevices, type DeviceCap } from "./devices/capable-devices.ts";
import { announcedSealInfo, haveSealingSizes } from "./seal-info.ts";

/** Once the relay has answered that a peer can't be sealed to, it isn't asked again for so long. */
const keysPause = 10 * minute;
const keysLimit = 5000;

/** Why an account can't be sealed to. */
export type SealRefusal = "own_keys" | "peer_cannot_open" | "key_shape";

/** What is known of sealing to each peer. */
export class PeerSeals {
  readonly devices: Readonly<Record<DeviceCap, CapableDevices>>;
  readonly #asking = new Map<string, Promise<void>>();
  readonly #answered: OncePer;
  /** Peers for whom something may wait here until it can be sealed. */
  readonly #awaited = new Set<string>();

  constructor(private readonly app: AppState) {
    this.#answered = new OncePer(app.clock, keysPause);
    const able = (cap: DeviceCap) => new CapableDevices(app, cap);
    this.devices = { pv3: able("pv3"), sb2: able("sb2"), x3v2: able("x3v2"), gk1: able("gk1") };
  }

  /** Ends the pauses between questions: after a new connection the relay may know better. */
  endPauses(): void {
    this.#answered.clear();
  }

  /** Whether an account can do something. Once it has said so itself, end to end, the relay's word on that doesn't count any more. */
  can(peer: string, cap: "sealed" | "x3v2"): boolean {
    const { peerCaps, peerSeal } = this.app.rows;
    return peerCaps.get(peer)?.has(cap) ?? peerSeal.get(peer)?.caps.includes(cap) === true;
  }

  #hasKeys(peer: string): boolean {
    return this.app.rows.peerSealKems.has(peer) && this.can(peer, "sealed");
  }

  /** The keys of a peer's account. The relay is asked when they aren't known. */
  async keysOf(peer: string): Promise<SealingKeys | SealRefusal> {
    if (!this.#hasKeys(peer)) await this.#fetch(peer);
    if (!this.#hasKeys(peer)) {
      this.#awaited.add(peer);
      return "peer_cannot_open";
    }
    const { peerSeal, peerSealKems } = this.app.rows;
    const kem = readBase64(await peerSealKems.read(peer));
    const identity = readBase64(peerSeal.get(peer)?.ik);
    return identity && kem && haveSealingSizes(identity, kem) ? { identity, kem } : "key_shape";
  }

  /** What a peer announces of itself. */
  learnAnnounced(from: string, control: Json): void {
    const info = announcedSealInfo(control, this.app.peerKeys.peerIdKeys.get(from));
    if (!info) return;
    this.#set(from, info, new Set(info.caps));
    const { dev } = control;
    if (typeof dev !== "string" || !dev) return;
    for (const devices of Object.values(this.devices)) {
      devices.note(from, dev, info.caps.includes(devices.cap));
    }
  }

  /** What the relay says of a peer; `pq` is the prekey in it, if its signatures hold. */
  learnPublished(peer: string, bundle: KeyBundle, pq: PeerPq | undefined): void {
    const known = this.app.rows.peerSeal.get(peer);
    const ik = this.app.peerKeys.peerIdKeys.get(peer) ?? bundle.identity_key;
    if (!ik) return;
    const ek = pq?.kem.params.level === 1024 ? toBase64(pq.ek) : undefined;
    const caps = bundle.caps.length > 0 ? bundle.caps : (known?.caps ?? []);
    this.#set(peer, { ik, ek, caps });
  }

  /** Without `ek`, the one that is known stays, and so does what the peer has said. */
  #set(
    peer: string,
    { ik, ek, caps }: PeerSealInfo & { ek: string | undefined },
    said = this.app.rows.peerCaps.get(peer),
  ): void {
    const { log, outbox, rows } = this.app;
    const couldSeal = this.#hasKeys(peer);
    rows.peerSeal.set(peer, { ik, caps });
    rows.peerCaps.set(peer, said);
    if (ek !== undefined) rows.peerSealKems.set(peer, ek);
    if (!couldSeal && this.#hasKeys(peer)) {
      log("crypto", "sealed_peer_ok", { peer: shortId(peer) });
      if (this.#awaited.delete(peer)) outbox.wake();
    }
  }

  /** Whether a device can do something; without one, whether all devices of the peer can. */
  capDevsOk(cap: DeviceCap, peer: string, device: string | undefined): boolean {
    const able = this.devices[cap].get(peer);
    if (!able?.size) return false;
    if (device) return able.has(device);
    const { peerDevices } = this.app;
    const known = peerDevices.peerDevices.get(peer) ?? [];
    if (known.length === 0) this.app.aside("peer_bundles_fail", peerDevices.ensurePeerDeviceBundles(peer));
    return known.length > 0 && known.every(({ id }) => able.has(id));
  }

  /** Whoever comes while the relay is being asked waits for the same answer. */
  async #fetch(peer: string): Promise<void> {
    if (!this.#answered.isDue(peer)) return;
    const answer = this.#asking.get(peer) ?? this.#ask(peer).finally(() => this.#asking.delete(peer));
    this.#asking.set(peer, answer);
    await answer;
  }

  async #ask(peer: string): Promise<void> {
    const { clock, ended, log, peerDevices } = this.app;
    try {
      await clock.within(keysLimit, () => peerDevices.bundles.get(peer));
      this.#answered.note(peer);
    } catch (error) {
      if (error instanceof AccountGoneException) this.#answered.note(peer);
      if (!ended.aborted) logError(log, "seal_keys_fail", error);
    }
  }
}
