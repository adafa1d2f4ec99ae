import { Family } from "#core/family.ts";
import {
  type RestoreOptions,
  resetPending,
  restoreFromPhrase,
  unknownIdentity,
} from "../onboarding/restore.ts";

const day = 24 * 3_600_000;

/** What a device says that was let in without the words, wherever they are needed. */
export const withoutWords =
  "This device does not keep your 12 words, so it cannot do this. Do it on a phone that has them.";

/** Ways back to an account: the words shown, entered and asked for again. */
export class Recovery extends Family {
  /** The account may come back after Velmura was installed anew: its words stay in the keys of this computer. */
  bioRecovery = false;

  override async load(): Promise<void> {
    this.bioRecovery = await this.app.secureStore.bioRecovery.read();
  }

  /** Undefined on success, else the reason for the user, or one of `resetPending` and `unknownIdentity`. */
  restoreFromPhrase(typed: string, how?: RestoreOptions): Promise<string | undefined> {
    return this.app.onboarding.turns.run(() => restoreFromPhrase(this.app, typed, how));
  }

  /**
   * Restores the account of an earlier installation from the words left on this computer. The caller has verified
   * the user. Returns the reason if it fails.
   */
  async recoverOnThisDevice(): Promise<string | undefined> {
    const { log, onboarding, program, secureStore, start } = this.app;
    const words = await secureStore.mnemonic.read();
    const problem = words ? await this.restoreFromPhrase(words) : unknownIdentity;
    if (problem === unknownIdentity) {
      return `Nothing was found to bring back on this ${program.platform.device.word}.`;
    }
    if (problem !== undefined && problem !== resetPending) return problem;
    onboarding.completeOnboarding();
    start.reinstallRecovery = false;
    log("lifecycle", "reinstall_recovered", { vault: false });
    this.app.changed();
    return undefined;
  }

  /** The caller has verified the user. Returns the reason if it can't be turned on. */
  async setBioRecovery(on: boolean): Promise<string | undefined> {
    const { accountPin, devices, log, secureStore } = this.app;
    if (on && !(await secureStore.mnemonic.read())) {
      return devices.linkedWithoutWords ? withoutWords : accountPin.noIdentity;
    }
    this.bioRecovery = on;
    await secureStore.bioRecovery.save(on);
    log("security", "bio_recovery", { on });
    this.app.changed();
    return undefined;
  }

  /** Nobody has said yet that they wrote the words down. */
  get phraseNeedsSaving(): boolean {
    const { devices, onboarding } = this.app;
    return onboarding.onboarded && onboarding.phrasePendingSince !== undefined && !devices.linkedWithoutWords;
  }

  /** For those who still haven't after a day. */
  get showPhraseNudge(): boolean {
    const { clock, onboarding } = this.app;
    const { phraseNudgeDismissed, phrasePendingSince = 0 } = onboarding;
    return this.phraseNeedsSaving && !phraseNudgeDismissed && clock.now() - phrasePendingSince > day;
  }
}
