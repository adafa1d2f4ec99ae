import { day } from "#core/durations.ts";
import { Door } from "#core/family.ts";
import { type RestoreOptions, restoreFromPhrase } from "../onboarding/restore.ts";
import { ComingBack } from "./coming-back.ts";
import { PasskeyRecovery } from "./passkey-recovery.ts";
import { Pieces } from "./pieces.ts";

/** Ways back to an account. All of them end in its twelve words. */
export class Recovery extends Door {
  readonly comingBack = new ComingBack(this.app);
  readonly passkey = new PasskeyRecovery(this.app);
  readonly pieces = new Pieces(this.app);
  #codeMadeAt: number | undefined;

  override async load(): Promise<void> {
    this.#codeMadeAt = await this.app.secureStore.recoveryCodeAt.read();
  }

  /** The code held the old words. */
  override async identityReplaced(): Promise<void> {
    this.#codeMadeAt = undefined;
    await this.app.secureStore.recoveryCodeAt.remove();
  }

  /** Undefined on success, else the reason for the user, or one of `resetPending` and `unknownIdentity`. */
  restoreFromPhrase(typed: string, how?: RestoreOptions): Promise<string | undefined> {
    return this.app.onboarding.turns.run(() => restoreFromPhrase(this.app, typed, how));
  }

  /** When the last printable code was made on this device. */
  get recoveryCodeMadeAt(): number | undefined {
    return this.#codeMadeAt;
  }

  async noteRecoveryCodeMade(): Promise<void> {
    const { clock, log, secureStore } = this.app;
    this.#codeMadeAt = clock.now();
    await secureStore.recoveryCodeAt.keep(this.#codeMadeAt);
    log("security", "recovery_code_made");
    this.app.changed();
  }

  /** Whether nobody has said yet that they wrote the words down. */
  get phraseNeedsSaving(): boolean {
    const { devices, onboarding } = this.app;
    return onboarding.onboarded && onboarding.phrasePendingSince !== undefined && !devices.linkedWithoutWords;
  }

  /** Some backup doesn't arrive, or no new computer could open it. */
  get backupsNeedCare(): boolean {
    const { places } = this.app.backups;
    return places.placesOn.some(({ id }) => places.needsCare(id));
  }

  /** What would keep the account from coming back if this computer broke tonight. One thing at a time, to be said above the chats. */
  get gap(): "words" | "backups" | "pieces" | undefined {
    if (this.showPhraseNudge) return "words";
    if (this.app.backups.schedule.placeToMend) return "backups";
    return this.pieces.areTooFew ? "pieces" : undefined;
  }

  /** For those who still haven't after a day. */
  get showPhraseNudge(): boolean {
    const { clock, onboarding } = this.app;
    const { phraseNudgeDismissed, phrasePendingSince = 0 } = onboarding;
    return this.phraseNeedsSaving && !phraseNudgeDismissed && clock.now() - phrasePendingSince > day;
  }
}
