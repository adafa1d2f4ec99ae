import { Family } from "#core/family.ts";
import { Serial } from "#core/serial.ts";
import { recoveryQr } from "#crypto/identity/recovery-qr.ts";
import type { Timer } from "#platform/clock.ts";
import type { Conversation } from "#records/conversation.ts";
import { appPin } from "../pin/app-pin.ts";
import { type DuressCheck, type DuressStep, duress } from "./duress.ts";
import { fewestTaps, recorded, tapsOf, watched } from "./tap-pattern.ts";

/** How long a chat that couldn't be taken out waits for the next try, in milliseconds. */
const nextTry = 10_000;

/**
 * What somebody sees who makes the user unlock: a second history with chosen chats, opened by a pattern of taps. Each
 * account has all that belongs to it from the beginning, so nobody can tell from the disk whether it was ever set up.
 */
export class QuietSession extends Family {
  /** This application is the quiet one, for all its life. */
  readonly decoyActive: boolean = this.app.program.quietSwitch.session !== undefined;
  /** This application is about to give way to the other one, and shows nothing but its lock any more. */
  switching = false;
  /** The chats that the quiet session shows. */
  decoyVisible: readonly string[] = [];
  /** The chat of whoever is told when it is opened; nobody when it's empty. */
  decoyContact = "";
  duressRecording = false;
  /** The take that is being recorded, or the last one. */
  duressSteps: readonly DuressStep[] = [];
  /** Kept while the second take is recorded. */
  duressFirstTake: readonly DuressStep[] | undefined;
  #taps: readonly DuressStep[] = [];
  #lastTapAt = 0;
  readonly #evaluations = new Serial();
  readonly #choices = new Serial();
  /** Chats that were taken out while the disk was full, until they have gone. */
  readonly #leaving = new Map<string, Timer>();

  /**
   * For the history, before it finishes deleting and shows the chats: whatever came earlier would be missing in the quiet
   * one.
   */
  async beginCopying(): Promise<void> {
    if (this.decoyActive) return;
    await this.#choices.run(async () => {
      this.decoyVisible = await this.app.secureStore.duressVisible.read();
      if (this.decoyVisible.length > 0) await this.#mirror(this.decoyVisible);
    });
  }

  override async storeOpened(): Promise<void> {
    if (this.decoyActive) return;
    const { clock, log, messageStore, secureStore } = this.app;
    const key = await secureStore.readOrCreateStoreBKey();
    const begun = await messageStore.ensureStoreB(key, clock.now());
    const salt = await secureStore.readOrCreateDuressSalt();
    if (!(await secureStore.duressCheck.read())) {
      await secureStore.duressCheck.save(duress.check(salt, duress.unreachableSecret()));
    }
    if ((await secureStore.duressContact.read()) === undefined) await secureStore.duressContact.save("");
    this.decoyContact = (await secureStore.duressContact.read()) ?? "";
    // Once more, since the file may only just have been begun.
    await this.#choices.run(async () => {
      this.decoyVisible = await secureStore.duressVisible.read();
      await this.#mirror(this.decoyVisible);
    });
    if (begun) log("lifecycle", "store_b_created");
  }

  override async chatDeleted({ contact: { id } }: Conversation): Promise<void> {
    // A failure would be logged with its place in here. A person without a chat is told nothing anyway.
    if (this.decoyContact === id) await this.setDuressContact("").catch(() => {});
    if (this.decoyVisible.includes(id)) await this.setDuressVisible(id, false).catch(() => {});
  }

  async setDuressContact(chat: string): Promise<void> {
    await this.app.secureStore.duressContact.save(chat.trim());
    this.decoyContact = chat.trim();
    this.app.changed();
  }

  /**
   * From now on, new messages of this chat go into the quiet history too; or the chat leaves it. While it can't, it stays
   * chosen, and that is tried again.
   */
  setDuressVisible(chat: string, on: boolean): Promise<void> {
    return this.#choices.run(async () => {
      this.#leaving.get(chat)?.stop();
      this.#leaving.delete(chat);
      const visible = [...this.decoyVisible.filter((one) => one !== chat), ...(on ? [chat] : [])];
      try {
        // In this order, a kill in between leaves no chat in the quiet history whose switch reads off.
        if (!on) await this.#mirror(visible);
        await this.app.secureStore.duressVisible.save(visible);
      } catch (error) {
        if (!on) this.#leaveLater(chat);
        throw error;
      }
      this.decoyVisible = visible;
      this.app.changed();
      if (on) await this.#mirror(visible);
    });
  }

  #leaveLater(chat: string): void {
    const leave = () => {
      // Behind the lock, nothing may open the history.
      if (!this.app.storeBoot.isOpen) return this.#leaveLater(chat);
      // Not logged, since nothing may tell that this was ever set up.
      return this.setDuressVisible(chat, false).catch(() => {});
    };
    this.#leaving.set(chat, this.app.clock.after(nextTry, leave));
  }

  /** Gives why it can't be this one. In the quiet session it seems to work, and changes nothing. */
  async setDuressSecret(given: string): Promise<string | undefined> {
    const { secureStore } = this.app;
    const secret = given.trim();
    if (!duress.plausible(secret)) return "Use at least 4 characters.";
    if (this.decoyActive) return undefined;
    const words = await secureStore.mnemonic.read();
    if (words && recoveryQr.normalise(words) === recoveryQr.normalise(secret))
      return "That is your recovery phrase. Choose something else.";
    if (await this.#isAppPin(secret).catch(() => false)) return "Choose something else.";
    await secureStore.duressCheck.save(duress.check(await secureStore.readOrCreateDuressSalt(), secret));
    return undefined;
  }

  /** What a secret is checked against. */
  async duressCheck(): Promise<DuressCheck | undefined> {
    const { program, secureStore } = this.app;
    if (this.decoyActive) return program.quietSwitch.session?.duressCheck;
    const value = await secureStore.duressCheck.read();
    return value ? { salt: await secureStore.readOrCreateDuressSalt(), value } : undefined;
  }

  /** Never fails. */
  async isSecret(candidate: string): Promise<boolean> {
    const check = await this.duressCheck().catch(() => undefined);
    return check !== undefined && duress.matches(check, candidate);
  }

  duressStartRecording(): void {
    this.#record(true, []);
  }

  /** Keeps the take that was just recorded as the first, and begins the second. */
  duressRepeatRecording(): void {
    this.duressFirstTake = this.duressSteps;
    this.duressStartRecording();
  }

  duressStopRecording(): void {
    this.#record(false, this.duressSteps);
  }

  duressResetRecording(): void {
    this.duressFirstTake = undefined;
    this.#record(false, []);
  }

  /** A tap on a cell of the window's grid. Done once all has happened that comes of it. */
  async duressTouch(column: number, row: number): Promise<void> {
    const spot = { surface: this.#surface, column, row };
    if (this.duressRecording) return this.#record(true, recorded(this.duressSteps, spot));
    const now = this.app.clock.now();
    this.#taps = watched(this.#taps, spot, now - this.#lastTapAt);
    this.#lastTapAt = now;
    if (tapsOf(this.#taps) < fewestTaps) return;
    const secret = duress.patternSecret(this.#taps);
    await this.#evaluations.run(async () => {
      if (!(await this.isSecret(secret))) return;
      this.#taps = [];
      await this.switchDuress();
    });
  }

  /** Into the quiet session, or out of it. This application ends. */
  async switchDuress(): Promise<void> {
    const { quietSwitch } = this.app.program;
    if (this.#beginSwitch()) await (this.decoyActive ? quietSwitch.leave() : quietSwitch.enter());
  }

  /** For the lock, when the secret was typed there. */
  async unlockDecoy(): Promise<boolean> {
    if (this.decoyActive) {
      await this.app.storeBoot.openStore();
      this.app.appLock.noteOpened();
    } else await this.switchDuress();
    return true;
  }

  /** The real PIN or the words have opened the lock of the quiet session. Gives whether the real account is open. */
  async endForOwner(): Promise<boolean> {
    return this.#beginSwitch() && this.app.program.quietSwitch.leave({ isOwner: true });
  }

  /** Somebody else wants to use Velmura, and is shown what a start would show them. */
  async endForOthers(): Promise<void> {
    if (this.#beginSwitch()) await this.app.program.quietSwitch.leaveToOthers();
  }

  #beginSwitch(): boolean {
    const { ended, program, start } = this.app;
    // Behind the gate, the erasing of a lost device would delete nothing.
    const isErasing = program.lostRun.lostPhase !== "none";
    if (this.switching || ended.aborted || !start.bootstrapped || isErasing) return false;
    this.switching = true;
    this.app.changed();
    return true;
  }

  /** The screen on which a spot was tapped: elsewhere, the spot means something else. The chat beside the list belongs to the home. */
  get #surface(): string {
    const { appLock, home, navigation, pages } = this.app;
    if (appLock.appLockEnabled && appLock.locked) return "lock";
    const [first, second] = pages.stack;
    if (!first) return home.isCovered ? "push" : `home${navigation.homeTab}`;
    return !second && first.View.displayName === "SettingsRoot" ? "home4" : "push";
  }

  #record(isOn: boolean, steps: readonly DuressStep[]): void {
    this.duressRecording = isOn;
    this.duressSteps = steps;
    this.app.changed();
  }

  async #isAppPin(secret: string): Promise<boolean> {
    const { program, secureStore } = this.app;
    return appPin.verify(secret, await secureStore.appPin.read(), program.platform.jobs);
  }

  async #mirror(chats: readonly string[]): Promise<void> {
    if (this.decoyActive) return;
    const { messageStore, secureStore } = this.app;
    await messageStore.enableMirror(await secureStore.readOrCreateStoreBKey(), new Set(chats));
  }
}
