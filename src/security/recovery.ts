import { Family } from "../app/family.ts";
import { restoreFromPhrase } from "./restore.ts";

/** Ways back to an account: the words shown, entered and asked for again. */
export class Recovery extends Family {
  /** Gives nothing once the account is back, or why it isn't; two of the answers in `restore.ts` are questions. */
  restoreFromPhrase(typed: string, how?: { allowNewIdentity?: boolean }): Promise<string | undefined> {
    return restoreFromPhrase(this.app, typed, how);
  }

  /** For somebody who looks at their words once more: no account may be made of the ones that nobody knew. */
  async forgetUnknownWords(): Promise<void> {
    const { onboarding, secureStore } = this.app;
    if (onboarding.onboarded) return;
    await onboarding.forgetAccount();
    await secureStore.mnemonic.remove();
    this.app.identity = undefined;
    this.app.changed();
  }
}
