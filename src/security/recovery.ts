import { Family } from "../app/family.ts";
import { type RestoreOptions, resetPending, restoreFromPhrase } from "./restore.ts";

const day = 24 * 3_600_000;

/** Ways back to an account: the words shown, entered and asked for again. */
export class Recovery extends Family {
  /** Gives nothing once the account is back, or why it isn't; two of the answers in `restore.ts` are no sentences. */
  restoreFromPhrase(typed: string, how?: RestoreOptions): Promise<string | undefined> {
    return this.app.onboarding.turns.run(() => restoreFromPhrase(this.app, typed, how));
  }

  /**
   * Brings the account of an earlier installation back, with the words that were left here. Whoever asks has seen that it
   * is the user's own. Gives why it didn't work.
   */
  async recoverOnThisDevice(): Promise<string | undefined> {
    const { log, onboarding, program, secureStore, start } = this.app;
    const words = await secureStore.mnemonic.read();
    if (!words) return `Nothing was found to bring back on this ${program.platform.device.word}.`;
    const problem = await this.restoreFromPhrase(words);
    if (problem !== undefined && problem !== resetPending) return problem;
    onboarding.completeOnboarding();
    start.reinstallRecovery = false;
    log("lifecycle", "reinstall_recovered", { vault: false });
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
