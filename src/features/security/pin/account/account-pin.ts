import { Family } from "#core/family.ts";
import { Rounds, Serial } from "#core/serial.ts";
import type { VelmuraIdentity } from "#crypto/identity/identity.ts";
import { pinVerifier } from "#crypto/identity/identity-codes.ts";
import { toBase64, utf8 } from "#crypto/primitives/encoding.ts";
import { sha256 } from "#crypto/primitives/primitives.ts";
import type { RelayLogin } from "#net/api/account-calls.ts";
import type { BackupShares, SecurityNotice } from "#net/api/pin-calls.ts";
import { RelayPinWrong } from "#net/api/pin-errors.ts";
import { RelayException } from "#net/api/relay-errors.ts";
import type { NumberedNotice } from "../../alerts/security-alerts.ts";
import { controlAccount, notMe, refreshAccountControl } from "../../sign-in/account-control.ts";
import { accountControlSentence, type RefusalSentence } from "../../sign-in/account-control-sentence.ts";
import {
  loginExisting,
  loginOrRegister,
  loginWithPin,
  pinStatus,
  type Typing,
} from "../../sign-in/sign-in.ts";
import type { PinAsker } from "../asking/pin-ask.ts";
import { tellForgottenChange } from "./forgotten-change.ts";
import { fetchOldBackups } from "./old-backups.ts";
import { dropPending, hasOldKeys, refuseOldKeys, sendPendingPin } from "./pending-pin.ts";
import { confirmVelmuraPin, type PinRefusal, setVelmuraPin } from "./pin-change.ts";
import { isPinRefused } from "./pin-refused.ts";
import { completePinResetHere, refreshResetWait } from "./pin-reset.ts";

/**
 * The six digits that the relay asks for beside the words. It never gets them, only a verifier that is made from them
 * and the account's keys, and hands out a share of the backup key for it. The same digits open the application.
 */
export class AccountPin extends Family {
  /** The relay knows a PIN of this account. */
  accountPinSet = false;
  /** It has to be chosen or typed here once. */
  pinSetupDue = false;
  /** The user has put the set-up off until the next start. */
  pinSetupDeferred = false;
  pinMustChange = false;
  /**
   * It was changed on another device, and nobody has typed the new one here yet. Nothing comes or leaves until then: whoever sits here may
   * be the very person whom it is to keep out. That something waits is told as behind the lock.
   */
  isRefused = false;
  /** When it was last chosen on this device. */
  pinSetAt: number | undefined;
  /** The one that was chosen here counts here already, and the account doesn't have it yet. */
  pinWaits = false;
  /** In so many seconds this device may change it. One that was chosen earlier waits here until then. */
  pinSettlesInSec = 0;
  /** When somebody who forgot the PIN may choose a new one. */
  pinResetWaitUntil: number | undefined;
  /** A passkey can stand in for a forgotten PIN. */
  pinRecoverySet = false;
  /** When backups from before a reset can be opened again; nothing once they can. */
  oldBackupsAt: number | undefined;
  /** The PIN was reset on another device, and this one seals its backups with a share that isn't in force any more. */
  shareOutdated = false;
  /** When it was last decided here whether new devices have to be let in. */
  approvalChangedHereAt: number | undefined;
  /** What the relay tells of the account, the oldest first. */
  accountNotices: readonly NumberedNotice[] = [];
  /** Asks the user for the PIN. There is nobody to ask without a window. */
  pinAsker: PinAsker | undefined;
  /** From the first question of a sign-in to its last answer. */
  asking = false;
  #signingIn = false;
  #refreshWhy = "";
  readonly #refreshes = new Rounds(() => refreshAccountControl(this.app, this.#refreshWhy));
  /** Changes of the PIN run one at a time, or the relay might end up with an older PIN than this device. */
  readonly #changes = new Serial();

  override async load(): Promise<void> {
    const { secureStore } = this.app;
    // The relay may be out of reach for long, and then this is all that is known.
    const isTyped = (await secureStore.pinVerifier.read()) !== undefined;
    this.accountPinSet = isTyped || (await secureStore.accountPinSet.read());
    // Where nobody has typed any yet, the chats would otherwise be seen until the relay answers.
    this.pinSetupDue = this.accountPinSet && (await secureStore.appPin.read()) === undefined;
    this.pinWaits = (await secureStore.pinPending.read()) !== undefined;
    await this.#noteRefused();
    this.shareOutdated = await secureStore.pinShareOutdated.read();
    this.pinMustChange = await secureStore.pinMustChange.read();
    this.pinResetWaitUntil = (await secureStore.pinResetDue.read()) || undefined;
    this.oldBackupsAt = (await secureStore.oldBackupsAt.read()) || undefined;
  }

  override joined(): void {
    this.app.aside("ac_refresh_fail", this.refreshAccountControl("join"));
  }

  /** One exchange with the relay, which fails when that wants a PIN and hasn't got the right one. */
  loginExisting(identity: VelmuraIdentity): Promise<RelayLogin> {
    return loginExisting(this.app, identity);
  }

  /**
   * Signs in, and asks the user for the PIN when the relay wants it; nothing when they turn away. With nobody there to
   * ask it fails with `RelayPinRequired`, and with `RelayPinResetStarted` while a forgotten PIN has to wait.
   */
  loginWithPin(identity: VelmuraIdentity, kind: "restore" | "confirm", typing?: Typing) {
    return loginWithPin(this.app, identity, kind, typing);
  }

  /**
   * Signs in a device that was signed out or never in, and registers the account if the relay doesn't know it. Asks for the PIN when the
   * relay wants it, and keeps what lets the device in.
   */
  loginOrRegister(identity: VelmuraIdentity, typing?: Typing): Promise<RelayLogin> {
    return loginOrRegister(this.app, identity, typing);
  }

  /**
   * What somebody with the words may know before they have the PIN; nothing when the relay doesn't say. It fails when these keys have
   * no account any more.
   */
  pinStatus(identity: VelmuraIdentity): ReturnType<typeof pinStatus> {
    return pinStatus(this.app, identity);
  }

  async notePinSet(isSet: boolean): Promise<void> {
    if (this.accountPinSet === isSet) return;
    this.accountPinSet = isSet;
    // That the account has a PIN stays noted: a relay that speaks of none any more lets nobody choose one for nothing.
    if (isSet) await this.app.secureStore.accountPinSet.keep(true);
  }

  /** Until the PIN has let this device in again, it can answer no alert and take no new PIN. */
  get isSignedOut(): boolean {
    return this.#signingIn || this.app.connection.signInNeeded;
  }

  /** Clears what the user was told, and tries again with them at hand. */
  async signInAgainWithPin(): Promise<void> {
    const { connection } = this.app;
    this.#signingIn = true;
    connection.signInNeeded = false;
    connection.setStatus(connection.relayStatus);
    try {
      await connection.connectChannel();
    } finally {
      this.#signingIn = false;
      this.app.changed();
    }
  }

  /** Chooses or changes the PIN. Gives why it didn't work. */
  setVelmuraPin(pin: string): Promise<PinRefusal | undefined> {
    return this.#changes.run(() => setVelmuraPin(this.app, pin));
  }

  /** Takes a PIN that was chosen on another device over to this one. Gives why it didn't work. */
  confirmVelmuraPin(pin: string): Promise<PinRefusal | undefined> {
    return confirmVelmuraPin(this.app, pin);
  }

  /** For what the relay has just told of an account that has a PIN. */
  tellForgottenChange(notices: readonly SecurityNotice[]): Promise<void> {
    return this.#changes.run(() => tellForgottenChange(this.app, notices));
  }

  sendPendingPin(verifier: string): Promise<void> {
    return this.#changes.run(() => sendPendingPin(this.app, verifier));
  }

  /** Tells one share from another, and nothing of it. */
  async shareId(): Promise<string | undefined> {
    const share = await this.app.secureStore.pinShare.read();
    return share && toBase64(sha256(utf8(share)));
  }

  /** The relay has handed out the share that new backups are sealed with. What lies in the places doesn't open with another one. */
  async takeShare({ share, former }: BackupShares): Promise<void> {
    const { backups, secureStore } = this.app;
    const before = await secureStore.pinShare.read();
    const isRenewed = before !== undefined && before !== share;
    // Noted first: after a kill in between, nothing would tell that a backup has to follow.
    if (isRenewed && backups.places.placesOn.length > 0) await backups.schedule.oweBackup();
    await secureStore.savePinShare(share, former);
    await this.#noteShareOutdated(false);
    if (isRenewed) await backups.run.afterBackupShareChanged("renewed");
  }

  /**
   * `inForce` is the relay's answer, and empty where it knows no PIN: it has lost its data, or is another one. `before` is what was
   * here when it was asked.
   */
  async compareShare(inForce: string | undefined, before: string | undefined): Promise<void> {
    // The relay may have renewed it for a change that is being made here.
    await this.changesDone();
    const here = await this.shareId();
    if (inForce === undefined || here === undefined || (here !== inForce && here !== before)) return;
    // A device without the words seals nothing with it. After a move to new words, the relay would count its PIN as a guess.
    if (here === inForce || !this.app.backups.keys.canSeal) return this.#noteShareOutdated(false);
    await this.#changes.run(() => this.#fetchShare());
  }

  /** Fetches the share with the PIN that is known here. Once that isn't the account's any more, the user has to type it. */
  async #fetchShare(): Promise<void> {
    const { relay, secureStore } = this.app;
    try {
      const shares = await relay.checkPin((await secureStore.pinVerifier.read()) ?? "");
      if (shares) await this.takeShare(shares);
    } catch (error) {
      // Without an answer, the next refresh asks again.
      if (error instanceof RelayException) await this.#noteShareOutdated(true);
    }
  }

  async #noteShareOutdated(isOutdated: boolean): Promise<void> {
    if (this.shareOutdated === isOutdated) return;
    this.shareOutdated = isOutdated;
    this.app.changed();
    await this.app.secureStore.pinShareOutdated.keep(isOutdated);
  }

  deferPinSetup(): void {
    this.pinSetupDeferred = true;
    // The question for a changed PIN is back as soon as the relay can be reached.
    if (this.isRefused) this.app.connection.connectLater();
    this.app.changed();
  }

  /**
   * Whether anybody may have opened this account: a PIN keeps the device out that was never typed here, so no lock stands before it either.
   */
  get mayBeAnybodys(): boolean {
    return this.isRefused && !this.app.appLock.hasAppPin;
  }

  /** The user is to choose or type it before they go on. */
  get isAsked(): boolean {
    const isDue = this.pinSetupDue && !this.pinSetupDeferred && this.app.settings.connectedMode;
    return this.pinMustChange || isDue;
  }

  /** Has the gate ask once more. False unless the account has a PIN that only has to be typed here. */
  resumePinSetup(): boolean {
    const { appLock, settings } = this.app;
    const isKnown = this.accountPinSet && this.pinSetupDue && !appLock.hasAppPin && settings.connectedMode;
    if (!isKnown) return false;
    this.pinSetupDeferred = false;
    this.app.changed();
    return true;
  }

  /** The verifier to send for this PIN. Fails on a device that still waits for the account's new keys. */
  async verifierFor(pin: string): Promise<string | undefined> {
    await refuseOldKeys(this.app);
    return this.signInVerifierFor(pin);
  }

  /**
   * The verifier to sign in with, also at another relay than before: that says by itself whether it still takes these keys. While a change is
   * pending, it may expect the old PIN's, so it is told of the change first.
   */
  async signInVerifierFor(pin: string): Promise<string | undefined> {
    const { pinPending, pinVerifier } = this.app.secureStore;
    const verifier = await this.newVerifierFor(pin);
    if (verifier === undefined || verifier !== (await pinPending.read())) return verifier;
    await sendPendingPin(this.app, verifier);
    const waits = verifier === (await pinPending.read());
    return waits ? ((await pinVerifier.read()) ?? verifier) : verifier;
  }

  /**
   * Asks the relay for what takes the PIN, also where it can't be told of a pending change before. It may have that already, and
   * then the old PIN's verifier doesn't count as a guess.
   */
  async proving(pin: string, ask: (verifier: string | undefined) => Promise<void>): Promise<void> {
    const verifier = await this.verifierFor(pin);
    await ask(verifier).catch(async (error) => {
      const pending = await this.app.secureStore.pinPending.read();
      const isPending = pending !== verifier && pending === (await this.newVerifierFor(pin));
      if (!(error instanceof RelayPinWrong) || !isPending) throw error;
      await ask(pending);
    });
  }

  /** The verifier with which the relay is to store this PIN. Undefined without an identity. */
  async newVerifierFor(pin: string): Promise<string | undefined> {
    const identity = await this.app.accounts.storedIdentity();
    return identity && pinVerifier(identity, pin, this.app.program.platform.jobs);
  }

  /** Of the PIN that the relay took last, or that it is to take next. */
  async knownVerifier(): Promise<string | undefined> {
    const { pinPending, pinVerifier } = this.app.secureStore;
    return (await pinPending.read()) ?? (await pinVerifier.read());
  }

  async pinMatchesHere(pin: string): Promise<boolean> {
    const known = await this.knownVerifier();
    return known !== undefined && known === (await this.newVerifierFor(pin));
  }

  /** Keeps the verifier of the PIN that the relay has taken here, or none once it has refused that. */
  async keepVerifier(verifier: string | undefined): Promise<void> {
    const { pinMustChange, pinVerifier } = this.app.secureStore;
    if (verifier === undefined) {
      // Whoever came in without the PIN may be the one whom the newer one is to keep out. It has to be typed first.
      this.pinMustChange = false;
      await pinMustChange.remove();
    }
    await (verifier === undefined ? pinVerifier.remove() : pinVerifier.save(verifier));
    await this.#noteRefused();
  }

  /** The quiet session mustn't show how the real account is. */
  async #noteRefused(): Promise<void> {
    const { incoming, quiet, secureStore, storeBoot } = this.app;
    const wasRefused = this.isRefused;
    this.isRefused = !quiet.decoyActive && (await isPinRefused(secureStore));
    this.app.changed();
    if (wasRefused && !this.isRefused && storeBoot.isOpen)
      this.app.aside("letter_fail", incoming.placeLeftLetters());
  }

  /** Whether this device has to do without a connection until the new PIN is typed. If the relay can be reached, the user is asked for it. */
  async keepsOut(): Promise<boolean> {
    // With the keys from before a move, no PIN is right: the new ones have to come first.
    if (!this.isRefused || (await hasOldKeys(this.app))) return false;
    await this.refreshAccountControl("pin_changed");
    return true;
  }

  /** The account's PIN opens the application here too. Gives why it can't. */
  async keepHere(pin: string): Promise<string | undefined> {
    const { appLock } = this.app;
    const refusal = await appLock.setAppPin(pin);
    if (refusal) return refusal;
    await appLock.pinTyped();
    // A change that still waits would take the place of this PIN, days later.
    const waits = (await this.app.secureStore.pinPending.read()) !== undefined;
    this.pinWaits = waits && (await this.pinMatchesHere(pin));
    if (waits && !this.pinWaits) await dropPending(this.app);
    return undefined;
  }

  /** Whether the PIN is being reset, also once that is due: then the cover asks for the new PIN, and a sign-in must not ask beside it. */
  get waitsForReset(): boolean {
    return this.pinResetWaitUntil !== undefined;
  }

  async waitForReset(until: number | undefined): Promise<void> {
    if (until === undefined) return;
    const { clock, connection, notices, secureStore } = this.app;
    this.pinResetWaitUntil = until;
    await secureStore.pinResetDue.save(until);
    await connection.stayHere();
    // By the clock here, which may be days off.
    await notices.scheduled.scheduleSecurity(until + clock.now() - connection.toldByRelay);
    this.app.changed();
  }

  async clearResetWait(): Promise<void> {
    const { notices, secureStore } = this.app;
    const waited = this.pinResetWaitUntil !== undefined;
    this.pinResetWaitUntil = undefined;
    await secureStore.pinResetDue.remove();
    if (waited) await notices.scheduled.cancelSecurity();
    this.app.changed();
  }

  /** Asks the relay whether the reset still stands, and tells the user when it doesn't. */
  refreshResetWait(): Promise<void> {
    return this.#changes.run(() => refreshResetWait(this.app));
  }

  /** On the day on which the wait is over. Gives why it didn't work; nothing also when the user turned away. */
  completePinResetHere(ask: PinAsker): Promise<string | undefined> {
    return this.#changes.run(() => completePinResetHere(this.app, ask));
  }

  /** The relay opens them by its own clock, which may be days from the one here. */
  get oldBackupsClosed(): boolean {
    return (this.oldBackupsAt ?? 0) > this.app.connection.toldByRelay;
  }

  /**
   * Notes when backups from before a reset of the PIN can be opened again, or that nothing keeps them closed, and then fetches what opens
   * them. It is noted on the disk, so that none of them is deleted before, also while the relay can't be asked.
   */
  async noteOldBackups(at: number | undefined): Promise<void> {
    const { secureStore } = this.app;
    const isTaken = at === (await secureStore.oldBackupsTaken.read());
    this.oldBackupsAt = isTaken ? undefined : at;
    await secureStore.oldBackupsAt.keep(this.oldBackupsAt ?? 0);
    if (this.oldBackupsAt !== undefined && !this.oldBackupsClosed)
      this.app.aside("old_backups_fail", fetchOldBackups(this.app, this.oldBackupsAt));
    this.app.changed();
  }

  notePinRecovery(isSet: boolean): void {
    this.pinRecoverySet = isSet;
    this.app.changed();
  }

  /** Asks the relay what has happened to the account. A call while one is running asks again: its news may be newer. */
  refreshAccountControl(why: string): Promise<void> {
    this.#refreshWhy = why;
    return this.#refreshes.run();
  }

  /** Makes a change at the relay for which this device has to prove itself. Gives why it didn't work. */
  controlAccount(change: () => Promise<void>, sentenceFor?: RefusalSentence): Promise<string | undefined> {
    return this.#changes.run(() => controlAccount(this.app, change, sentenceFor));
  }

  /** When the changes that are under way here have ended. */
  changesDone(): Promise<void> {
    return this.#changes.idle();
  }

  /** Turns a device away that isn't the user's, and changes the PIN that it may know. Gives why it didn't work. */
  notMe(deviceId: string, pin: string, newPin: string): Promise<string | undefined> {
    return this.#changes.run(() => notMe(this.app, deviceId, pin, newPin));
  }

  /** For another account: what was known of the last one says nothing about it. */
  override accountForgotten(): void {
    this.accountPinSet = false;
    this.pinSetupDue = false;
    this.shareOutdated = false;
    this.pinRecoverySet = false;
    this.oldBackupsAt = undefined;
    this.pinSetAt = undefined;
    this.approvalChangedHereAt = undefined;
    this.pinWaits = false;
    this.pinSettlesInSec = 0;
    this.pinMustChange = false;
    this.isRefused = false;
    if (this.waitsForReset) void this.app.notices.scheduled.cancelSecurity();
    this.pinResetWaitUntil = undefined;
    this.accountNotices = [];
  }

  /** What people read when the relay won't let them change or open the account; nothing for any other error. */
  accountControlSentence(error: unknown): string | undefined {
    return accountControlSentence(error);
  }

  /** When something was last changed here that every device is told of. */
  get changedHereAt(): number | undefined {
    const changes = [this.pinSetAt, this.approvalChangedHereAt].filter((at) => at !== undefined);
    return changes.length > 0 ? Math.max(...changes) : undefined;
  }

  get noIdentity(): string {
    return `There is no identity on this ${this.app.program.platform.device.word} yet.`;
  }
}
