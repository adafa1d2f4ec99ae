import { day } from "#core/durations.ts";
import { Family } from "#core/family.ts";
import { OncePer } from "#core/once-per.ts";
import { Serial } from "#core/serial.ts";
import { VelmuraIdentity } from "#crypto/identity/identity.ts";
import { forgetSeed } from "#crypto/identity/word-keys.ts";
import type { VelmuraInvite } from "#features/people/invites/invite-link.ts";
import { RelayBetaFull, RelayDesktopSignupClosed, RelayRegionUnavailable } from "#net/api/relay-errors.ts";
import { PlatformError, setAsideMark } from "#platform/platform.ts";
import { hasNoAccount } from "../sign-in/sign-in.ts";
import { checkPhrase } from "../words/boxes/phrase-check.ts";
import { registerWithRelay } from "./registration.ts";
import { forgetWords } from "./restore.ts";

/** How often a name is drawn for somebody who hasn't chosen any. */
const handleTries = 4;
const rulesNoticeEvery = 90 * day;
const regionRetryPause = 10_000;

/** From the terms to an account: the words, the keys and the relay's welcome. */
export class Onboarding extends Family {
  eulaAccepted = false;
  /** When the user was last told the rules. */
  rulesNoticeAt: number | undefined;
  onboarded = false;
  tourSeen = true;
  /** Where the tour goes on after a call that has covered it. */
  tourSlide = 0;
  /** The account that was here is gone, and the terms screen says so. */
  freshStartNotice = false;
  /** What was kept on this computer can't be opened any more, so that everybody begins anew. */
  wasSetAside = false;
  /** The user hasn't shown yet that they have the words; since when. */
  phrasePendingSince: number | undefined;
  phraseNudgeDismissed = false;
  /** Somebody to add as soon as there is an account. */
  pendingInvite: VelmuraInvite | undefined;
  /** The relay doesn't take accounts from here. */
  regionUnavailable = false;
  /** The relay takes new accounts from phones only. */
  desktopSignupClosed = false;
  /** Accounts are made or restored one at a time, or one could end up with another's words. */
  readonly turns = new Serial();
  #starting: Promise<void> | undefined;
  readonly #retries = new OncePer(this.app.clock, regionRetryPause);
  #regionRefusals = 0;

  override async load(): Promise<void> {
    const { accounts, connection, program, secureStore, settings } = this.app;
    this.eulaAccepted = await secureStore.eulaAccepted.read();
    this.rulesNoticeAt = await secureStore.rulesNoticeAt.read();
    this.onboarded = await secureStore.onboarded.read();
    this.tourSeen = await secureStore.tourSeen.read();
    this.freshStartNotice = !this.onboarded && (await program.globalStore.read("fresh_start_notice")) === "1";
    this.wasSetAside = !this.onboarded && (await program.platform.files.stat(this.#aside)) !== undefined;
    this.phrasePendingSince = await secureStore.phrasePending.read();
    this.phraseNudgeDismissed = await secureStore.phraseNudgeOff.read();
    this.app.relayAccountId = await secureStore.accountId.read();
    this.app.identity = await accounts.storedIdentity();
    // The quiet session has no token, and must still read like an account that is only offline.
    const isSignedIn = this.app.quiet.decoyActive || (await secureStore.token.read());
    if (!this.app.relayAccountId || !isSignedIn) return;
    connection.relayStatus = "registered";
    // An account with a token is always connected. Earlier versions had a switch for this, which may have been left
    // off.
    await settings.set("connectedMode", true);
  }

  /** Closes the page about the region: it lies over the lock, behind which its button can't ask. After it, the relay says so again. */
  override storeClosed(): void {
    this.regionUnavailable = false;
  }

  /** The seed is cached for the whole process, since deriving it is slow, so it has to be forgotten explicitly. */
  override stop(): void {
    forgetSeed();
  }

  override identityReplaced(): void {
    forgetSeed();
  }

  /** The 12 words. None on a device that was let in without them. */
  get recoveryPhrase(): readonly string[] {
    const { identity } = this.app;
    return identity?.isHolder ? identity.words : [];
  }

  /** What the account is shown as. */
  get anonId(): string | undefined {
    return this.app.relayAccountId ?? this.app.identity?.fingerprint;
  }

  acceptEula(): void {
    const { clock, log, secureStore } = this.app;
    this.eulaAccepted = true;
    this.rulesNoticeAt = clock.now();
    this.app.aside("eula_unsaved", secureStore.eulaAccepted.save(true));
    this.app.aside("rules_notice_unsaved", secureStore.rulesNoticeAt.save(this.rulesNoticeAt));
    log("lifecycle", "eula_accepted");
    this.app.changed();
  }

  /**
   * From nothing to a working account. Whoever asks again meanwhile waits for the same one. It takes `atLeast` so many
   * milliseconds, so that a user sees what is being done.
   */
  quickStart({ atLeast = 0 } = {}): Promise<void> {
    this.#starting ??= this.turns
      .run(() => this.#quickStart(atLeast))
      .finally(() => {
        this.#starting = undefined;
      });
    return this.#starting;
  }

  async #quickStart(atLeast: number): Promise<void> {
    const { backups, clock, handles, log } = this.app;
    const end = clock.steady() + atLeast;
    if (!this.eulaAccepted) this.acceptEula();
    await this.generateIdentity();
    // Whoever closed the window while they came back with their words has those, and a name that another device or the cloud knows.
    if (!backups.offer.restoreOfferDue) await this.#begin();
    log("lifecycle", "quick_start", { handle: !!handles.myHandle });
    const left = end - clock.steady();
    if (left > 0) await clock.sleep(left);
    this.completeOnboarding();
  }

  async #begin(): Promise<void> {
    const { handles } = this.app;
    for (let tries = 0; tries < handleTries && !handles.myHandle; tries++) {
      await handles.takeHandle(handles.autoHandle());
    }
    await this.notePhrasePending();
  }

  /** The user has an account, and has never shown that they have its words too. */
  async notePhrasePending(): Promise<void> {
    const { clock, secureStore } = this.app;
    this.phrasePendingSince = clock.now();
    this.phraseNudgeDismissed = false;
    await secureStore.phrasePending.save(this.phrasePendingSince);
    await secureStore.phraseNudgeOff.remove();
  }

  /** Makes the identity of a new account, or takes that of words which are stored already, and registers it with the relay. */
  async generateIdentity(): Promise<void> {
    const { connection, log, secureStore, settings, storeBoot } = this.app;
    const words = await this.#storedWords();
    if (!words) await this.forgetLink();
    // After a try that was cut off, the link may stand already, and what it brings opens with the keys of this very object.
    const known = words && this.app.identity?.phrase === words ? this.app.identity : undefined;
    const identity = known ?? (words ? VelmuraIdentity.fromMnemonic(words) : VelmuraIdentity.generate());
    await secureStore.mnemonic.save(identity.phrase);
    this.app.identity = identity;
    await storeBoot.initStore();
    this.app.changed();
    if (!settings.connectedMode) {
      await settings.set("connectedMode", true);
      log("relay", "connect_on", { why: "identity_created" });
    }
    await this.registerWithRelay();
    // An account from an earlier try may have no link yet.
    if (this.app.relayAccountId) await connection.connectChannel();
  }

  /** The user has typed words, and the window was closed before the relay had said whether an account goes with them. */
  get hasUnprovenWords(): boolean {
    return !this.onboarded && !this.app.relayAccountId && this.app.backups.offer.restoreOfferDue;
  }

  /** Typed words that are nobody's are forgotten, as they would have been with the window open. */
  async #storedWords(): Promise<string | undefined> {
    const { identity, secureStore } = this.app;
    const words = await secureStore.mnemonic.read();
    if (!identity || !this.hasUnprovenWords) return words;
    const isNobodys = await hasNoAccount(this.app, identity);
    if (isNobodys === undefined) throw new PlatformError("timeout", "unanswered");
    if (!isNobodys) return words;
    await forgetWords(this.app);
    return undefined;
  }

  /** Gives the identity its account at the relay. What came of it is in the status of the link. */
  registerWithRelay(): Promise<void> {
    return registerWithRelay(this.app);
  }

  /** Notes why the relay makes no account, so that the page which says so is shown. False for any other error. */
  noteRefusal(error: unknown): boolean {
    const { accounts, connection, log, relayAccountId } = this.app;
    // Whoever has chats here must get to them.
    if (error instanceof RelayBetaFull && !relayAccountId) accounts.noteBetaFull(error);
    else if (error instanceof RelayRegionUnavailable) {
      this.regionUnavailable = true;
      this.#regionRefusals++;
      log("relay", "region_unavailable", { at: "register" });
    } else if (error instanceof RelayDesktopSignupClosed && !relayAccountId) {
      // Never for an account that has been in use: the page's only button would delete its chats.
      this.desktopSignupClosed = true;
      log("relay", "desktop_signup_closed");
    } else return false;
    connection.setStatus("offline");
    return true;
  }

  /** Asks the relay again whether it serves the place that the user connects from. */
  async retryRegion(): Promise<void> {
    const { connection, log, relayAccountId } = this.app;
    if (!this.regionUnavailable || !this.#retries.take("region")) return;
    log("relay", "region_retry");
    if (relayAccountId) return connection.connectChannel();
    // The page stays until the relay has answered, so that a second refusal doesn't make it flicker.
    const refusals = this.#regionRefusals;
    await this.registerWithRelay();
    if (refusals !== this.#regionRefusals || this.app.relayAccountId) return;
    this.regionUnavailable = false;
    this.app.changed();
  }

  completeOnboarding(): void {
    const { accounts, linking, orgs, recovery, secureStore, start } = this.app;
    this.onboarded = true;
    start.rememberHint();
    // Whichever way the user has come in, the account of the earlier installation isn't offered any more.
    if (start.reinstallRecovery) this.app.aside("welcome_back_fail", start.leaveWelcomeBack());
    this.app.aside("seed_vault", recovery.comingBack.cameIn());
    this.tourSeen = false;
    this.app.aside("fresh_start_unsaved", this.dismissFreshStartNotice());
    this.app.aside("onboarded_unsaved", secureStore.onboarded.keep(true));
    this.app.aside("remember_account_fail", accounts.rememberAccount());
    this.app.aside("tour_unsaved", secureStore.tourSeen.save(false));
    orgs.joining.finishSoon();
    // The devices may have been looked up before, when nobody was here yet.
    this.app.aside("roster_fail", linking.roster.maybeAskRoster());
    if (this.pendingInvite) {
      this.app.aside("pending_invite_fail", this.#accept(this.pendingInvite));
      this.pendingInvite = undefined;
    }
    this.app.changed();
  }

  async #accept(invite: VelmuraInvite): Promise<void> {
    const { backups, contacts, snacks } = this.app;
    const problem = await contacts.addContactFromInvite(invite);
    // The tour lies over everything else by now, unless somebody who came back is asked for a backup first.
    const layer = this.tourSeen || backups.offer.restoreOfferDue ? "main" : "tour";
    if (problem) snacks.showVelmuraSnack(problem, { kind: "error", duration: 10_000, layer });
  }

  async dismissFreshStartNotice(): Promise<void> {
    if (!this.freshStartNotice) return;
    this.freshStartNotice = false;
    await this.app.program.globalStore.write("fresh_start_notice", undefined);
    this.app.changed();
  }

  async noteSetAside(): Promise<void> {
    this.wasSetAside = false;
    this.app.changed();
    await this.app.program.platform.files.remove(this.#aside);
  }

  get #aside(): string {
    return `${this.app.program.platform.files.support}/${setAsideMark}`;
  }

  async markTourSeen(): Promise<void> {
    if (this.tourSeen) return;
    this.app.discovery.findable.noteTourEnded();
    await this.#setTourSeen(true);
  }

  /** For somebody who wants to see it once more. */
  replayTour(): Promise<void> {
    return this.#setTourSeen(false);
  }

  get rulesNoticeDue(): boolean {
    const { onboarded, rulesNoticeAt = -Infinity } = this;
    // The clock may have been years ahead when it was closed.
    return onboarded && Math.abs(this.app.clock.now() - rulesNoticeAt) >= rulesNoticeEvery;
  }

  /** The next reminder comes in three months. */
  async closeRulesNotice(): Promise<void> {
    const { clock, log, secureStore } = this.app;
    this.rulesNoticeAt = clock.now();
    await secureStore.rulesNoticeAt.keep(this.rulesNoticeAt);
    log("lifecycle", "rules_notice_seen");
    this.app.changed();
  }

  async markPhraseConfirmed(): Promise<void> {
    if (this.phrasePendingSince === undefined) return;
    this.phrasePendingSince = undefined;
    await this.app.secureStore.phrasePending.keep(undefined);
    this.app.log("lifecycle", "phrase_confirmed");
    this.app.changed();
  }

  async dismissPhraseNudge(): Promise<void> {
    this.phraseNudgeDismissed = true;
    await this.app.secureStore.phraseNudgeOff.keep(true);
    this.app.changed();
  }

  async phraseMatches(typed: string): Promise<boolean> {
    const { clock, newWords, secureStore } = this.app;
    return (await checkPhrase(secureStore, typed, clock.now())) === true || newWords.hasMovedTo(typed);
  }

  /** Whatever belonged to one account, at the relay and in the history, doesn't belong to the next. */
  async forgetAccount(): Promise<void> {
    const { connection, program, secureStore, slot, storeBoot } = this.app;
    // Clears the mark of a wipe that couldn't be recorded as finished, or the next start would wipe the new
    // account.
    await program.accountSlots.stopLeaving(slot);
    connection.disconnect();
    await storeBoot.closeStore();
    await secureStore.clearAccount();
    await secureStore.clearAccountControl();
    this.app.relayAccountId = undefined;
    await this.app.announceAtOnce("accountForgotten");
  }

  async #setTourSeen(seen: boolean): Promise<void> {
    this.tourSeen = seen;
    this.tourSlide = 0;
    this.app.changed();
    await this.app.secureStore.tourSeen.keep(seen);
  }

  /** Removes what a failed linking left behind, or the new account would be taken for a linked device. */
  async forgetLink(): Promise<void> {
    const { handles, secureStore } = this.app;
    await this.forgetAccount();
    if (await secureStore.linkedDevice.read()) {
      await handles.forgetHandle();
      await secureStore.rosterAsked.remove();
    }
    await secureStore.linkedSecrets.remove();
    // Last, since it says that there is something to remove.
    await secureStore.linkedDevice.remove();
  }
}
