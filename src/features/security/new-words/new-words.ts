import { day, minute } from "#core/durations.ts";
import { Family } from "#core/family.ts";
import { asInteger, asText, readTime } from "#core/json.ts";
import { Rounds } from "#core/serial.ts";
import { VelmuraIdentity } from "#crypto/identity/identity.ts";
import { pinVerifier } from "#crypto/identity/identity-codes.ts";
import { type RotationLane, rotationStatement } from "#crypto/identity/rotation.ts";
import { toBase64 } from "#crypto/primitives/encoding.ts";
import { isRefusal, RelayUnauthorized } from "#net/api/relay-errors.ts";
import type { Timer } from "#platform/clock.ts";
import { errorText } from "#platform/log-text.ts";
import { plainWhen } from "#ui/language/time-labels.ts";
import { cancelRotation, requestRotation, vetoRotation } from "./ask-rotation.ts";
import { carryOutRotation } from "./carry-out.ts";
import type { RotationNews } from "./rotation-news.ts";
import { type RotationOutcome, readRotationOutcome } from "./rotation-outcome.ts";
import {
  adoptRotation,
  keepRotationRecord,
  type PendingRotation,
  type RotationRecord,
  readPending,
  readRotationRecord,
} from "./rotation-record.ts";
import { followOwnChain, keysOf } from "./take-keys.ts";
import { enterFormerWords, enterNewWords, hasMovedTo } from "./typed-words.ts";

/** A device that has been in the account for so long may vouch for a move, which is quicker then. */
const trustedAfter = 3 * day;
/** The device that has moved the account usually sends the new keys at once. */
const leftBehindAfter = 10 * minute;
/** A request that nobody has answered for so long never reached the relay. */
const lostAfter = 10 * minute;
/** The other devices wait, and the next refresh may be hours away. */
const carryPause = 30_000;

/** Moves the account to new recovery words. Until the relay completes that, any other device of the account can stop it. */
export class NewWords extends Family {
  /** The move that the relay holds now. */
  rotationPending: PendingRotation | undefined;
  /** Two requests have competed, and nobody may ask before that. */
  rotationLockedUntil: number | undefined;
  /** Why this device's own move was stopped. */
  rotationStoppedText: string | undefined;
  /** The relay has told of its state since the start. */
  rotationStatusSeen = false;
  /** How often the account has moved. */
  #moves = 0;
  /** What a move that is complete has left to see to. */
  news: RotationOutcome | undefined;
  #ackedId: string | undefined;
  #cancelledId: string | undefined;
  /** The connection since which the relay was asked whether the keys here are still the account's. */
  #checkedOn: unknown;
  #movedOn: unknown;
  /** The sign-in that takes typed words into use was tried since the start. */
  #finishTried = false;
  #wordsPutOff = false;
  readonly #carrying = new Rounds(() => this.#carryOut());
  #nextCarrying: Timer | undefined;

  override async load(): Promise<void> {
    this.#moves = await this.app.secureStore.identityEpoch.read();
    const news = readRotationOutcome(await this.app.secureStore.rotationNews.read());
    // Until this device's own move is complete here, the relay alone knows of it.
    if (news?.outdatedSince !== undefined || !(await this.rotationRecord())) this.news = news;
    if (this.keysOutdated && this.app.identity?.isHolder) this.app.devices.noteWordsRetired();
  }

  override accountForgotten(): void {
    this.#moves = 0;
    this.news = undefined;
    this.rotationPending = undefined;
    this.rotationLockedUntil = undefined;
    this.rotationStoppedText = undefined;
  }

  /** Another device has moved the account, and this one has yet to get the new keys. */
  get keysOutdated(): boolean {
    return this.news?.outdatedSince !== undefined;
  }

  /** Whether this device has waited for the new keys for so long that the device which should send them may be lost, and the user is to know. */
  get isLeftBehind(): boolean {
    if (this.#wordsPutOff) return false;
    return this.app.clock.now() - (this.news?.outdatedSince ?? Number.POSITIVE_INFINITY) >= leftBehindAfter;
  }

  /** Until the next start, only the card in the settings asks for the new words. */
  putOffWords(): void {
    this.#wordsPutOff = true;
    this.app.changed();
  }

  /** Kept at once: after a restart, what comes for the new keys must still wait for them. */
  async noteOutdated(): Promise<void> {
    const since = { arrived: undefined, outdatedSince: this.app.clock.now() };
    if (!this.keysOutdated) await this.#keepNews({ ...this.news, ...since });
    if (this.app.identity?.isHolder) this.app.devices.noteWordsRetired();
  }

  /**
   * Whether what doesn't open may be for keys that this device is about to get. Each move ends all connections, so the relay
   * is asked once on each.
   */
  async waitsForKeys(): Promise<boolean> {
    const { devices, relayChannel } = this.app;
    if (!this.keysOutdated && !devices.wordsRetired && this.#checkedOn !== relayChannel)
      await this.refreshRotation();
    // Between two connections, what the last one brought is still being opened.
    const wasAsked = this.app.relayChannel !== undefined && this.#checkedOn === this.app.relayChannel;
    return this.keysOutdated || devices.wordsRetired || !wasAsked;
  }

  newWordsForRotation(): string[] {
    return VelmuraIdentity.generate().words;
  }

  /** How long a move from this device has to wait. */
  get rotationLaneHere(): RotationLane {
    const { clock, devices } = this.app;
    const here = devices.ownDevices.find(({ device_id }) => device_id === devices.deviceId);
    const addedAt = readTime(here?.added_at);
    return addedAt !== undefined && clock.now() - addedAt >= trustedAfter ? "fast" : "slow";
  }

  get rotationMine(): boolean {
    const { deviceId } = this.app.devices;
    return deviceId !== undefined && this.rotationPending?.device === deviceId;
  }

  /** The user has said that it was them. */
  get rotationAcked(): boolean {
    return this.rotationPending !== undefined && this.rotationPending.id === this.#ackedId;
  }

  ackRotation(): void {
    this.#ackedId = this.rotationPending?.id;
    this.app.changed();
  }

  /** Whether new keys have come on this connection. */
  get hasJustMoved(): boolean {
    return this.#movedOn !== undefined && this.#movedOn === this.app.relayChannel;
  }

  async noteFinished(): Promise<void> {
    this.#movedOn = this.app.relayChannel;
    // The account may have moved on from these keys, too.
    this.#checkedOn = undefined;
    this.rotationPending = undefined;
    this.rotationStoppedText = undefined;
    this.news = readRotationOutcome(await this.app.secureStore.rotationNews.read());
    this.app.changed();
  }

  /** The new keys are here. What the user is to be told of that may be noted already. */
  async #endWait(): Promise<void> {
    const news = readRotationOutcome(await this.app.secureStore.rotationNews.read());
    await this.#keepNews(news?.outdatedSince === undefined ? news : undefined);
  }

  /** All that the card tells. */
  get rotationNews(): RotationNews {
    const { news, rotationPending: pending } = this;
    return {
      ...(news?.arrived && {
        arrived: true,
        backupsEnded: this.app.backups.places.placesOn.length > 0,
        passkeyStale: news.passkey,
        trustedTaken: news.trustees,
      }),
      ...(this.keysOutdated && { outdated: true }),
      ...(news &&
        !news.arrived &&
        !this.keysOutdated && {
          done: {
            passkeyStale: news.passkey === true,
            trustedTaken: news.trustees === true,
            webSignInOff: news.webSignIn === true,
          },
        }),
      stopped: this.rotationStoppedText,
      pending: pending && {
        mine: this.rotationMine,
        acked: this.rotationAcked,
        commitAt: pending.commitAt ?? 0,
      },
      lockedUntil: this.rotationLockedUntil,
    };
  }

  /** Puts away what the card shows first. */
  async dismissNews(): Promise<void> {
    if (!this.news) return this.dismissRotationStopped();
    await this.#keepNews(undefined);
  }

  /** The user has typed the new words on a device that had only been sent their keys, and can see there to what the move has left. */
  async noteTyped(): Promise<void> {
    const { news } = this;
    const isLeft = news?.passkey || news?.trustees;
    if (news?.arrived) await this.#keepNews(isLeft ? { ...news, arrived: undefined } : undefined);
  }

  /** Gives why it didn't work. */
  async updatePasskey(): Promise<string | undefined> {
    const problem = await this.app.recovery.passkey.resealPasskeyWords();
    if (!problem && this.news) await this.#keepNews({ ...this.news, passkey: false });
    return problem;
  }

  async #keepNews(news: RotationOutcome | undefined): Promise<void> {
    await this.app.secureStore.rotationNews.save(news && JSON.stringify(news));
    this.news = news;
    this.app.changed();
  }

  /** Hands out the new keys. Called after each refresh of the devices, for as long as something is owed. */
  async carryOut(): Promise<void> {
    if (await this.app.secureStore.rotationKeysOwed.read()) await this.#carrying.run();
  }

  async #carryOut(): Promise<void> {
    this.#nextCarrying?.stop();
    if ((await carryOutRotation(this.app)) === "again")
      this.#nextCarrying = this.app.clock.after(carryPause, () => this.carryOut());
  }

  dismissRotationStopped(): void {
    this.rotationStoppedText = undefined;
    this.app.securityAlerts.settle(({ kind }) => kind === "rotation_voided");
    this.app.changed();
  }

  async rotationRecord(): Promise<RotationRecord | undefined> {
    return readRotationRecord(await this.app.secureStore.rotationPending.read());
  }

  /** Asks the relay for the move. Gives why it didn't work. */
  requestRotation(words: readonly string[], pin: string, how?: { usePasskey?: boolean }) {
    return requestRotation(this.app, words, pin, how);
  }

  /** Call it before the relay hears of a new PIN: the move for which this device waits is to bring it. */
  async preparePin(verifier: string, pin: string): Promise<void> {
    const record = await this.rotationRecord();
    // Typed words belong to a move that is complete.
    if (!record?.verifier) return;
    const { jobs } = this.app.program.platform;
    const next = await pinVerifier(VelmuraIdentity.fromMnemonic(record.mnemonic), pin, jobs);
    await keepRotationRecord(this.app, { ...record, pins: { ...record.pins, [verifier]: next } });
  }

  /** A PIN that was prepared, as the new words make it. */
  async pinWithNewWords(verifier: string): Promise<string | undefined> {
    return (await this.rotationRecord())?.pins?.[verifier];
  }

  /** The relay has taken it, also for the move. */
  async notePinTaken(verifier: string): Promise<void> {
    const record = await this.rotationRecord();
    const next = record?.pins?.[verifier];
    if (next) await keepRotationRecord(this.app, { ...record, verifier: next });
  }

  /** Takes this device's own request back. Gives why it didn't work. */
  cancelRotation(): Promise<string | undefined> {
    // Only the answer may get lost.
    this.#cancelledId = this.rotationPending?.id;
    return cancelRotation(this.app);
  }

  /** Stops a move that another device has asked for. Gives why it didn't work. */
  vetoRotation(pin: string): Promise<string | undefined> {
    return vetoRotation(this.app, pin);
  }

  /** What the relay holds since this device has asked it for a move, or has stopped one. */
  notePending(pending: PendingRotation | undefined): void {
    this.rotationPending = pending;
    if (pending) this.rotationStoppedText = undefined;
    this.app.changed();
  }

  /** Whether the account has moved to these words from the keys that are here. */
  hasMovedTo(typed: string): Promise<boolean> {
    return hasMovedTo(this.app, typed);
  }

  /** This device has come in after a move, and lacks what opens the backups from before. */
  get lacksFormerWords(): boolean {
    const { formerKeys, identity } = this.app;
    const known = formerKeys.all.filter(({ backups }) => backups.length > 0);
    return identity?.isHolder === true && known.length < this.#moves;
  }

  /** Gives why it didn't work. */
  enterFormerWords(typed: string): Promise<string | undefined> {
    return enterFormerWords(this.app, typed);
  }

  /** On a device that was left behind. Gives why it didn't work. */
  enterNewWords(typed: string): Promise<string | undefined> {
    return enterNewWords(this.app, typed);
  }

  /** Signs in with the new words. A device that the relay still admits has to do so too, since that takes the words of the record into use. */
  async signInWithRecord(): Promise<void> {
    const { connection, secureStore } = this.app;
    this.#finishTried = true;
    await secureStore.token.remove();
    connection.disconnect();
    await connection.connectChannel();
  }

  /** Learns what the relay holds, and what became of this device's own move. */
  async refreshRotation(): Promise<void> {
    const { connection, log, relayChannel, secureStore } = this.app;
    if (!(await secureStore.token.read())) return;
    try {
      await this.#refresh();
      this.#checkedOn = relayChannel;
    } catch (error) {
      // An older relay knows no moves.
      if (isRefusal(error)) this.#checkedOn = relayChannel;
      if (!(error instanceof RelayUnauthorized))
        return log("security", "rotation_status_fail", { e: errorText(error) });
      // The move is complete: signing in finishes it here.
      if (await this.rotationRecord()) await connection.connectChannel();
    }
  }

  async #refresh(): Promise<void> {
    const { clock, log, relay, secureStore } = this.app;
    const before = await this.rotationRecord();
    const status = await relay.rotationStatus();
    this.rotationStatusSeen = true;
    const seq = asInteger(status.seq) ?? 0;
    this.#moves = seq;
    const isCurrent = await this.#hasKeysOf(seq);
    if (isCurrent === false) await this.noteOutdated();
    else if (isCurrent && this.keysOutdated) await this.#endWait();
    this.rotationPending = readPending(status.pending);
    this.rotationLockedUntil = readTime(status.locked_until);
    const record = await this.rotationRecord();
    const pending = this.rotationPending;
    // The relay hasn't taken it back.
    if (pending && pending.id === this.#cancelledId) this.#cancelledId = undefined;
    if (!record) {
      if (pending && this.rotationMine) {
        // Nobody has its words any more.
        log("security", "rotation_orphan_cancel");
        this.app.aside("rotation_cancel_fail", this.cancelRotation());
      }
    } else if (this.keysOutdated && record.seq === seq) {
      // The user has typed the new words, and the sign-in that takes them into use was cut off.
      if (!this.#finishTried) this.app.aside("rotation_finish_fail", this.signInWithRecord());
    } else if (pending && (record.id ?? (this.rotationMine && pending.id)) === pending.id) {
      if (!record.id) await adoptRotation(this.app, record, pending);
    } else if (record.at !== before?.at || record.id !== before.id) {
      // The move was asked for after the relay had answered, and that answer says nothing about it.
    } else if (record.seq === seq + 1 && (record.id || clock.now() - record.at > lostAfter)) {
      await secureStore.rotationPending.remove();
      this.rotationStoppedText = await this.#whyStopped(record);
      log("security", "rotation_stopped");
    }
    this.app.changed();
  }

  /** Nothing for a move that the user has taken back. */
  async #whyStopped({ id, pins }: RotationRecord): Promise<string | undefined> {
    if (this.rotationLockedUntil !== undefined)
      return `Your move to new recovery words was stopped: another request competed with it. Moving is locked until ${plainWhen(this.rotationLockedUntil)}.`;
    // The user was told that the move may have been done.
    if (id === undefined)
      return "Your move to new recovery words did not reach the relay. Your 12 words stay as they are until you start it again.";
    if (id === this.#cancelledId) return undefined;
    // The relay ends a move with each PIN that wasn't prepared for it, since the old one would come back.
    if (!pins?.[(await this.app.accountPin.knownVerifier()) ?? ""])
      return "Your move to new recovery words was stopped, since your Velmura PIN was changed. Your 12 words stay as they are until you start it again.";
    return "Your move to new recovery words was stopped from another of your devices. Your 12 words stay as they are.";
  }

  /**
   * Whether the keys here are those that the account has after so many moves. A device may also have joined since. The relay
   * can't claim a move: the keys here must have signed for others. Nothing when that can't be told.
   */
  async #hasKeysOf(seq: number): Promise<boolean | undefined> {
    const { identity, log, ownRelay, relayAccountId, secureStore } = this.app;
    if (!identity || !relayAccountId) return undefined;
    const known = await secureStore.identityEpoch.read();
    if (seq === known) return true;
    // No move is ever undone.
    if (seq < known) return undefined;
    const chain = await ownRelay.rotationChain(relayAccountId);
    const last = chain.at(-1) ?? {};
    const fields = rotationStatement.parse(asText(last.msg) ?? "");
    const isHere = fields?.seq === seq && fields.newSigningKey === toBase64(identity.signingPub);
    if (!isHere || !rotationStatement.verify(last)) {
      const end = followOwnChain(chain, relayAccountId.toLowerCase(), seq, keysOf(identity));
      if (typeof end === "string") {
        log("security", "rotation_chain_refused", { why: end });
        return undefined;
      }
      // The new keys may have come while the relay was asked.
      return seq === (await secureStore.identityEpoch.read());
    }
    await secureStore.identityEpoch.save(seq);
    // This device's certificate doesn't name the move yet, and the others would take it for a linked one.
    this.app.aside("device_record", this.app.devices.registerAgain());
    return true;
  }
}
