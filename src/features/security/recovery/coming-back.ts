import { Family } from "#core/family.ts";
import { bioMismatch } from "../lock/biometric-auth.ts";
import { resetPending, unknownIdentity } from "../onboarding/restore.ts";
import { whyNoWords } from "../words/without-words.ts";
import { hashOfWords, SeedVault, type VaultSeed } from "./seed-vault.ts";

/** Lets an account come back after Velmura was installed anew, by face or finger in place of the words. */
export class ComingBack extends Family {
  readonly #vault = new SeedVault(this.app.program.platform);
  #isOn = false;
  #seed: VaultSeed | undefined;

  override async load(): Promise<void> {
    this.#isOn = await this.app.secureStore.bioRecovery.read();
  }

  get bioRecovery(): boolean {
    return this.#isOn;
  }

  /** This installation has no keys of its own, and the vault has those of the one before. */
  get hasVaultSeed(): boolean {
    return this.#seed !== undefined;
  }

  async lookIntoVault(): Promise<boolean> {
    this.#seed = await this.#vault.peek();
    return this.hasVaultSeed;
  }

  /** Gives why it can't be turned on. */
  async setBioRecovery(on: boolean): Promise<string | undefined> {
    const refusal = on ? await this.#fillVault() : undefined;
    if (refusal) return refusal;
    if (!on) await this.#vault.clear();
    await this.#keep(on);
    this.app.log("security", "bio_recovery", { on });
    return undefined;
  }

  async #fillVault(): Promise<string | undefined> {
    const { biometrics, program, secureStore } = this.app;
    const { word } = program.platform.device;
    const proveKey = await biometrics.keyProver(`Allow Velmura to come back on this ${word}`);
    if (!proveKey) {
      return `Set up a fingerprint, face recognition or a screen-lock PIN on this ${word} first.`;
    }
    const words = await secureStore.mnemonic.read();
    if (!words) return whyNoWords(this.app);
    const bioKey = await proveKey();
    if (!bioKey) return "Face ID / fingerprint / PIN did not match.";
    if (!(await this.#vault.put({ words, bioKey }))) {
      return `The system’s key ring would not keep the seed on this ${word}. Check that there is one and that it is unlocked, then try again.`;
    }
    // These may be the words that it was still to give up.
    await this.app.aside("vault_owed_fail", program.globalStore.write("vault_owed", undefined));
    // The vault has room for one account, so no other may go on promising this way back.
    for (const { slot } of program.accountSlots.entries) {
      if (slot !== this.app.slot) await program.secureStoreOf(slot).bioRecovery.keep(false);
    }
    return undefined;
  }

  /**
   * Restores the account of an earlier installation from the words left on this computer. `proveOtherwise` is asked
   * where the vault no longer says how to check the user. Gives why it didn't work.
   */
  async recoverOnThisDevice(proveOtherwise: () => Promise<boolean>): Promise<string | undefined> {
    const { biometrics, connection, log, onboarding, program, recovery, secureStore } = this.app;
    const seed = this.#seed ?? (await this.#vault.peek());
    const words = this.#seed?.words ?? (await secureStore.mnemonic.read());
    if (!words) return `Nothing was found to bring back on this ${program.platform.device.word}.`;
    if (seed?.words === words) {
      if (
        !(await biometrics.verify(seed.bioKey, `Bring Velmura back on this ${program.platform.device.word}`))
      )
        return bioMismatch;
    } else if (!(await proveOtherwise())) return undefined;

    const problem = await recovery.restoreFromPhrase(words);
    if (problem === unknownIdentity)
      return `The relay at ${connection.relayUrl} does not know your account. If it is at another one: close Velmura, and start it with “npm start -- --relay” and the address of that relay.`;
    if (problem !== undefined && problem !== resetPending) return problem;
    log("lifecycle", "reinstall_recovered", { vault: this.hasVaultSeed });
    this.#seed = undefined;
    await this.#keep(true);
    onboarding.completeOnboarding();
    return undefined;
  }

  /** For somebody who doesn't want the account that was here. */
  async startFreshInstead(): Promise<void> {
    const { accounts, secureStore, start } = this.app;
    if (this.hasVaultSeed) await this.#vault.clear();
    this.#seed = undefined;
    // A return that failed half-way has stored the words too.
    if (await secureStore.mnemonic.read()) await accounts.deleteIdentity();
    else await start.leaveWelcomeBack();
  }

  /** The user has come in with the words. If the key ring has the same, the switch says so. */
  async cameOtherwise(): Promise<void> {
    const words = this.#seed?.words;
    this.#seed = undefined;
    if (words && words === (await this.app.secureStore.mnemonic.read())) await this.#keep(true);
  }

  /** These words leave this device. While the key ring doesn't give them up, the switch stays on, and can be turned off later. */
  async forget(words: string): Promise<void> {
    await this.#vault.forget(words);
    await this.#keep(false);
  }

  /**
   * The account has moved to new words. A key ring that is closed just then keeps the old ones, which bring nobody back: the switch
   * goes off, and the next start that can takes them out.
   */
  async followMove(old: string, words: string): Promise<void> {
    const kept = await this.#vault.peek();
    const isOld = kept?.words === old;
    if (isOld && (await this.#vault.put({ ...kept, words }))) return;
    if (!isOld && (kept || !this.#isOn)) return;
    await this.app.program.globalStore.write("vault_owed", hashOfWords(old));
    await this.#keep(false);
  }

  /** The key ring has changed by now, so it counts whatever the disk says. */
  async #keep(on: boolean): Promise<void> {
    await this.app.secureStore.bioRecovery.keep(on);
    this.#isOn = on;
    this.app.changed();
  }
}
