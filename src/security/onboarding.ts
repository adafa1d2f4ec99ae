/*
 * Takes a user from accepting the terms to a registered account, and keeps how far they have come.
 * `load` restores that progress from the secure store. `quickStart` then runs the steps in order:
 * terms, identity, store, relay, and the onboarded mark last. The fields are what the running app
 * reads, and the secure store holds what outlasts it.
 */
import { Family } from "../app/family.ts";
import { VelmuraIdentity } from "../crypto/identity.ts";
import { registerWithRelay } from "./registration.ts";

/** From the terms to an account: the words, the keys and the relay's welcome. */
export class Onboarding extends Family {
  eulaAccepted = false;
  /** When the user was last told the rules. */
  rulesNoticeAt: number | undefined;
  onboarded = false;
  tourSeen = true;
  /** The words aren't confirmed since then; none once they are. */
  phrasePendingSince: number | undefined;
  phraseNudgeDismissed = false;
  /** The relay doesn't take accounts from here. */
  regionUnavailable = false;
  /** The relay takes new accounts from phones only. */
  desktopSignupClosed = false;
  /**
   * Set only while a quick start is running.
   */
  #starting: Promise<void> | undefined;

  async load(): Promise<void> {
    const { accounts, link, secureStore } = this.app;
    this.eulaAccepted = await secureStore.eulaAccepted.read();
    this.rulesNoticeAt = await secureStore.rulesNoticeAt.read();
    this.onboarded = await secureStore.onboarded.read();
    this.tourSeen = await secureStore.tourSeen.read();
    this.phrasePendingSince = await secureStore.phrasePending.read();
    this.phraseNudgeDismissed = await secureStore.phraseNudgeOff.read();
    this.app.relayAccountId = await secureStore.accountId.read();
    this.app.identity = await accounts.storedIdentity();
    // An account id without a token isn't enough to count as registered.
    if (this.app.relayAccountId && (await secureStore.token.read())) link.relayStatus = "registered";
  }

  acceptEula(): void {
    const { clock, secureStore } = this.app;
    this.eulaAccepted = true;
    this.rulesNoticeAt = clock.now();
    this.app.aside("eula_accepted", secureStore.eulaAccepted.save(true));
    this.app.aside("rules_notice_at", secureStore.rulesNoticeAt.save(this.rulesNoticeAt));
    this.app.log("lifecycle", "eula_accepted");
    this.app.changed();
  }

  /** From nothing to a working account. Whoever asks again meanwhile waits for the same one. */
  quickStart(): Promise<void> {
    // Cleared on failure too, so that a later call can try again instead of getting the old
    // rejection.
    this.#starting ??= this.#quickStart().finally(() => {
      this.#starting = undefined;
    });
    return this.#starting;
  }

  async #quickStart(): Promise<void> {
    const { clock, secureStore } = this.app;
    if (!this.eulaAccepted) this.acceptEula();
    await this.generateIdentity();
    this.phrasePendingSince = clock.now();
    this.phraseNudgeDismissed = false;
    await secureStore.phrasePending.save(this.phrasePendingSince);
    await secureStore.phraseNudgeOff.remove();
    this.app.log("lifecycle", "quick_start", { handle: false });
    // Reached only when every step before it succeeded; a failed registration leaves `onboarded`
    // as it was.
    this.completeOnboarding();
  }

  async generateIdentity(): Promise<void> {
    const { secureStore, storeBoot } = this.app;
    const words = await secureStore.mnemonic.read();
    // Stored words are used again, so a second try after a failure leads to the same identity and
    // not to a new one.
    const identity = words ? VelmuraIdentity.fromMnemonic(words) : VelmuraIdentity.generate();
    // Saved before the store and the relay are touched: an account must not exist whose words
    // could be lost.
    await secureStore.mnemonic.save(identity.phrase);
    this.app.identity = identity;
    await storeBoot.initStore();
    this.app.changed();
    await this.registerWithRelay();
  }

  registerWithRelay(): Promise<void> {
    return registerWithRelay(this.app);
  }

  completeOnboarding(): void {
    const { accounts, secureStore } = this.app;
    this.onboarded = true;
    this.tourSeen = false;
    // The fields above already hold; these writes aren't waited for.
    this.app.aside("onboarded", secureStore.onboarded.save(true));
    this.app.aside("remember_account", accounts.rememberAccount());
    this.app.aside("tour_seen", secureStore.tourSeen.save(false));
    this.app.changed();
  }
}
