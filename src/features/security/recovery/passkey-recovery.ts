import { hour, minute } from "#core/durations.ts";
import { Family } from "#core/family.ts";
import { OncePer } from "#core/once-per.ts";
import { Serial } from "#core/serial.ts";
import { passkeySeal } from "#crypto/identity/passkey-seal.ts";
import { b64u, unb64u } from "#crypto/primitives/encoding.ts";
import { RelayException } from "#net/api/relay-errors.ts";
import type { PasskeyResult } from "#platform/credentials.ts";
import { logError } from "#platform/log-error.ts";
import { errorText } from "#platform/log-text.ts";
import { PlatformError } from "#platform/platform.ts";
import { hasOldKeys } from "../pin/account/pending-pin.ts";
import { whyNotDone } from "../sign-in/account-control-sentence.ts";
import { whyNoWords, withoutWords } from "../words/without-words.ts";

/** The answer when the user has closed the passkey's prompt. */
export const cancelled = "Cancelled.";

const noPrf = "This passkey cannot produce the key Velmura needs (PRF).";
const shortestPrf = 32;
/** Whoever has just fetched the words isn't asked again to replace the PIN. */
const prfLasts = 15 * minute;
/** How often the relay is asked whether it still has the words. */
const lookPause = hour;

/**
 * A passkey as a way back: the relay keeps the words sealed under a secret that only the passkey gives, and takes a key
 * made from that secret in place of a forgotten PIN.
 */
export class PasskeyRecovery extends Family {
  #cred: string | undefined;
  /** No other computer has it, as the browser says: it brings the user back on this one only. */
  isOnlyHere = false;
  #last: { prf: Uint8Array; at: number } | undefined;
  /** One change at the relay at a time, or a late deletion could undo a new registration. */
  readonly #turns = new Serial();
  readonly #looks = new OncePer(this.app.clock, lookPause);

  override async load(): Promise<void> {
    const { passkeyCred, passkeyOnlyHere } = this.app.secureStore;
    this.#cred = await passkeyCred.read();
    this.isOnlyHere = await passkeyOnlyHere.read();
  }

  override joined(): void {
    this.app.aside("passkey_owed_fail", this.#deleteOwed());
    if (this.passkeyRecovery && this.#looks.take("words"))
      this.app.aside(
        "passkey_look_fail",
        this.#turns.run(() => this.#parkAgain()),
      );
  }

  get passkeyRecovery(): boolean {
    return this.#cred !== undefined;
  }

  async supported(): Promise<boolean> {
    try {
      return await this.#passkeys.supported();
    } catch (error) {
      logError(this.app.log, "passkey_bridge", error);
      return false;
    }
  }

  /** Gives why it didn't work. */
  async setupPasskeyRecovery(): Promise<string | undefined> {
    const { handles, log, secureStore } = this.app;
    const words = await secureStore.mnemonic.read();
    if (!words) return whyNoWords(this.app);
    if (!(await this.supported())) return this.#unsupported("create");
    try {
      const userName = handles.myHandle ? `Velmura ${handles.myHandle}` : "Velmura";
      const made = await this.#passkeys.create(passkeySeal.salt(), userName);
      const prf = prfOf(made.prf ? made : await this.#assert(made.credId));
      if (!prf) {
        return "This passkey provider does not support the key extension Velmura needs (PRF). Try a different passkey manager.";
      }
      const cred = b64u(made.credId);
      const tag = passkeySeal.ownerTag(prf);
      await this.#turns.run(async () => {
        // Should any of this fail or be cut off, the relay may have the words, and nobody would know which to delete.
        await this.#owe({ key: passkeySeal.blobKey(made.credId), tag });
        await this.#park(made, prf, words);
        await secureStore.passkeyTag.save(tag);
        await this.#keep(cred);
      });
      await this.#registerPinRecovery(prf);
      return undefined;
    } catch (error) {
      if (error instanceof RelayException) return error.message;
      if (isCancel(error)) return cancelled;
      log("security", "passkey_setup_failed", { e: errorText(error) });
      return `The passkey could not be created. ${whyNot(error)}`;
    }
  }

  /**
   * Only a closed prompt keeps it on. A browser says the same of a passkey that is lost or deleted, so for such a one the
   * caller says `isGone`, and nothing is asked. What the relay can't be told now, it is told after the next join.
   */
  async removePasskeyRecovery({ isGone = false } = {}): Promise<typeof cancelled | undefined> {
    const { log, secureStore } = this.app;
    if (this.#cred === undefined) return undefined;
    const partial = (error: unknown) =>
      void log("security", "passkey_remove_partial", { e: errorText(error) });
    const credId = unb64u(this.#cred);
    let tag = await secureStore.passkeyTag.read();
    try {
      const prf = isGone ? undefined : prfOf(await this.#assert(credId));
      if (prf) tag = passkeySeal.ownerTag(prf);
    } catch (error) {
      if (isCancel(error)) return cancelled;
      partial(error);
    }
    const blob = tag && { key: passkeySeal.blobKey(credId), tag };
    await this.#turns.run(async () => {
      const { pinRecoveryOwed, pinRecoveryPending } = secureStore;
      if (blob) await this.#owe(blob);
      await pinRecoveryPending.remove();
      await pinRecoveryOwed.save(true);
    });
    await this.#keep(undefined);
    await Promise.all([secureStore.passkeyTag.remove(), secureStore.passkeyParked.remove()]);
    await this.#deleteOwed().catch(partial);
    return undefined;
  }

  /** On a device without the words. Fails with a `RelayException` whose text is for the user. */
  async recoverWithPasskey(): Promise<string> {
    const { clock, log, relay } = this.app;
    const { credId, prf } = await this.#anyPasskey({ tellsWhy: true });
    const blob = await relay.getRecoveryBlob(passkeySeal.blobKey(credId));
    if (!blob) {
      throw new RelayException(
        "That passkey has no recovery parked on this relay. It may have been removed from Settings, or it belongs to the other rail.",
      );
    }
    const words = passkeySeal.open(prf, blob);
    if (!words) throw new RelayException("The parked recovery could not be opened with this passkey.");
    this.#last = { prf, at: clock.now() };
    log("security", "passkey_restore");
    return words;
  }

  /** Seals the new words for the passkey, after the account has moved to them. Gives why it didn't work. */
  async resealPasskeyWords(): Promise<string | undefined> {
    const { log, secureStore } = this.app;
    if (this.#cred === undefined) return undefined;
    const words = await secureStore.mnemonic.read();
    if (!words) return withoutWords;
    try {
      const proof = await this.#assert(unb64u(this.#cred));
      const prf = prfOf(proof);
      if (!prf) {
        return "This passkey did not give the key Velmura needs. Turn passkey recovery off and on again in Settings.";
      }
      await this.#park(proof, prf, words);
      log("security", "passkey_resealed");
      return undefined;
    } catch (error) {
      if (error instanceof RelayException) return error.message;
      if (isCancel(error)) return cancelled;
      log("security", "passkey_reseal_failed", { e: errorText(error) });
      return "The passkey could not be updated. Try again in a moment.";
    }
  }

  /** What the relay takes in place of the PIN. Fails with a `RelayException` whose text is for the user. */
  async pinRecoveryFromPasskey(): Promise<string> {
    const { clock } = this.app;
    if (!this.#last || clock.now() - this.#last.at >= prfLasts) {
      const { prf } = await this.#anyPasskey({ tellsWhy: false });
      this.#last = { prf, at: clock.now() };
    }
    return passkeySeal.pinRecovery(this.#last.prf);
  }

  /** For a passkey that is older than the PIN. Gives what the user has to know, or nothing when it is done. */
  async enablePinRecoveryWithPasskey(): Promise<string | undefined> {
    if (this.#cred === undefined) return "Set up passkey recovery first.";
    try {
      const prf = prfOf(await this.#assert(unb64u(this.#cred)));
      if (!prf) return noPrf;
      await this.#registerPinRecovery(prf);
    } catch (error) {
      return isCancel(error) ? cancelled : `The passkey could not be used. ${whyNot(error)}`;
    }
    if (this.app.accountPin.pinRecoverySet) return undefined;
    return "Your passkey will stand in for your PIN once this device has been on your account 72 hours.";
  }

  /** A key that the relay refuses waits for the next try: the device may be too new, or the account has no PIN yet. */
  sendPinRecovery(): Promise<void> {
    const { accountPin, log, relay, secureStore } = this.app;
    return this.#turns.run(async () => {
      try {
        const key = await secureStore.pinRecoveryPending.read();
        if (!key || !(await this.#isSignedIn())) return;
        await relay.putPinRecovery(key);
        await secureStore.pinRecoveryPending.remove();
        accountPin.notePinRecovery(true);
        log("security", "pin_recovery_set");
      } catch (error) {
        log("security", "pin_recovery_wait", { e: (error as Error).name });
      }
    });
  }

  async #registerPinRecovery(prf: Uint8Array): Promise<void> {
    const { pinRecoveryOwed, pinRecoveryPending } = this.app.secureStore;
    await this.#turns.run(async () => {
      await pinRecoveryPending.save(passkeySeal.pinRecovery(prf));
      await pinRecoveryOwed.remove();
    });
    await this.sendPinRecovery();
  }

  async #owe(blob: { key: string; tag: string }): Promise<void> {
    const { passkeyBlobsOwed } = this.app.secureStore;
    await passkeyBlobsOwed.save([...(await passkeyBlobsOwed.read()), blob]);
  }

  /** Deletes what the relay still keeps of former passkeys, and leaves what belongs to the one that counts. */
  #deleteOwed(): Promise<void> {
    const { accountPin, relay, secureStore } = this.app;
    const { passkeyBlobsOwed, pinRecoveryOwed } = secureStore;
    return this.#turns.run(async () => {
      const blobs = await passkeyBlobsOwed.read();
      const current = this.#cred && passkeySeal.blobKey(unb64u(this.#cred));
      for (const { key, tag } of blobs)
        if (key !== current) await relay.deleteRecoveryBlob(String(key), String(tag));
      if (blobs.length > 0) await passkeyBlobsOwed.remove();
      if (!(await pinRecoveryOwed.read()) || !(await this.#isSignedIn())) return;
      await relay.deletePinRecovery();
      await pinRecoveryOwed.remove();
      accountPin.notePinRecovery(false);
    });
  }

  async #anyPasskey({ tellsWhy }: { tellsWhy: boolean }): Promise<{ credId: Uint8Array; prf: Uint8Array }> {
    if (!(await this.supported())) throw new RelayException(this.#unsupported("use"));
    const proof = await this.#assert().catch((error) => {
      if (isCancel(error)) throw new RelayException(cancelled);
      const notFound = `No passkey for Velmura was found on this ${this.app.program.platform.device.word}.`;
      throw new RelayException(tellsWhy ? `${notFound} ${whyNot(error)}` : notFound);
    });
    const prf = prfOf(proof);
    if (!prf) throw new RelayException(noPrf);
    return { credId: proof.credId, prf };
  }

  async #park({ credId, isOnlyHere }: PasskeyResult, prf: Uint8Array, words: string): Promise<void> {
    const { blobKey, ownerTag, seal } = passkeySeal;
    const key = blobKey(credId);
    const blob = seal(prf, words);
    // First, since what is kept here takes the place of what the relay has.
    await this.app.secureStore.passkeyParked.save(new Map([[key, blob]]));
    await this.app.relay.putRecoveryBlob(key, ownerTag(prf), blob);
    await this.app.secureStore.passkeyOnlyHere.save(isOnlyHere);
    this.isOnlyHere = isOnlyHere;
  }

  /**
   * With an older copy of its files the relay has lost the words, or has those from before a move, and the user would find out when they need
   * them.
   */
  async #parkAgain(): Promise<void> {
    const { log, relay, secureStore } = this.app;
    const tag = await secureStore.passkeyTag.read();
    if (this.#cred === undefined || !tag) return;
    const key = passkeySeal.blobKey(unb64u(this.#cred));
    const there = await relay.getRecoveryBlob(key);
    const kept = (await secureStore.passkeyParked.read()).get(key);
    // With old keys, it is this device's folder that was set back.
    if (kept === undefined || there === kept || (await hasOldKeys(this.app))) return;
    await relay.putRecoveryBlob(key, tag, kept);
    log("security", "passkey_parked_again");
  }

  async #keep(cred: string | undefined): Promise<void> {
    const { passkeyCred } = this.app.secureStore;
    await (cred ? passkeyCred.save(cred) : passkeyCred.remove());
    this.#cred = cred;
    this.app.log("security", "passkey_recovery", { on: cred !== undefined });
    this.app.changed();
  }

  async #isSignedIn(): Promise<boolean> {
    const { devices, secureStore } = this.app;
    return Boolean((await secureStore.token.read()) && (await devices.deviceToken()));
  }

  #assert(allow?: Uint8Array): Promise<PasskeyResult> {
    return this.#passkeys.assertion(passkeySeal.salt(), allow);
  }

  #unsupported(verb: "create" | "use"): string {
    const { word } = this.app.program.platform.device;
    return `This ${word} cannot ${verb} a passkey (a browser with passkeys and a screen lock or a security key are required).`;
  }

  get #passkeys() {
    return this.app.program.platform.passkeys;
  }
}

function prfOf({ prf }: PasskeyResult): Uint8Array | undefined {
  return prf && prf.length >= shortestPrf ? prf : undefined;
}

/** What the browser says of a passkey is written for people. Anything else has come from the relay or the disk. */
function whyNot(error: unknown): string {
  const isBrowsers = error instanceof PlatformError && error.code === "failed";
  return isBrowsers ? error.message : whyNotDone(error);
}

function isCancel(error: unknown): boolean {
  return error instanceof PlatformError && error.code === "aborted";
}
