import { Family } from "#core/family.ts";
import { bioMismatch } from "../lock/biometric-auth.ts";
import { forgetWords, resetPending, unknownIdentity } from "../onboarding/restore.ts";
import { whyNoWords } from "../words/without-words.ts";
import { SeedVault, type VaultSeed } from "./seed-vault.ts";

/** An account that can come back. One whose keys outlived its installation may be missing in the key ring, with what checks its user. */
export type Returning = Omit<VaultSeed, "bioKey"> & Partial<VaultSeed>;

/** Lets accounts come back after Velmura was installed anew, by face or finger in place of the words. */
export class ComingBack extends Family {
  readonly #vault = new SeedVault(this.app.program);
  #isOn = false;
  #found: readonly Returning[] = [];

  override async load(): Promise<void> {
    this.#isOn = await this.app.secureStore.bioRecovery.read();
  }

  get bioRecovery(): boolean {
    return this.#isOn;
  }

  /** The accounts that the key ring had when it was last asked, of everybody who has used this computer and isn't on it now. */
  get found(): readonly Returning[] {
    return this.#found;
  }

  /** Gives whether anybody can come back. Where an account's keys are still here, that is only this one. */
  async look(): Promise<boolean> {
    this.#found = this.app.onboarding.onboarded ? await this.#own() : await this.#others();
    return this.#found.length > 0;
  }

  /** Whoever shares this computer may pass its check too, so an account that is still here opens with its own PIN alone. */
  async #others(): Promise<readonly Returning[]> {
    const { accounts, program } = this.app;
    const stores = accounts.accountsOnPhone.map(({ slot }) => program.secureStoreOf(slot));
    const present = await Promise.all(stores.map(({ mnemonic }) => mnemonic.read()));
    return (await this.#vault.all()).filter(({ words }) => !present.includes(words));
  }

  async #own(): Promise<readonly Returning[]> {
    const { handles, secureStore } = this.app;
    const words = await secureStore.mnemonic.read();
    return words ? [(await this.#vault.find(words)) ?? { words, handle: handles.myHandle }] : [];
  }

  /** Gives why it can't be turned on. */
  async setBioRecovery(on: boolean): Promise<string | undefined> {
    const words = await this.app.secureStore.mnemonic.read();
    const refusal = on ? await this.#fillVault(words) : undefined;
    if (refusal) return refusal;
    if (!on && words) await this.#vault.remove(words);
    await this.#keep(on);
    this.app.log("security", "bio_recovery", { on });
    return undefined;
  }

  async #fillVault(words: string | undefined): Promise<string | undefined> {
    const { biometrics, handles, program } = this.app;
    const { word } = program.platform.device;
    const proveKey = await biometrics.keyProver(`Allow Velmura to come back on this ${word}`);
    if (!proveKey) {
      return `Set up a fingerprint, face recognition or a screen-lock PIN on this ${word} first.`;
    }
    if (!words) return whyNoWords(this.app);
    const bioKey = await proveKey();
    if (!bioKey) return "Face ID / fingerprint / PIN did not match.";
    if (await this.#vault.put({ words, handle: handles.myHandle, bioKey })) return undefined;
    return `The system’s key ring would not keep the seed on this ${word}. Check that there is one and that it is unlocked, then try again.`;
  }

  /**
   * Restores an account of an earlier installation. `proveOtherwise` is asked where the key ring doesn't say how to check the user.
   * Gives why it didn't work.
   */
  async recoverOnThisDevice(
    { bioKey, handle, words }: Returning,
    proveOtherwise: () => Promise<boolean>,
  ): Promise<string | undefined> {
    const { biometrics, connection, ended, handles, log, onboarding, program, recovery } = this.app;
    const reason = `Bring Velmura back on this ${program.platform.device.word}`;
    if (bioKey && !(await biometrics.verify(bioKey, reason))) return bioMismatch;
    if (!bioKey && !(await proveOtherwise())) return undefined;

    const problem = await recovery.restoreFromPhrase(words);
    if (problem === unknownIdentity)
      return `The relay at ${connection.relayUrl} does not know your account. If it is at another one: close Velmura, and start it with “npm start -- --relay” and the address of that relay.`;
    if (problem !== undefined && problem !== resetPending) return problem;
    log("lifecycle", "reinstall_recovered", { vault: bioKey !== undefined });
    // An account that was on this computer already has been opened in its own place.
    if (ended.aborted) return undefined;
    if (!onboarding.onboarded) {
      if (handle) await handles.takeHandle(handle);
      await onboarding.notePhrasePending();
    }
    onboarding.completeOnboarding();
    return undefined;
  }

  /** For somebody who is none of those that were here. Theirs stay as they are. */
  async startFreshInstead(): Promise<void> {
    const { accounts, onboarding, secureStore, start } = this.app;
    if (onboarding.onboarded) {
      await start.markInstalled();
      return accounts.addAccountFromSignedIn();
    }
    // A return that failed half-way has stored the words.
    if (await secureStore.mnemonic.read()) await forgetWords(this.app);
    await start.leaveWelcomeBack();
  }

  /** The user has come in, whichever way. If the key ring has their words, the switch says so. */
  async cameIn(): Promise<void> {
    this.#found = [];
    const words = await this.app.secureStore.mnemonic.read();
    if (words && (await this.#vault.find(words))) await this.#keep(true);
  }

  /** Takes these words off this device. */
  async forget(words: string): Promise<void> {
    await this.#vault.forget(words);
    await this.#keep(false);
  }

  /** The account has moved to new words. While the key ring is closed, it can't follow, and the switch goes off. */
  async followMove(old: string, words: string): Promise<void> {
    const kept = await this.#vault.find(old);
    const hasFollowed = kept !== undefined && (await this.#vault.put({ ...kept, words }));
    await this.#vault.forget(old);
    if (this.#isOn !== hasFollowed) await this.#keep(hasFollowed);
  }

  /** The user calls themselves something else, and is to find their account by that. */
  async followHandle(): Promise<void> {
    const words = this.#isOn ? await this.app.secureStore.mnemonic.read() : undefined;
    const kept = words && (await this.#vault.find(words));
    if (kept) await this.#vault.put({ ...kept, handle: this.app.handles.myHandle });
  }

  /** The key ring has changed by now, so it counts whatever the disk says. */
  async #keep(on: boolean): Promise<void> {
    await this.app.secureStore.bioRecovery.keep(on);
    this.#isOn = on;
    this.app.changed();
  }
}
