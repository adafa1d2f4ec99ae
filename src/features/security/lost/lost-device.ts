import { hour, minute } from "#core/durations.ts";
import { Family } from "#core/family.ts";
import { asTexts } from "#core/json.ts";
import { lostCode, lostProof, lostVerifier } from "#crypto/identity/identity-codes.ts";
import { utf8 } from "#crypto/primitives/encoding.ts";
import { sameBytes } from "#crypto/primitives/primitives.ts";
import { insist, mayBeDone } from "#net/api/insist.ts";
import { RelayPinRequired } from "#net/api/pin-errors.ts";
import { RelayException } from "#net/api/relay-errors.ts";
import type { Proofs } from "#net/api/safety-calls.ts";
import type { Timer } from "#platform/clock.ts";
import { errorText } from "#platform/log-text.ts";
import type { Task } from "#platform/platform.ts";
import type { Json } from "#records/message.ts";
import { noSession, perhapsDone, whyNotDone } from "../sign-in/account-control-sentence.ts";

const checkEvery = 15 * minute;
const checkPause = 10 * minute;
/** How long each try of the last backup may take. */
const backupTime = 10 * minute;
/** Without a window there is one try, since the computer may be switched off at any time. */
const backupTimeAlone = 2 * minute;
/** How long a device that was reported lost has before it is erased, unless the relay says otherwise. */
const usualGrace = 48 * hour;
const notReported = "Could not reach the relay. Nothing was reported; try again when you are online.";
/** The reason of a check that no window has asked for. */
const alone = "push_headless";
const askPin = "Enter your Velmura PIN.";

export const lostTask = "lost_check";

/** Asks every hour, also while no window is open and no line to the relay could tell it. */
export function lostTaskOf(slot: string, at: number): Task {
  return { name: lostTask, slot, at, every: hour };
}

export interface LostReport {
  /** How many were reported. */
  readonly devices: number;
  /** "slow" when this device joined recently, so that the others have time to cancel it. */
  readonly lane: string;
}

/** Reports the account's other devices lost, and erases this one when it hears that it was. */
export class LostDevice extends Family {
  #checking: Promise<void> | undefined;
  #lastCheckAt = Number.NEGATIVE_INFINITY;
  #tick: Timer | undefined;
  #holdEnd: Timer | undefined;
  #erasing: Promise<void> | undefined;

  override joined(): void {
    void this.#ensureLostVerifier();
    const { clock, program, slot } = this.app;
    const task = lostTaskOf(slot, clock.now() + hour);
    this.app.aside("lost_task_fail", program.platform.tasks.schedule(task, { keepExisting: true }));
  }

  /** The code with which devices are reported lost: one for all devices of the account. */
  async lostDeviceCode(): Promise<string | undefined> {
    const identity = await this.app.accounts.storedIdentity();
    return identity && lostCode(identity);
  }

  /** Shows a device that the order to erase itself comes from the account's owner, and not from the relay. */
  async lostProof(): Promise<string | undefined> {
    const { relayAccountId, secureStore } = this.app;
    const account = relayAccountId ?? (await secureStore.accountId.read());
    const code = await this.lostDeviceCode();
    return account && code && lostProof(code, account);
  }

  /** The proofs for lost devices, with those for devices that have missed moves to new words. */
  async lostProofs(): Promise<Proofs> {
    const former = await this.app.secureStore.formerKeys.read();
    return { proof: await this.lostProof(), former: former.map(({ lost }) => lost) };
  }

  /** Only the keys that are here count: whoever has seen former words knows the proofs of those, and could erase everything. */
  async lostProofOk(proof: unknown): Promise<boolean> {
    if (typeof proof !== "string" || proof.length !== 64) return false;
    const expected = await this.lostProof().catch(() => undefined);
    return !!expected && sameBytes(utf8(proof), utf8(expected));
  }

  /** Gives the report, or why there is none. */
  async reportOtherDevicesLost(): Promise<LostReport | string> {
    const { devices, log, relay, secureStore, website } = this.app;
    if (!(await secureStore.token.read())) return notReported;
    try {
      const device = await devices.ensureDeviceId();
      await devices.deviceToken();
      const proofs = await this.lostProofs();
      const report = await insist(() => relay.reportOtherDevicesLost(device, proofs));
      log("lost", "reported_others", { n: report.devices });
      if (report.devices > 0 && report.lane === "fast")
        this.app.aside("web_after_fail", website.webAfterSecurityChange("put_out"));
      return report;
    } catch (error) {
      log("lost", "report_fail", { err: errorText(error) });
      if (error instanceof RelayException) return whyNotDone(error);
      return mayBeDone(error) ? perhapsDone : notReported;
    }
  }

  /** Takes back a report of lost devices. That also works on a reported device, and behind its lock. Gives why it didn't work. */
  async cancelLostReport({ pin }: { pin?: string } = {}): Promise<string | undefined> {
    const { accountPin, appLock, log, relay, secureStore, securityAlerts } = this.app;
    if (!(await secureStore.token.read())) return noSession;
    if (accountPin.accountPinSet && pin === undefined) return askPin;
    try {
      const cancel = (verifier?: string) => insist(() => relay.cancelLostReport(verifier));
      await (pin === undefined ? cancel() : accountPin.proving(pin, cancel));
    } catch (error) {
      if (!(error instanceof RelayException))
        return "Could not reach the relay. Try again when you are online.";
      if (error instanceof RelayPinRequired) accountPin.accountPinSet = true;
      this.app.changed();
      return whyNotDone(error);
    }
    if (pin !== undefined) this.app.aside("pin_typed_unsaved", appLock.pinTyped());
    log("lost", "report_cancelled");
    securityAlerts.settle(({ kind }) => kind === "lost_reported");
    if (this.#release()) this.#reconnect();
    return undefined;
  }

  /** This device is cut off by a report that can still be cancelled. */
  hold(eraseAt = this.app.clock.now() + usualGrace): void {
    const { clock, connection } = this.app;
    connection.noteEraseAt(eraseAt);
    this.#holdEnd?.stop();
    // Where this clock runs ahead of the relay's, the time has passed already, and the next tick asks again.
    if (eraseAt > clock.now()) this.#holdEnd = clock.at(eraseAt, () => this.checkLostQuietly("held_due"));
  }

  /** Asks the relay whether this device is held, or is to erase itself. A call while one is running joins that one. */
  checkLostQuietly(why: string): Promise<void> {
    const { program, quiet } = this.app;
    if (program.lostRun.lostPhase !== "none" || quiet.decoyActive) return Promise.resolve();
    // Whoever had to ask has no connection on which a flag could come, so it keeps asking.
    this.armLostLockedTick();
    this.#checking ??= this.#check(why).finally(() => {
      this.#checking = undefined;
    });
    return this.#checking;
  }

  /** Asks whether this device was reported lost, unless it is connected: then it is told. */
  async checkInBackground(): Promise<void> {
    if (!this.app.connection.channelJoined) await this.checkLostQuietly(alone);
  }

  armLostLockedTick(): void {
    this.#tick?.stop();
    this.#tick = this.app.clock.every(checkEvery, () => this.lostWhileLocked("locked_tick"));
  }

  /** Checks when that is due. Only a device that is locked or turned away has to: any other is told at once. */
  async lostWhileLocked(why: string): Promise<void> {
    const { accountPin, appLock, clock, connection, devices, onboarding } = this.app;
    // Whoever waits to replace a forgotten PIN may be a thief, and nothing is connected meanwhile.
    const turnedAway =
      connection.eraseAt !== undefined ||
      connection.signInNeeded ||
      accountPin.isRefused ||
      accountPin.waitsForReset ||
      devices.deviceBlocked;
    const isDue = clock.now() - this.#lastCheckAt >= checkPause || clock.now() < this.#lastCheckAt;
    if (onboarding.onboarded && (appLock.locked || turnedAway) && isDue) await this.checkLostQuietly(why);
  }

  /** Erases this device, if the flag names it and proves itself. */
  async onLostFlag({ targets, proof, former }: Json, backupBudget?: number): Promise<void> {
    const { devices, ended, log, program, quiet, slot } = this.app;
    const { lostRun } = program;
    const isTarget = Array.isArray(targets) && devices.deviceId && targets.includes(devices.deviceId);
    if (!isTarget) return log("lost", "flag_not_me");
    const proofs = await Promise.all([proof, ...asTexts(former)].map((one) => this.lostProofOk(one)));
    // An account that is being left hears the flag again when it is next opened.
    if (lostRun.lostPhase !== "none" || ended.aborted || quiet.switching) return;
    if (!proofs.includes(true)) return log("lost", "flag_unproven");
    const marked = lostRun.begin(slot);
    this.app.changed();
    await marked;
    log("lost", "flag_received");
    await this.app.aside("lost_backup_fail", this.#lastBackup(backupBudget));
    await this.finishErasing();
  }

  /** To where this device backs up already, or else to Velmura's cloud. A run that was killed goes on without it. */
  async #lastBackup(budget?: number): Promise<void> {
    const { accounts, backups, clock, log, program, storeBoot } = this.app;
    const { places, restore, run } = backups;
    if (!backups.keys.canSeal) return;
    if (places.placesOn.length === 0 && !(await places.borrowCloud())) return;
    program.lostRun.noteBackup("running");
    this.app.changed();
    let ok = false;
    const tryOnce = async () => {
      // Whatever is under way would have it refused, and may be the first backup of all.
      if (await run.underWay) ok = true;
      await this.app.until(() => !restore.restoring && !restore.deleting);
      if (await run.backupNow()) ok = true;
    };
    try {
      await this.app.hangUp();
      this.app.identity ??= await accounts.storedIdentity();
      const attempts = budget === undefined ? 2 : 1;
      for (let attempt = 0; attempt < attempts && !ok && (await storeBoot.openStore()); attempt++) {
        if (attempt > 0) await clock.sleep(5000);
        // A try that takes too long is still under way, so it is the last.
        await clock.within(budget ?? backupTime, tryOnce);
      }
    } finally {
      program.lostRun.noteBackup(ok ? "done" : "none");
      log("lost", "backup", { ok });
    }
  }

  /** What follows an accepted flag. Whatever fails on the way, the account goes. */
  finishErasing(): Promise<void> {
    this.#erasing ??= this.#erase();
    return this.#erasing;
  }

  async #erase(): Promise<void> {
    const { accounts, program } = this.app;
    void program.push.cancelAll();
    await this.app.aside("lost_close_fail", accounts.teardownSession());
    await this.#confirmErased().catch(() => {});
    const allGone = await accounts.deleteIdentity();
    program.lostRun.end(allGone);
    program.app.changed();
  }

  async #confirmErased(): Promise<void> {
    const { devices, relay, secureStore } = this.app;
    if (await secureStore.token.read()) await relay.confirmLostErased(await devices.ensureDeviceId());
  }

  async #check(why: string): Promise<void> {
    const { clock, connection, devices, ended, log, relay, secureStore } = this.app;
    try {
      if (!(await secureStore.token.read())) return;
      const device = devices.deviceId ?? (await devices.ensureDeviceId());
      this.#lastCheckAt = clock.now();
      const { flag, pending } = await relay.lostCheck(device);
      log("lost", "check", { why, open: flag !== undefined, ...(pending && { held: true }) });
      if (flag) await this.onLostFlag(flag, why === alone ? backupTimeAlone : undefined);
      else if (pending) this.hold(pending.eraseAt);
      else if (this.#release()) {
        // The relay has just said the opposite, so an immediate try might go round in circles.
        if (why === "held") connection.connectLater();
        else this.#reconnect();
      } else if (devices.deviceBlocked && why !== "held") {
        // The owner may have found this device before it heard that it was to erase itself. If it is still blocked, the relay doesn't
        // answer here.
        await relay.listDevices();
        this.#reconnect();
      }
    } catch (error) {
      if (!ended.aborted) log("lost", "check_fail", { why, e: (error as Error).name });
    }
  }

  /** Gives whether this device was held. */
  #release(): boolean {
    const { connection } = this.app;
    const wasHeld = connection.eraseAt !== undefined;
    this.#holdEnd?.stop();
    connection.noteEraseAt(undefined);
    return wasHeld;
  }

  #reconnect(): void {
    this.app.aside("connect_fail", this.app.connection.connectChannel());
  }

  /** Lets the relay check the code in a report that doesn't come from a device. Tried at each join until it has worked. */
  async #ensureLostVerifier(): Promise<void> {
    const { ended, log, relay, relayAccountId, secureStore } = this.app;
    try {
      if (!relayAccountId || (await secureStore.lostVerifierFor.read()) === relayAccountId) return;
      const code = await this.lostDeviceCode();
      if (!code) return;
      await relay.putLostVerifier(lostVerifier(code));
      await secureStore.lostVerifierFor.save(relayAccountId);
      log("lost", "verifier_registered");
    } catch (error) {
      if (!ended.aborted) log("lost", "verifier_fail", { err: errorText(error) });
    }
  }
}
