import type { AppState } from "#core/hall.ts";
import { deviceCertMsg } from "#crypto/devices/device-cert.ts";
import { deviceTrust, type SignedCert } from "#crypto/devices/device-trust.ts";
import type { VelmuraIdentity } from "#crypto/identity/identity.ts";
import { toBase64 } from "#crypto/primitives/encoding.ts";
import { sessionCrossing } from "#crypto/sessions/crossed-session.ts";
import type { Envelope } from "#crypto/sessions/envelope.ts";
import type { RatchetSession } from "#crypto/sessions/session.ts";
import { respond } from "#crypto/sessions/session-start.ts";
import { respondV2 } from "#crypto/sessions/session-start-v2.ts";
import { errorText, shortId } from "#platform/log-text.ts";
import type { DeviceSessionRepair } from "./device-session-repair.ts";

/** What the first envelope of a session held, or why it isn't taken. */
export type Answer =
  | { plaintext: Uint8Array; session: RatchetSession; why?: undefined }
  | { why: "later" | "refused" | "uncertified" | "failed" };

/** The first envelope of a session that a peer began, or one device of that peer. */
export interface FirstEnvelope {
  readonly peer: string;
  readonly device: string | undefined;
  readonly address: string;
  readonly envelope: Envelope;
}

const pqFaults = ["pq_unavailable", "pq_ct_size", "pq_downgrade"];
/** Whoever is refused for one of these isn't asked to begin anew. */
const untrusted = ["v2_untrusted", "v2_cert_dik", "v2_sdev", "v2_cert"];

/** Answers the sessions that peers begin, and settles which one stays when both sides did. */
export class SessionAnswers {
  constructor(
    private readonly app: AppState,
    private readonly repair: DeviceSessionRepair,
  ) {}

  answer(identity: VelmuraIdentity, first: FirstEnvelope): Promise<Answer> {
    return first.envelope.prekeyVersion === 2 ? this.#respondV2(first) : this.#respond(identity, first);
  }

  /** The peer wrote with its account's identity key. */
  async #respond(identity: VelmuraIdentity, { peer, device, envelope }: FirstEnvelope): Promise<Answer> {
    const { log, peerKeys, sessions } = this.app;
    const from = { from: shortId(peer) };
    const why = await this.#doubt(identity, peer, envelope.prekeyIk);
    if (why) {
      log("security", "sender_key_refused", { ...from, why });
      return { why };
    }
    const verdict = sessions.certified.judge(peer, device, { x3dhVersion: 1, originEk: envelope.prekeyEk });
    if (verdict !== "yes") {
      log("security", "uncertified_session", { ...from, verdict });
      return { why: verdict === "no" ? "uncertified" : verdict };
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
    const { contacts, peerDevices, peerKeys, program, relayAccountId } = this.app;
    if (contacts.isOfficial(peer)) return ik === program.build.official.identityKey ? undefined : "refused";
    const own = peer === relayAccountId;
    if (ik === (own ? toBase64(identity.identityPub) : peerKeys.peerIdKeys.get(peer))) return undefined;
    if (!ik) return "refused";
    const published = await peerDevices.senderChecks.checkIdKey(peer, ik);
    if (published === "no") return "refused";
    // Another device of this account may have moved to new words already, and this one hasn't.
    if (own) return "later";
    if (!peerKeys.admitsIdKey(peer, ik)) return "refused";
    return published === "yes" ? undefined : "later";
  }

  /** The peer's device wrote with a key of its own, and shows the certificate that its account gave it. */
  async #respondV2({ peer, device, address, envelope }: FirstEnvelope): Promise<Answer> {
    const { devices, log, newWords, peerKeys } = this.app;
    const from = { from: shortId(peer) };
    const own = device === undefined ? undefined : await devices.myV2Keys();
    if (!own) {
      log("security", "x3v2_refused", { ...from, why: device === undefined ? "no_sdev" : "keys" });
      return { why: "failed" };
    }
    let verdict: string | undefined;
    try {
      const keys = {
        certHashes: await devices.ownCertHashes(),
        identity: own.dik,
        signed: own.dspk,
        kemSecret: own.dkemSecret,
      };
      const answer = await respondV2(keys, envelope, async (cert) => {
        verdict = await this.#judge(peer, cert);
        // The relay names this very certificate, for which the peer hasn't signed with the key that it names.
        const parts = verdict === "cert_sig" && deviceCertMsg.parseCert(String(cert.msg));
        if (parts) this.app.aside("signkey_check_fail", peerKeys.judgeSigningKey(peer, cert, parts));
        return verdict === undefined;
      });
      log("crypto", "x3v2_in", from);
      return answer;
    } catch (error) {
      if (verdict === "later") return { why: "later" };
      const reason = error instanceof Error ? error.message : "";
      // With the account's new keys comes a new certificate, and peers may know that before this device does.
      if (reason === "v2_rch" && (newWords.hasJustMoved || (await newWords.waitsForKeys())))
        return { why: "later" };
      if (untrusted.includes(reason)) this.repair.noteUntrusted(address);
      const code = /^\w+$/.test(reason) ? reason : shortId(reason);
      const why = code === "v2_untrusted" ? `dl_${verdict}` : code;
      log("security", "x3v2_refused", { ...from, why });
      return { why: "failed" };
    }
  }

  /** Why a certificate isn't trusted, or "later". The device may be newer than the list that is known here. */
  async #judge(peer: string, cert: SignedCert): Promise<string | undefined> {
    const { clock, connection, peerDevices, relayAccountId, sessions } = this.app;
    const { msg } = cert;
    const parts = typeof msg === "string" ? deviceCertMsg.parseCert(msg) : undefined;
    if (parts?.account !== peer.toLowerCase()) return "account";
    const judgeNow = async () => {
      const keys = await peerDevices.keysOf(peer);
      if (!sessions.certified.isPossible(peer)) return "no_pq_key";
      const leftAt = peerDevices.former.leftAt(peer, parts.deviceId);
      return deviceTrust.judgeCert(cert, {
        account: peer,
        keys,
        pinned: peerDevices.peerDeviceLists.get(peer),
        now: Math.floor(clock.now() / 1000),
        own: peer === relayAccountId,
        leftAt: leftAt && Math.floor(leftAt / 1000),
      });
    };
    const claim = { name: String(msg), holds: async () => (await judgeNow()) === undefined };
    const verdict = await peerDevices.senderChecks.check(peer, claim);
    if (verdict === "yes") return undefined;
    const why = verdict === "no" ? await judgeNow() : verdict;
    return why === "expired" && connection.isClockFarAhead ? "later" : why;
  }

  /** Whether this side keeps the session that it has, although the peer began one as well. */
  keepsMine(
    { peer, device, envelope }: FirstEnvelope,
    live: RatchetSession | undefined,
    plaintext: Uint8Array,
  ): boolean {
    const { clock, devices, log, relayAccountId } = this.app;
    if (!live || !relayAccountId) return false;
    const own = relayAccountId.toLowerCase();
    const theirs = peer.toLowerCase();
    const kept = sessionCrossing.keepsMine({
      mine: live,
      myAddress: device === undefined ? own : devices.deviceId ? `${own}|${devices.deviceId}` : "",
      theirAddress: device === undefined ? theirs : `${theirs}|${device}`,
      version: envelope.prekeyVersion,
      pq: envelope.prekeyHasPq,
      rekey: sessionCrossing.rekeyOf(plaintext),
      now: clock.now(),
    });
    if (live.unanswered) {
      log("crypto", "session_crossed", { peer: shortId(peer), kept: kept ? "mine" : "theirs" });
    }
    return kept;
  }
}
