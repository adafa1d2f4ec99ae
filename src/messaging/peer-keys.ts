import { Family } from "../app/family.ts";
import { unbuilt } from "../app/unbuilt.ts";
import { readBase64 } from "../crypto/encoding.ts";
import { type PeerPq, pqPrekey } from "../crypto/pq-prekeys.ts";
import { pqKat } from "../crypto/pq-self-test.ts";
import type { KeyBundle } from "../net/api/key-calls.ts";
import { shortId } from "../platform/log-text.ts";

/** What a key of ML-DSA-65 may have as base64. */
const pqKeyLength = { least: 2_000, most: 3_000 };

/**
 * Which long-term keys belong to whom, by account id and as base64. The first ones seen count: others may follow
 * only as far as the rules here let them.
 */
export class PeerKeys extends Family {
  /** X25519. A changed one is taken, and the user is warned. */
  peerIdKeys = new Map<string, string>();
  /** Ed25519. Never replaced by what a relay says. */
  peerSigningKeys = new Map<string, string>();
  /** ML-DSA-65, the same. */
  peerPqSigningKeys = new Map<string, string>();
  /** Whoever has once shown a post-quantum prekey is never written to without one. */
  pqPinnedPeers = new Set<string>();
  /** Whose safety number the user has compared. */
  verifiedPeers = new Set<string>();
  /** Checked in this run. */
  readonly peerPqKeys = new Map<string, PeerPq>();
  readonly signingKeyRefusedNoticed = new Set<string>();
  readonly pqDowngradeNoticed = new Set<string>();

  async load(): Promise<void> {
    const { secureStore } = this.app;
    this.peerIdKeys = await secureStore.peerIdKeys.read();
    this.peerSigningKeys = await secureStore.peerSigningKeys.read();
    this.peerPqSigningKeys = await secureStore.peerPqSigningKeys.read();
    this.pqPinnedPeers = await secureStore.peerPqPinned.read();
    this.verifiedPeers = await secureStore.verified.read();
  }

  /** Only for a key that was used, or when none is known yet. */
  learnPeerIdKey(peer: string, key: string | undefined): void {
    const known = this.peerIdKeys.get(peer);
    if (!key || key === known) return;
    const { contacts, log, program, secureStore } = this.app;
    if (contacts.isOfficial(peer) && key !== program.build.official.identityKey) {
      log("security", "official_pin_mismatch", { where: "learn" });
      return;
    }
    if (known !== undefined) {
      this.clearVerified(peer);
      this.noteSafetyNumberChange(peer);
    }
    this.peerIdKeys.set(peer, key);
    this.#keep(secureStore.peerIdKeys.save(this.peerIdKeys));
  }

  learnPeerSigningKey(peer: string, key: string | undefined): void {
    const known = this.peerSigningKeys.get(peer);
    if (!key || key === known) return;
    if (known !== undefined) {
      this.app.log("security", "signkey_change", { from: shortId(peer) });
      this.#noteSigningKeyRefused(peer);
      return;
    }
    this.peerSigningKeys.set(peer, key);
    this.#keep(this.app.secureStore.peerSigningKeys.save(this.peerSigningKeys));
  }

  /** Gives the peer's post-quantum prekey when its signatures hold. */
  async learnPeerPq(peer: string, bundle: KeyBundle): Promise<PeerPq | undefined> {
    this.#learnPeerPqSigningKey(peer, bundle.pq_signing_key);
    const keys = {
      ed: readBase64(this.peerSigningKeys.get(peer) ?? bundle.signing_key),
      pq: readBase64(this.peerPqSigningKeys.get(peer)),
    };
    const short = { peer: shortId(peer) };
    const found = await pqPrekey.peerEk(bundle.pq_signed_prekey, keys, (event, fields) =>
      this.app.log("crypto", event, { ...short, ...fields }),
    );
    if (found) this.#keepPeerPq(peer, found);
    else if (this.peerPqKeys.has(peer)) this.app.log("security", "pq_downgrade", short);
    this.app.sealing.learnPeerSeal(peer, bundle, found);
    return found;
  }

  /** Whether this peer must not be written to without a post-quantum prekey. */
  async pqPinHolds(peer: string): Promise<boolean> {
    return this.pqPinnedPeers.has(peer) && (await pqKat.run()).ok;
  }

  refusePqDowngrade(peer: string): void {
    this.app.log("security", "pq_downgrade_refused", { peer: shortId(peer) });
    if (this.pqDowngradeNoticed.has(peer)) return;
    this.pqDowngradeNoticed.add(peer);
    this.#notice(
      peer,
      (name) =>
        `Velmura did not send to ${name}: the post-quantum key their app has always published was missing from what the server sent, and a chat with them is never weakened without it. Their app may be failing its post-quantum self-test, or someone between you is trying to weaken the encryption. Ask them to open the latest Velmura; every send checks again.`,
    );
  }

  spkMustBeSigned(peer: string, bundle: KeyBundle): boolean {
    return Boolean(this.peerSigningKeys.get(peer) || bundle.signing_key);
  }

  /** Gives whether the peer was verified until now. */
  clearVerified(peer: string): boolean {
    if (!this.verifiedPeers.delete(peer)) return false;
    this.#keep(this.app.secureStore.verified.save(this.verifiedPeers));
    return true;
  }

  noteSafetyNumberChange(peer: string): void {
    const told = this.#notice(
      peer,
      (name) =>
        `${name}’s safety number changed. That usually means they reinstalled Velmura or moved to a new phone — but it is also what interception looks like. Compare safety numbers before you send anything sensitive.`,
    );
    if (told) this.app.log("security", "safety_number_changed", { peer: shortId(peer) });
  }

  #noteSigningKeyRefused(peer: string): void {
    if (this.signingKeyRefusedNoticed.has(peer)) return;
    this.signingKeyRefusedNoticed.add(peer);
    this.#notice(
      peer,
      (name) =>
        `Velmura refused a changed signing key for ${name}. Nothing was accepted, and nothing is broken on your side — but if they really did reinstall, remove and re-add them so the new key is learned cleanly.`,
    );
  }

  #learnPeerPqSigningKey(peer: string, key: string | undefined): void {
    const known = this.peerPqSigningKeys.get(peer);
    if (!key || key === known) return;
    if (known !== undefined) {
      this.app.log("security", "pqsignkey_change", { from: shortId(peer) });
      return;
    }
    if (key.length < pqKeyLength.least || key.length > pqKeyLength.most) return;
    this.peerPqSigningKeys.set(peer, key);
    this.#keep(this.app.secureStore.peerPqSigningKeys.save(this.peerPqSigningKeys));
    this.app.log("crypto", "pq_peer_auth", { peer: shortId(peer) });
    if (this.verifiedPeers.has(peer) && !this.app.contacts.isOfficial(peer)) this.#askToCompareAgain(peer);
  }

  /** The safety number has the new key in it, so what was compared is no longer what is shown. */
  async #askToCompareAgain(peer: string): Promise<void> {
    if (!(await pqKat.run()).ok || !this.clearVerified(peer)) return;
    this.#notice(
      peer,
      (name) =>
        `The safety number with ${name} now covers their post-quantum key as well. Compare it again to keep them verified.`,
    );
    this.app.log("security", "verified_cleared_pq", { peer: shortId(peer) });
  }

  #keepPeerPq(peer: string, found: PeerPq): void {
    const short = { peer: shortId(peer) };
    if (!this.peerPqKeys.has(peer)) this.app.log("crypto", "pq_peer_ok", short);
    this.peerPqKeys.set(peer, found);
    if (!this.peerPqSigningKeys.has(peer) || this.pqPinnedPeers.has(peer)) return;
    this.pqPinnedPeers.add(peer);
    this.#keep(this.app.secureStore.peerPqPinned.save(new Set([...this.pqPinnedPeers].sort())));
    this.app.log("crypto", "pq_pinned", short);
  }

  /** False when there is no chat with the peer. */
  #notice(peer: string, textFor: (name: string) => string): boolean {
    const conversation = this.app.conversations.byAccount(peer);
    if (!conversation) return false;
    this.app.outgoing.insertSystemNotice(conversation, textFor(conversation.contact.nickname));
    this.app.changed();
    return true;
  }

  /** What is in memory counts for the rest of the run. */
  #keep(saving: Promise<void>): void {
    this.app.aside("peer_keys_fail", saving);
  }

  async publishPqPrekey(): Promise<void> {
    unbuilt();
  }
  async depublishPqPrekey(): Promise<void> {
    unbuilt();
  }
}
