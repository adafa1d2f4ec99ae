import { Family } from "#core/family.ts";
import type { SignedText } from "#crypto/devices/device-trust.ts";
import type { VelmuraIdentity } from "#crypto/identity/identity.ts";
import { type PeerPq, pqPrekey } from "#crypto/identity/pq-prekeys.ts";
import { safetyNumber } from "#crypto/identity/safety-number.ts";
import { fromBase64, readBase64 } from "#crypto/primitives/encoding.ts";
import { pqKat } from "#crypto/primitives/pq-self-test.ts";
import { signedBy } from "#crypto/primitives/signed-by.ts";
import { frank } from "#crypto/sessions/frank.ts";
import type { KeyBundle } from "#net/api/key-calls.ts";
import { shortId } from "#platform/log-text.ts";
import type { Conversation } from "#records/conversation.ts";
import type { PeerRotation } from "#records/peer.ts";
import type { LargeRows } from "#storage/rows/large-rows.ts";
import { asWritten } from "#ui/language/lang-pack.ts";
import { everyKeyNotice, isNotice, type KeyNotice, keyNotices } from "./key-notices.ts";
import { PublishedKeys } from "./published-keys.ts";

/** How long an ML-DSA-65 key is as base64. */
const pqKeyLength = { least: 2_000, most: 3_000 };

/**
 * Which long-term keys belong to whom, by account id and as base64. The first ones seen count: others may follow
 * only as far as the rules here let them.
 */
export class PeerKeys extends Family {
  /** X25519. A changed one is taken, with a warning to the user, only while no signing key is pinned. */
  readonly peerIdKeys = this.app.rows.peerIdKeys.all;
  /** Ed25519. Only a peer's own statement can replace it, never what a relay says. */
  readonly peerSigningKeys = this.app.rows.peerSigningKeys.all;
  /** ML-DSA-65, the same. */
  readonly peerPqSigningKeys: Pick<LargeRows<string>, "has" | "read"> = this.app.rows.peerPqSigningKeys;
  /** Whoever has once shown a post-quantum prekey is never written to without one. */
  readonly pqPinnedPeers = this.app.rows.peerPqPinned.all;
  readonly peerRotations = this.app.rows.peerRotations.all;
  readonly #pqKeys = new Map<string, PeerPq>();
  /** Post-quantum prekeys that were checked in this run. */
  readonly peerPqKeys: ReadonlyMap<string, PeerPq> = this.#pqKeys;
  readonly #signingKeyRefusedNoticed = new Set<string>();
  readonly #pqDowngradeNoticed = new Set<string>();
  readonly #frankOkLogged = new Set<string>();
  readonly #own = new PublishedKeys(this.app);

  override storeOpened(): void {
    for (const [peer, due] of [...this.app.rows.keyNoticesDue.all])
      for (const kind of everyKeyNotice) {
        const since = due.get(kind);
        if (since !== undefined) this.app.aside("notice_fail", this.#tellLate(peer, kind, since));
      }
  }

  override accountReplaced(): void {
    this.#own.publishAgain();
  }

  override identityReplaced(): void {
    this.#own.publishAgain();
  }

  /** Whoever removes somebody and adds them again has their signing key learnt anew, if the one that is known is false. */
  override chatDeleted({ contact: { accountId = "" } }: Conversation): void {
    const { falseSigningKeys, peerSigningKeys } = this.app.rows;
    if (!falseSigningKeys.delete(accountId)) return;
    peerSigningKeys.delete(accountId);
    // What was signed with it proves nothing for the next one.
    this.app.peerDevices.peerMoved(accountId);
    this.#signingKeyRefusedNoticed.delete(accountId);
  }

  /** The peer has signed for these keys with the old ones. What was compared, or refused, is settled by that. */
  peerMoved(peer: string, keys: { identity: string; signing: string; pqSigning: string | undefined }): void {
    const { rows } = this.app;
    rows.peerIdKeys.set(peer, keys.identity);
    rows.peerSigningKeys.set(peer, keys.signing);
    if (keys.pqSigning === undefined) rows.peerPqSigningKeys.delete(peer);
    else rows.peerPqSigningKeys.set(peer, keys.pqSigning);
    rows.falseSigningKeys.delete(peer);
    this.#signingKeyRefusedNoticed.delete(peer);
    this.#pqDowngradeNoticed.delete(peer);
    this.#pqKeys.delete(peer);
    this.#clearVerified(peer);
  }

  /** Takes the official account's key from the build, so that nobody can come between. */
  pinOfficialKey(): void {
    const { accountId, identityKey } = this.app.program.build.official;
    this.app.rows.peerIdKeys.set(accountId, identityKey);
  }

  /** Done when it is on the disk. */
  noteRotation(peer: string, rotation: PeerRotation): Promise<void> {
    this.app.rows.peerRotations.set(peer, rotation);
    return this.app.rows.saved();
  }

  /** Both keys come from the same words, so the identity key can't change while the signing key stays. */
  admitsIdKey(peer: string, key: string | undefined): boolean {
    const known = this.peerIdKeys.get(peer);
    return known === undefined || known === key || !this.peerSigningKeys.has(peer);
  }

  /** The relay names a key that isn't admitted. One that only an envelope names is worth no word: anybody can send that. */
  refusePublishedIdKey(peer: string): void {
    this.app.log("security", "idkey_change", { from: shortId(peer) });
    this.#noteKeyRefused(peer);
  }

  /** Learns a peer's identity key. Only for one that they have published. */
  learnPeerIdKey(peer: string, key: string | undefined): void {
    const known = this.peerIdKeys.get(peer);
    if (!key || key === known || !this.admitsIdKey(peer, key)) return;
    const { contacts, log, peerMoves, program, rows } = this.app;
    if (contacts.isOfficial(peer) && key !== program.build.official.identityKey) {
      log("security", "official_pin_mismatch", { where: "learn" });
      return;
    }
    if (known !== undefined) {
      this.#clearVerified(peer);
      if (this.notice(peer, "safetyNumberChanged")) {
        log("security", "safety_number_changed", { peer: shortId(peer) });
      }
      peerMoves.look(peer);
    }
    rows.peerIdKeys.set(peer, key);
  }

  learnPeerSigningKey(peer: string, key: string | undefined): void {
    const known = this.peerSigningKeys.get(peer);
    if (!key || key === known) return;
    if (known === undefined) {
      this.app.rows.peerSigningKeys.set(peer, key);
      return;
    }
    this.app.log("security", "signkey_change", { from: shortId(peer) });
    this.#noteKeyRefused(peer);
  }

  /**
   * Looks whether what a peer has signed holds under the key that the relay has named first. Until it does, nothing rests on that key. Only for
   * what has certainly come from one of the peer's devices: anybody can copy such a text and spoil its signature. While nobody can tell whether a
   * move to new words explains the difference, nothing is concluded.
   */
  async judgeSigningKey(
    peer: string,
    { msg, sig_ed }: SignedText,
    { identityEpoch }: { identityEpoch: number },
  ): Promise<void> {
    const { peerDevices, peerMoves, rows } = this.app;
    const { falseSigningKeys, peerRotations } = rows;
    const key = this.peerSigningKeys.get(peer);
    const moves = Math.max(
      peerRotations.get(peer)?.seq ?? 0,
      peerDevices.signedListOf(peer)?.identityEpoch ?? 0,
    );
    if (key === undefined || identityEpoch < moves) return;
    const holds = signedBy(key, sig_ed, String(msg));
    if (holds === !falseSigningKeys.has(peer)) return;
    if (!holds && (await peerMoves.follow(peer, { force: true })) > 0) return;
    // Another of their envelopes may have shown it meanwhile.
    if (!falseSigningKeys.set(peer, !holds || undefined)) return;
    this.app.changed();
    if (holds) return;
    this.app.log("security", "signkey_false", { from: shortId(peer) });
    this.#clearVerified(peer);
    this.#noteKeyRefused(peer);
  }

  #noteKeyRefused(peer: string): void {
    if (this.#signingKeyRefusedNoticed.has(peer)) return;
    this.#signingKeyRefusedNoticed.add(peer);
    this.notice(peer, "signingKeyRefused");
  }

  /** Gives the peer's post-quantum prekey when its signatures hold. */
  async learnPeerPq(peer: string, bundle: KeyBundle): Promise<PeerPq | undefined> {
    const { log } = this.app;
    await this.#learnPeerPqSigningKey(peer, bundle.pq_signing_key);
    const keys = {
      ed: readBase64(this.peerSigningKeys.get(peer) ?? bundle.signing_key),
      pq: readBase64(await this.peerPqSigningKeys.read(peer)),
    };
    const short = { peer: shortId(peer) };
    const found = await pqPrekey.peerEk(bundle.pq_signed_prekey, keys, (event, fields) =>
      log("crypto", event, { ...short, ...fields }),
    );
    if (found) this.#keepPeerPq(peer, found);
    else if (this.peerPqKeys.has(peer)) log("security", "pq_downgrade", short);
    this.app.sealing.learnPeerSeal(peer, bundle, found);
    return found;
  }

  /** Whether this peer must not be written to without a post-quantum prekey. */
  async pqPinHolds(peer: string): Promise<boolean> {
    return this.pqPinnedPeers.has(peer) && (await pqKat.run()).ok;
  }

  refusePqDowngrade(peer: string): void {
    this.app.log("security", "pq_downgrade_refused", { peer: shortId(peer) });
    if (this.#pqDowngradeNoticed.has(peer)) return;
    this.#pqDowngradeNoticed.add(peer);
    this.notice(peer, "pqDowngradeRefused");
  }

  spkMustBeSigned(peer: string, bundle: KeyBundle): boolean {
    return Boolean(this.peerSigningKeys.get(peer) || bundle.signing_key);
  }

  isVerified(peer: string | undefined): boolean {
    return peer !== undefined && this.app.contacts.verifiedPeers.has(peer);
  }

  /** The 60 digits that both people see; nothing while the peer's key isn't known. */
  async computeSafetyNumber(peer: string | undefined): Promise<string | undefined> {
    const { identity, relayAccountId, rows } = this.app;
    if (!identity || peer === undefined || !rows.isOpen) return undefined;
    if (!this.peerIdKeys.has(peer)) await this.#fetchIdKey(peer);
    const key = this.peerIdKeys.get(peer);
    if (key === undefined) return undefined;
    const pqKey = readBase64(await this.peerPqSigningKeys.read(peer));
    return safetyNumber.compute(
      {
        id: relayAccountId ?? identity.fingerprint,
        key: identity.identityPub,
        pqKey: pqKey && (await this.myPqSigPub(identity)),
      },
      { id: peer, key: fromBase64(key), pqKey },
    );
  }

  async #fetchIdKey(peer: string): Promise<void> {
    if (!this.app.settings.connectedMode) return;
    await this.app.peerDevices.bundles.get(peer).catch(() => {});
  }

  /** Looks whether a body is what its sender committed to. It is taken either way, and the log says so. */
  verifyFranking(peer: string, body: string): void {
    const holds = frank.holds(body);
    if (holds === undefined || (holds && this.#frankOkLogged.has(peer))) return;
    if (holds) this.#frankOkLogged.add(peer);
    this.app.log("security", holds ? "frank_ok" : "frank_bad", { from: shortId(peer) });
  }

  publishPqPrekey(): Promise<void> {
    return this.#own.publish();
  }

  depublishPqPrekey(): Promise<void> {
    return this.#own.withdraw();
  }

  /** This account's ML-DSA-65 key, with which it signs. */
  myPqSigPub(identity: VelmuraIdentity): Promise<Uint8Array | undefined> {
    return this.#own.pqSigningKey(identity);
  }

  async #learnPeerPqSigningKey(peer: string, key: string | undefined): Promise<void> {
    const { contacts, log, peerMoves, rows } = this.app;
    if (!key) return;
    if (this.peerPqSigningKeys.has(peer)) {
      const isOther = key !== (await this.peerPqSigningKeys.read(peer));
      if (isOther) {
        log("security", "pqsignkey_change", { from: shortId(peer) });
        peerMoves.look(peer);
      }
      return;
    }
    if (key.length < pqKeyLength.least || key.length > pqKeyLength.most) return;
    rows.peerPqSigningKeys.set(peer, key);
    log("crypto", "pq_peer_auth", { peer: shortId(peer) });
    if (!contacts.isOfficial(peer)) this.app.aside("verified_clear_fail", this.#askToCompareAgain(peer));
  }

  /** The safety number has the new key in it, so what was compared is no longer what is shown. */
  async #askToCompareAgain(peer: string): Promise<void> {
    if (!this.isVerified(peer) || !(await pqKat.run()).ok || !this.#clearVerified(peer)) return;
    this.notice(peer, "compareAgain");
    this.app.log("security", "verified_cleared_pq", { peer: shortId(peer) });
  }

  #keepPeerPq(peer: string, found: PeerPq): void {
    const { log, rows } = this.app;
    const short = { peer: shortId(peer) };
    if (!this.peerPqKeys.has(peer)) log("crypto", "pq_peer_ok", short);
    this.#pqKeys.set(peer, found);
    if (!this.peerPqSigningKeys.has(peer) || this.pqPinnedPeers.has(peer)) return;
    rows.peerPqPinned.set(peer, true);
    log("crypto", "pq_pinned", short);
  }

  /** Gives whether the peer was verified until now. */
  #clearVerified(peer: string): boolean {
    if (!this.isVerified(peer)) return false;
    this.app.contacts.setVerified(peer, false);
    return true;
  }

  /**
   * Writes it into the chat with the peer; false when there is none that is open. It is noted beside the keys that it is about,
   * so that it is told later if the lock or the end comes first.
   */
  notice(peer: string, kind: KeyNotice): boolean {
    const { clock, rows, storeBoot } = this.app;
    rows.keyNoticesDue.set(peer, new Map(rows.keyNoticesDue.get(peer)).set(kind, clock.now()));
    return storeBoot.isOpen && this.#tell(peer, kind);
  }

  /** The end may also have come just after it was written. */
  async #tellLate(peer: string, kind: KeyNotice, since: number): Promise<void> {
    const { contact } = this.app.conversations.byAccount(peer) ?? {};
    const later = contact ? await this.app.messageStore.loadMessagesFrom(contact.id, since, true) : [];
    if (later.some(({ system, text }) => system && isNotice(kind, text))) this.#hasTold(peer, kind);
    else this.#tell(peer, kind);
  }

  #tell(peer: string, kind: KeyNotice): boolean {
    const conversation = this.app.conversations.byAccount(peer);
    if (!conversation) this.#hasTold(peer, kind);
    else this.app.aside("notice_fail", this.#tellIn(conversation, peer, kind));
    return conversation !== undefined;
  }

  async #tellIn(conversation: Conversation, peer: string, kind: KeyNotice): Promise<void> {
    const telling = this.app.outgoing.storeSystemNotice(
      conversation,
      keyNotices[kind](asWritten(this.app.contacts.plainName(conversation.contact))),
    );
    this.app.changed();
    await telling;
    this.#hasTold(peer, kind);
  }

  #hasTold(peer: string, kind: KeyNotice): void {
    const { keyNoticesDue } = this.app.rows;
    const left = new Map(keyNoticesDue.get(peer));
    left.delete(kind);
    keyNoticesDue.set(peer, left.size > 0 ? left : undefined);
  }
}
