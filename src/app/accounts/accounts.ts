import { minute } from "#core/durations.ts";
import { Family } from "#core/family.ts";
import { linkV3 } from "#crypto/devices/device-link.ts";
import { VelmuraIdentity } from "#crypto/identity/identity.ts";
import { forgetSeed } from "#crypto/identity/word-keys.ts";
import { sameBytes } from "#crypto/primitives/primitives.ts";
import { notPosted } from "#features/flashes/posting.ts";
import { encodePending, type OrgPending } from "#features/orgs/records/pending.ts";
import { withoutWords } from "#features/security/words/without-words.ts";
import type { RelayBetaFull } from "#net/api/relay-errors.ts";
import { shortId } from "#platform/log-text.ts";
import type { AccountEntry } from "#storage/account-entry.ts";
import { signedOut } from "#storage/account-slots.ts";
import {
  type DeletionEverywhere,
  deleteAccountEverywhere,
  deleteIdentity,
  showWhatIsLeft,
} from "./account-removal.ts";
import { eraseAccount } from "./erase-account.ts";

const notSent = "Not everything that you sent has left. Send it again.";
/** How long to wait before asking again a relay that takes no more accounts. */
const betaFullPause = 30 * minute;
/** For how long whoever leaves their account waits for what is still being posted. */
const postingPatience = 30_000;

/** The accounts on this computer: changing between them, adding and wiping them. */
export class Accounts extends Family {
  /** How many seats the relay has, once it said that all of them are taken. */
  betaFullCap: number | undefined;
  #betaFullAt = 0;
  #deletion: Promise<boolean> | undefined;
  /** The user is deleting the account at the relay, and all that it has elsewhere. */
  isLeavingRelay = false;

  /** What this device holds of an account: made from the words, or else from what a linked device was given. */
  async storedIdentity(
    { linkedSecrets, mnemonic } = this.app.secureStore,
  ): Promise<VelmuraIdentity | undefined> {
    const words = await mnemonic.read();
    if (words) return VelmuraIdentity.fromMnemonic(words);
    const linked = await linkedSecrets.read();
    if (!linked) return undefined;
    try {
      return linkV3.identityOf(linked);
    } catch (error) {
      this.app.log("security", "linked_secrets_bad", { e: shortId(String(error)) });
      return undefined;
    }
  }

  /** For the lock: the account stays, but nobody can read or send anything until its keys and its history are back. */
  async teardownSession(): Promise<void> {
    const { connection, log, sessions, storeBoot } = this.app;
    // What arrives by now would lie in its chat without a notice.
    connection.holdInbox();
    await this.app.hangUp();
    connection.disconnect();
    connection.channelIdentity = undefined;
    this.app.identity = undefined;
    forgetSeed();
    sessions.forgetLive();
    await this.app.aside("lock_close_fail", storeBoot.closeStore());
    log("security", "locked", { store: "closed", keys: "dropped" });
    this.app.changed();
  }

  /** In the order in which they were first remembered. */
  get accountsOnPhone(): readonly AccountEntry[] {
    return this.app.program.accountSlots.entries;
  }

  /** The open one, as it stands among the others. */
  get own(): AccountEntry {
    const { handles, orgs, relayAccountId: accountId, slot } = this.app;
    const { id: orgId, name: orgName } = orgs.membership ?? {};
    return { slot, accountId, handle: handles.myHandle, orgId, orgName, at: 0 };
  }

  /** Remembers the account, so that it can be chosen once somebody else is signed in. */
  async rememberAccount(): Promise<void> {
    const { ended, program } = this.app;
    // Work that finishes after the account was removed must not list it again.
    if (!ended.aborted) await program.accountSlots.remember(this.own);
  }

  /** Opens another account and leaves this one untouched. The caller has checked that the user may open it. */
  switchToAccount(slot: string): Promise<void> {
    this.app.log("lifecycle", "account_switch");
    return this.#go(slot, true);
  }

  async switchFromSignedIn(slot: string): Promise<void> {
    if (slot !== this.app.slot) await this.#leaveFor(slot);
  }

  /**
   * For what brings an account back: its words, or another device that lets this one in. When it is on this computer already, that one
   * opens: two of one account would take each other's messages. Gives whether that was so. `leave` comes first, while this one is open.
   */
  async openKnown(identity: VelmuraIdentity, leave?: () => Promise<void>): Promise<boolean> {
    const { log, orgs, program, slot, storeBoot } = this.app;
    for (const { slot: other } of this.accountsOnPhone) {
      const known = other === slot ? undefined : await this.storedIdentity(program.secureStoreOf(other));
      if (!known || !sameBytes(known.signingPub, identity.signingPub)) continue;
      // The account was linked here without its words, which are known now.
      if (identity.isHolder && !known.isHolder)
        await storeBoot.storeWords(identity.phrase, program.secureStoreOf(other));
      await leave?.();
      await orgs.joining.handOverTo(other);
      await program.accountSlots.setActive(other, true);
      log("lifecycle", "account_known");
      // What the disk refuses to delete goes with the next start.
      await program.restart(async () => void (await eraseAccount(program, slot)));
      const { word } = program.platform.device;
      program.app.snacks.showVelmuraSnack(`This account was on this ${word} already, so it was opened.`);
      return true;
    }
    // What it takes to compare them has brought those of other accounts into memory.
    forgetSeed();
    return false;
  }

  /** Opens a new, empty slot, which begins with the terms screen. */
  async addAccount(): Promise<void> {
    await this.switchToAccount(await this.#newSlot());
  }

  async addAccountFromSignedIn(): Promise<void> {
    await this.#leaveFor(await this.#newSlot());
  }

  /**
   * Whoever gets the new account may be the next to start Velmura, which opens the one that was used last. So each that has a PIN asks
   * for it from now on.
   */
  async #newSlot(): Promise<string> {
    const { diskRoom, program } = this.app;
    for (const { slot } of this.accountsOnPhone) {
      const { appLock, appPin } = program.secureStoreOf(slot);
      if ((await appPin.read()) === undefined || (await appLock.read())) continue;
      await diskRoom.writeAnyway(() => appLock.save(true));
    }
    return program.accountSlots.newSlot();
  }

  /** Opens a new slot for a work account. What is to be done for its organisation waits until the account is set up. */
  async startOrgAccount(pendingFor: (slot: string) => OrgPending): Promise<void> {
    const { log, program } = this.app;
    const pending = pendingFor(await this.#newSlot());
    await program.accountSlots.setOrgPending(encodePending(pending));
    log("org", "org_start", { mode: pending.mode });
    await this.#leaveFor(pending.slot);
  }

  /** Opens another account for the user of this one, which hears of nothing meanwhile. */
  async #leaveFor(slot: string): Promise<void> {
    const { log, onboarding } = this.app;
    if (this.app.slot === signedOut) return this.switchToAccount(slot);
    if (onboarding.onboarded) await this.rememberAccount();
    log("lifecycle", "account_leave");
    await this.#go(slot, true, { isLeft: true });
  }

  /**
   * The account's data stays here, encrypted, until its user signs in again. Returns the reason when it can't log out.
   */
  async logOut(): Promise<string | undefined> {
    const { devices, log, secureStore } = this.app;
    if (!(await secureStore.mnemonic.read())) {
      return devices.linkedWithoutWords ? withoutWords : "There is no account to log out of.";
    }
    log("lifecycle", "account_logout");
    await this.askWhoIsThere();
    return undefined;
  }

  /** Closes this account for whoever has the next turn. */
  async askWhoIsThere(): Promise<void> {
    const { onboarding, quiet, slot } = this.app;
    if (quiet.decoyActive) return quiet.endForOthers();
    if (onboarding.onboarded) await this.rememberAccount();
    await this.#go(slot, false, { isLeft: true });
  }

  /** Closes an account for which the relay has no seat. One to which nobody could come back doesn't stay among the others. */
  async leaveWithoutSeat(): Promise<void> {
    const { appLock, recovery } = this.app;
    if (appLock.hasAppPin || !recovery.phraseNeedsSaving) return this.askWhoIsThere();
    await this.deleteIdentity();
  }

  async #go(slot: string, isSignedIn: boolean, { isLeft = false } = {}): Promise<void> {
    const { clock, diskRoom, flashes, media, notices, program } = this.app;
    // What the user has sent isn't on the disk yet. On a slow line, uploads may take many minutes.
    const posted = () => clock.within(postingPatience, () => flashes.posting.finished()).catch(() => {});
    if (isLeft) await Promise.all([media.handovers.finished(), posted()]);
    const lost = media.handovers.isBusy ? notSent : flashes.posting.isBusy ? notPosted : undefined;
    // First what a full disk may refuse, or this account would stay open with its calls ended, and deaf behind the lock.
    await diskRoom.writeAnyway(() => program.accountSlots.setActive(slot, isSignedIn));
    // What rings would otherwise wait for a window that opens this account.
    await this.app.hangUp();
    if (isLeft) await notices.wake.unregister();
    await program.restart();
    if (lost) program.app.snacks.showVelmuraSnack(lost, { kind: "error", duration: 15_000 });
  }

  /**
   * Takes the account off this computer, with or without a connection. Afterwards the application is open anew, as
   * `program.app`, and asks the others whose turn it is, or begins with the terms when there are none. False when something
   * couldn't be deleted, which the user is told there.
   */
  deleteIdentity(): Promise<boolean> {
    this.#deletion ??= deleteIdentity(this.app);
    return this.#deletion;
  }

  get isBeingDeleted(): boolean {
    return this.#deletion !== undefined;
  }

  /** Starts afresh after the relay has refused a sign-up from a computer. The refusal is forgotten. */
  async startAgainAfterDesktopRefusal(): Promise<void> {
    await this.deleteIdentity();
  }

  /** Deletes the account at the relay, and then here, and tells the user that it is gone. Gives why it didn't work. */
  async deleteAccountEverywhere(how: DeletionEverywhere = {}): Promise<string | undefined> {
    this.isLeavingRelay = true;
    try {
      return await deleteAccountEverywhere(this.app, how);
    } finally {
      this.isLeavingRelay = false;
    }
  }

  /** Removes an account that isn't the open one. */
  async removeAccountFromPhone({ slot }: AccountEntry): Promise<void> {
    const { program } = this.app;
    const allGone = await eraseAccount(program, slot);
    this.app.changed();
    // Another account may be open by now.
    if (this.accountsOnPhone.length === 0 && !this.app.ended.aborted) await program.restart();
    if (!allGone) showWhatIsLeft(program);
  }

  get betaFullHold(): boolean {
    return this.betaFullCap !== undefined && this.app.clock.steady() - this.#betaFullAt < betaFullPause;
  }

  noteBetaFull({ cap }: RelayBetaFull): void {
    const { clock, connection } = this.app;
    this.betaFullCap = cap;
    this.#betaFullAt = clock.steady();
    connection.setStatus("offline");
    this.app.log("relay", "beta_full", { cap });
  }

  clearBetaFull(): void {
    if (this.betaFullCap === undefined) return;
    this.betaFullCap = undefined;
    this.app.log("relay", "beta_seat_taken");
  }

  /** A new account may belong on another relay than the one that the program knows. */
  async acdPlace(): Promise<void> {
    const { connection, program, relay, secureStore } = this.app;
    const { log } = program.platform;
    if (connection.relayUrl !== program.build.relay) return log("acd", "skip", { why: "relay_already_set" });
    const { cellId, endpoint, why } = await relay.acdBootstrap();
    if (!endpoint) return log("acd", "fallback", { why });
    connection.relayUrl = `https://${endpoint}`;
    await secureStore.relayUrl.save(connection.relayUrl);
    log("acd", "placed", { cell: cellId, host: endpoint });
  }
}
