import { minute } from "#core/durations.ts";
import { Family } from "#core/family.ts";
import { asText, readJsonObject } from "#core/json.ts";
import { OncePer } from "#core/once-per.ts";
import { orNone } from "#core/or-none.ts";
import { fromUtf8 } from "#crypto/primitives/encoding.ts";
import { RelayBusy } from "#net/api/relay-errors.ts";
import { errorText, shortId } from "#platform/log-text.ts";
import { PlatformError } from "#platform/platform.ts";
import { isMember } from "#records/group.ts";
import { bodyBytes } from "../../sending/wire-body.ts";
import { judgeMove } from "./judge-move.ts";
import { applyRotationChain, type RotationEntry } from "./rotation-chain.ts";

/** How often a peer's statements are asked for, unless there is a sure sign of a move. */
const checkPause = minute;

/**
 * Follows peers who move to new recovery words. The relay has their statements, each signed with the old and the new
 * keys: those lead from the keys that are known here to the new ones, and nothing else does.
 */
export class PeerMoves extends Family {
  readonly #underWay = new Map<string, Promise<number>>();
  readonly #checks = new OncePer(this.app.clock, checkPause);
  /** How often this account has moved. */
  #identityEpochHere = 0;

  override load(): Promise<void> {
    return this.#readEpoch();
  }

  override joined(): Promise<void> {
    return this.#readEpoch();
  }

  override identityReplaced(): Promise<void> {
    return this.#readEpoch();
  }

  override storeOpened(): void {
    for (const [peer, { frozen, owed }] of [...this.app.rows.peerRotations.all]) {
      if (owed) this.#beginAnew(peer);
      if (frozen) this.tellFrozen(peer);
    }
  }

  /** Whether two different moves were seen for one step, so that nobody can tell whose keys are right. Nothing is sent there. */
  rotationFrozen(peer: string): boolean {
    return this.app.rows.peerRotations.get(peer)?.frozen === true;
  }

  /** Says in the chat with them why nothing leaves, once: it may have begun since the moves were seen. */
  tellFrozen(peer: string): void {
    const { conversations, peerKeys, rows } = this.app;
    const chat = conversations.byAccount(peer)?.contact.id;
    const rotation = rows.peerRotations.get(peer);
    if (chat === undefined || rotation?.toldIn === chat) return;
    rows.peerRotations.set(peer, { ...rotation, toldIn: chat });
    peerKeys.notice(peer, "twoMoves");
  }

  /** Gives how many moves were taken: none when the relay doesn't answer. */
  maybeApplyRotation(peer: string, options?: { force: boolean }): Promise<number> {
    return this.follow(peer, options).catch(() => 0);
  }

  /**
   * Takes a peer's moves to new words, and fails when the relay doesn't answer: then nobody can tell whether they have moved. Whoever comes
   * while the relay is being asked shares the answer.
   */
  follow(peer: string, { force = false } = {}): Promise<number> {
    const { contacts, quiet, relayAccountId, rows } = this.app;
    const isFutile = peer === relayAccountId || contacts.isOfficial(peer) || this.rotationFrozen(peer);
    if (isFutile || quiet.decoyActive || !rows.isOpen) return Promise.resolve(0);
    const running = this.#underWay.get(peer);
    if (running) return running;
    if (!force && !this.#checks.isDue(peer)) return Promise.resolve(0);
    this.#checks.note(peer);
    const check = this.#check(peer).finally(() => this.#underWay.delete(peer));
    this.#underWay.set(peer, check);
    return check;
  }

  /** For a sign of a move that came with something else, which doesn't wait for this. */
  look(peer: string, options?: { force: boolean }): void {
    this.app.aside("rot_check_fail", this.maybeApplyRotation(peer, options));
  }

  /** A message's body says how often its writer has moved. */
  notePeerEpoch(peer: string, told: number | undefined): void {
    if (told !== undefined && told > (this.app.rows.peerRotations.get(peer)?.seq ?? 0)) this.look(peer);
  }

  /** The body with the number of this account's moves, so that peers who missed one look for it. */
  withRotHint(peer: string, body: Uint8Array, skip: boolean): Uint8Array {
    const rots = this.#identityEpochHere;
    if (rots <= 0 || skip || peer === this.app.relayAccountId) return body;
    const fields = orNone(() => readJsonObject(fromUtf8(body)));
    return !fields || "rots" in fields || "v" in fields ? body : bodyBytes({ ...fields, rots });
  }

  async #readEpoch(): Promise<void> {
    this.#identityEpochHere = await this.app.secureStore.identityEpoch.read();
  }

  async #check(peer: string): Promise<number> {
    const { ended, log, relay } = this.app;
    try {
      const chain = await relay.rotationChain(peer);
      if (chain.length === 0) return 0;
      return await applyRotationChain(this.app, peer, chain, {
        check: (step) => this.#judge(peer, step),
        apply: (step, trust) => this.#apply(peer, step, trust),
        freeze: (seq) => this.#freeze(peer, seq),
      });
    } catch (error) {
      if (!ended.aborted) log("security", "rot_check_fail", { peer: shortId(peer), e: errorText(error) });
      if (error instanceof PlatformError || error instanceof RelayBusy) throw error;
      return 0;
    }
  }

  async #judge(peer: string, step: RotationEntry): Promise<string | undefined> {
    const { log, peerDevices, peerKeys, rows } = this.app;
    const { deviceId, seq } = step.fields;
    const revoked = peerDevices.signedListOf(peer)?.revoked;
    const verdict = judgeMove(step, {
      account: peer,
      signingKey: peerKeys.peerSigningKeys.get(peer),
      identityKey: peerKeys.peerIdKeys.get(peer),
      pqSigningKey: await peerKeys.peerPqSigningKeys.read(peer),
      rotation: rows.peerRotations.get(peer) ?? {},
      device: revoked?.has(deviceId) ? undefined : peerDevices.peerDevSeen.get(peer)?.get(deviceId),
    });
    if ("trust" in verdict) return verdict.trust;
    log("security", "rot_refused", { peer: shortId(peer), seq, why: verdict.why });
    return undefined;
  }

  /** The keys and the note of the move change in one turn, and so reach the disk together. */
  async #apply(peer: string, { entry, fields, hash }: RotationEntry, trust: string): Promise<void> {
    const { log, outbox, peerDevices, peerKeys, rows, sealing } = this.app;
    const { lane, newIdentityKey, newPqHash, newSigningKey, seq } = fields;
    const { seen } = rows.peerRotations.get(peer) ?? {};
    rows.peerRotations.set(peer, { seq, prev: hash, seen: { ...seen, [seq]: hash }, v: trust, owed: true });
    peerKeys.peerMoved(peer, {
      identity: newIdentityKey,
      signing: newSigningKey,
      pqSigning: newPqHash === "-" ? undefined : asText(entry.new_pq_sk),
    });
    peerDevices.peerMoved(peer);
    sealing.peerMoved(peer);
    const notice = trust === "green" ? "movedAndVouched" : "moved";
    peerKeys.notice(peer, notice);
    log("security", "rot_applied", { peer: shortId(peer), seq, lane, v: trust });
    await rows.saved();
    this.#beginAnew(peer);
    this.app.aside("peer_bundles_fail", peerDevices.lookUpAnew(peer));
    outbox.wake();
    this.app.changed();
  }

  /** Begins the sessions with a peer anew. Nobody waits for it: whoever has asked may stand in the queue of such a session. */
  #beginAnew(peer: string): void {
    this.app.aside("session_forget_fail", this.#endSessions(peer));
  }

  /** Whoever has the old words could read on in them. What a closed history or a crash leaves is done when it opens. */
  async #endSessions(peer: string): Promise<void> {
    const { groups, rows, sessions, storeBoot } = this.app;
    if (!storeBoot.isOpen) return;
    await Promise.all([
      sessions.retirePeer(peer),
      groups.ownChains.gkRekeyGroups((group) => isMember(group, peer)),
    ]);
    const { owed: _, ...rotation } = rows.peerRotations.get(peer) ?? {};
    rows.peerRotations.set(peer, rotation);
  }

  async #freeze(peer: string, seq: number): Promise<void> {
    const { log, rows } = this.app;
    rows.peerRotations.set(peer, { ...rows.peerRotations.get(peer), frozen: true });
    log("security", "rot_frozen", { peer: shortId(peer), seq });
    this.tellFrozen(peer);
    await rows.saved();
    this.app.changed();
  }
}
