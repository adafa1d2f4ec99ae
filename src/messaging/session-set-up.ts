import type { AppState } from "../app/app-state.ts";
import { sessionCrossing } from "../crypto/crossed-session.ts";
import { fromBase64, readBase64, toBase64 } from "../crypto/encoding.ts";
import type { Envelope } from "../crypto/envelope.ts";
import type { VelmuraIdentity } from "../crypto/identity.ts";
import { pqAuth } from "../crypto/pq-auth.ts";
import { pqKat } from "../crypto/pq-self-test.ts";
import type { RatchetSession } from "../crypto/session.ts";
import { initiate, respond } from "../crypto/session-start.ts";
import type { KeyBundle } from "../net/api/key-calls.ts";
import { AccountGoneException } from "../net/api/relay-errors.ts";
import { errorText, shortId } from "../platform/log-text.ts";

/** What the first envelope of a session held, or why it isn't taken. */
export type Answer =
  | { plaintext: Uint8Array; session: RatchetSession; why?: undefined }
  | { why: "later" | "refused" | "failed" };

/** Which side a first envelope comes from, and the session that this side has with it already. */
export interface Meeting {
  readonly peer: string;
  readonly device: string | undefined;
  readonly live: RatchetSession | undefined;
}

/** What a peer's keys are refused for, and what goes wrong when a first envelope is answered. */
const pqFaults = ["pq_unavailable", "pq_ct_size", "pq_downgrade"] as const;

/** Begins sessions, answers those that peers began, and settles which one stays when both sides did. */
export class SessionSetUp {
  /** Addresses whose session was replaced by a post-quantum one in this run. */
  readonly #pqUpgraded = new Set<string>();

  constructor(private readonly app: AppState) {}

  /** With the keys that the peer's account has published. An upgrade never makes a classical session. */
  async initiateAccountSession(peer: string, { upgrade = false } = {}): Promise<RatchetSession | undefined> {
    const { identity, log, relay } = this.app;
    if (!identity) return undefined;
    try {
      return await this.#initiate(identity, peer, await relay.fetchBundle(peer), upgrade);
    } catch (error) {
      const text = errorText(error);
      if (text.includes("pq_")) log("security", "pq_encaps_fail", { to: shortId(peer), e: text });
      return undefined;
    }
  }

  async #initiate(
    identity: VelmuraIdentity,
    peer: string,
    bundle: KeyBundle,
    upgrade: boolean,
  ): Promise<RatchetSession | undefined> {
    const { clock, contacts, log, peerKeys, program } = this.app;
    const { identity_key: identityKey, one_time_prekey: oneTime, signed_prekey: signed } = bundle;
    if (contacts.isOfficial(peer) && identityKey !== program.build.official.identityKey) {
      log("security", "official_pin_mismatch", { where: "initiate" });
      return undefined;
    }
    if (!signed) return undefined;
    peerKeys.learnPeerSigningKey(peer, bundle.signing_key);
    const pq = await peerKeys.learnPeerPq(peer, bundle);
    if (!pq && (await peerKeys.pqPinHolds(peer))) {
      if (!upgrade) peerKeys.refusePqDowngrade(peer);
      return undefined;
    }
    if (!pq && upgrade) return undefined;
    if (!(await this.#maySignedPrekey(peer, bundle))) return undefined;
    const keys = {
      identity: fromBase64(identityKey ?? ""),
      signed: fromBase64(signed.public_key ?? ""),
      oneTime: oneTime && { id: oneTime.key_id, pub: fromBase64(oneTime.public_key) },
      pq,
    };
    const session = await initiate(identity, keys, clock.now());
    peerKeys.learnPeerIdKey(peer, identityKey);
    return session;
  }

  async #maySignedPrekey(peer: string, bundle: KeyBundle): Promise<boolean> {
    const { log, peerKeys } = this.app;
    const { public_key: spk, signature, pq_signature: pqSignature } = bundle.signed_prekey ?? {};
    const claim = {
      spk: readBase64(spk) ?? new Uint8Array(),
      signature: readBase64(signature),
      pqSignature: readBase64(pqSignature),
    };
    const refusal = await pqAuth.checkSpk(claim, {
      ed: readBase64(peerKeys.peerSigningKeys.get(peer) ?? bundle.signing_key),
      pq: readBase64(peerKeys.peerPqSigningKeys.get(peer)),
    });
    if (!refusal) return true;
    if (refusal === "spk_unverifiable" && !peerKeys.spkMustBeSigned(peer, bundle)) return true;
    log("security", refusal, { peer: shortId(peer) });
    return false;
  }

  /** Answers an envelope that an account sealed with its own identity key. */
  async respond(identity: VelmuraIdentity, peer: string, envelope: Envelope): Promise<Answer> {
    const { log, peerKeys } = this.app;
    const from = { from: shortId(peer) };
    const why = await this.#doubt(identity, peer, envelope.prekeyIk);
    if (why) {
      log("security", "sender_key_refused", { ...from, why });
      return { why };
    }
    try {
      const answer = await respond(identity, envelope);
      peerKeys.learnPeerIdKey(peer, answer.ik);
      return answer;
    } catch (error) {
      const text = errorText(error);
      const fault = pqFaults.find((name) => text.includes(name));
      if (fault) log("security", fault, from);
      else if (envelope.prekeyHasPq) log("security", "pq_root_mismatch", from);
      if (fault === "pq_unavailable") this.app.aside("pq_depublish_fail", peerKeys.depublishPqPrekey());
      return { why: "failed" };
    }
  }

  /**
   * Anybody can write a first envelope in anybody's name, with a key of their own. A key that isn't known yet has to be
   * the one that the peer has published.
   */
  async #doubt(
    identity: VelmuraIdentity,
    peer: string,
    ik: string | undefined,
  ): Promise<"later" | "refused" | undefined> {
    const { contacts, peerKeys, program, relay, relayAccountId } = this.app;
    if (contacts.isOfficial(peer)) return ik === program.build.official.identityKey ? undefined : "refused";
    const own = peer === relayAccountId;
    if (ik === (own ? toBase64(identity.identityPub) : peerKeys.peerIdKeys.get(peer))) return undefined;
    try {
      const published = (await relay.fetchBundle(peer)).identity_key;
      if (ik !== published) return "refused";
      // Another device of this account has moved to new words already, and this one hasn't.
      return own ? "later" : undefined;
    } catch (error) {
      return error instanceof AccountGoneException ? "refused" : "later";
    }
  }

  /** Whether this side keeps the session that it has, although the peer began one as well. */
  keepsMine({ peer, device, live }: Meeting, envelope: Envelope, plaintext: Uint8Array): boolean {
    const { clock, devices, log, relayAccountId } = this.app;
    if (!live || !relayAccountId) return false;
    const [own, theirs] = [relayAccountId.toLowerCase(), peer.toLowerCase()];
    const unanswered = live.unanswered;
    const kept = sessionCrossing.keepsMine({
      mine: live,
      myAddress: device === undefined ? own : devices.deviceId ? `${own}|${devices.deviceId}` : "",
      theirAddress: device === undefined ? theirs : `${theirs}|${device}`,
      version: envelope.prekeyVersion,
      pq: envelope.prekeyHasPq,
      rekey: sessionCrossing.rekeyOf(plaintext),
      now: clock.now(),
    });
    if (unanswered) log("crypto", "session_crossed", { peer: shortId(peer), kept: kept ? "mine" : "theirs" });
    return kept;
  }

  /** Only the side whose id sorts first replaces a session: the other one meets it as a peer's. */
  async pqUpgradeDue(address: string, peer: string, live: RatchetSession, device?: string): Promise<boolean> {
    const { devices, peerKeys, relayAccountId } = this.app;
    if (live.postQuantum || this.#pqUpgraded.has(address) || !peerKeys.pqPinnedPeers.has(peer)) return false;
    const [own, theirs] = peer === relayAccountId ? [devices.deviceId, device] : [relayAccountId, peer];
    if (!own || !theirs || own >= theirs || !(await pqKat.run()).ok) return false;
    this.#pqUpgraded.add(address);
    return true;
  }
}
