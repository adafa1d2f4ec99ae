import { webHostOf } from "#build";
import { errorKind } from "#platform/log-text.ts";
import { isFullDisk } from "#platform/platform.ts";
import { diskIsFull } from "#ui/attempt.ts";
import type { Machine } from "./machine.ts";
import { UpdateInterrupted } from "./package-download.ts";
import { externalUri, type UpdateGate } from "./update-gate.ts";
import type { UpdateInfo, UpdateService } from "./update-service.ts";

/** The user can go on without a build that can't be installed here: until there is room, or until the next start. */
type Wait = "room" | "start";

export type UpdateStep =
  | { phase: "ready" | "checking" | "installing" | "installerOpen" | "opened" }
  | { phase: "downloading"; progress: number }
  | { phase: "failed"; error: string; until: Wait };

/**
 * What "Update now" sets off, up to the restart. It outlives the screen, which is built anew with a change of account:
 * a second download would write into the file of the first.
 */
export class UpdateAttempt {
  #step: UpdateStep = { phase: "ready" };
  #putOffUntil: Wait | undefined;

  constructor(
    private readonly machine: Machine,
    private readonly service: UpdateService,
    private readonly gate: UpdateGate,
    private readonly changed: () => void,
  ) {}

  get step(): UpdateStep {
    return this.#step;
  }

  get busy(): boolean {
    return !["ready", "opened", "failed"].includes(this.#step.phase);
  }

  /** The restart may come at any moment. */
  get isInstalling(): boolean {
    return this.#step.phase === "installing" || this.#step.phase === "installerOpen";
  }

  /** The build can't be installed here, and the user goes on without it. */
  get isPutOff(): boolean {
    return this.#putOffUntil !== undefined;
  }

  putOff(): void {
    this.#putOffUntil = this.#step.phase === "failed" ? this.#step.until : undefined;
    this.changed();
  }

  /** The user wants it after all, or there is room. */
  takeUp(): void {
    this.#putOffUntil = undefined;
    this.changed();
  }

  async lookForRoom(): Promise<void> {
    const { installer } = this.machine.platform;
    if (this.#putOffUntil === "room" && (await installer.hasRoom())) this.takeUp();
  }

  /** `relay` says that the relay has demanded a newer build. */
  shown(relay: boolean): void {
    const { gate, machine, service } = this;
    machine.platform.log("update", "gate_shown", { route: gate.route, pending: service.pending ?? 0, relay });
    if (!this.busy) this.#set({ phase: "ready" });
  }

  /**
   * Never fails: what went wrong is in `step`. During the download somebody may have called, or the user begun to send something,
   * so the restart is due only `whenFree`.
   */
  async go(relay: boolean, whenFree: () => Promise<void>): Promise<void> {
    if (this.busy) return;
    const { build, platform } = this.machine;
    const { route } = this.gate;
    platform.log("update", "gate_tap", { route });
    if (route !== "inApp") return this.#openExternal();
    this.#set({ phase: "checking" });
    const info = await this.gate.offer();
    if (!info && relay) return this.#openExternal();
    if (!info) return this.#fail(`Could not reach ${webHostOf(build)}. Check your connection and try again.`);
    const path = await this.#download(info);
    if (!path) return;
    await whenFree();
    await this.#installVerified(path, info);
  }

  async #download(info: UpdateInfo): Promise<string | undefined> {
    const onProgress = (progress: number) => this.#set({ phase: "downloading", progress });
    onProgress(0);
    try {
      return await this.service.downloadVerified(info, onProgress);
    } catch (error) {
      if (error instanceof UpdateInterrupted) {
        return this.#fail(
          `The download stopped at ${error.percent}% — the part already downloaded is kept. Tap below to carry on.`,
        );
      }
      this.machine.platform.log("update", "gate_fail", { err: errorKind(error) });
      this.gate.forgetOffer();
      return this.#failFor(
        error,
        "The download failed or did not check out, so nothing was installed. Tap below to try again.",
      );
    }
  }

  async #installVerified(path: string, info: UpdateInfo): Promise<void> {
    this.#set({ phase: "installing" });
    try {
      await this.service.installDownloaded(path, info);
      this.#set({ phase: "installerOpen" });
    } catch (error) {
      this.machine.platform.log("update", "install_fail", { err: errorKind(error) });
      this.gate.forgetOffer();
      this.#failFor(error, "The installer did not open. Tap below to try again.");
    }
  }

  async #openExternal(): Promise<void> {
    const { build, platform } = this.machine;
    const ok = await platform.desk.open(externalUri(build)).then(
      () => true,
      () => false,
    );
    platform.log("update", "gate_opened", { route: "downloadPage", ok });
    if (ok) this.#set({ phase: "opened" });
    else this.#fail(`Open ${webHostOf(build)}/download.html and get the new build.`);
  }

  #failFor(reason: unknown, otherwise: string): undefined {
    return isFullDisk(reason) ? this.#fail(diskIsFull, "room") : this.#fail(otherwise);
  }

  /** The build, or what it needs, may be out of reach from here for good, and the chats would be with it. */
  #fail(error: string, until: Wait = "start"): undefined {
    this.#set({ phase: "failed", error, until });
  }

  #set(step: UpdateStep): void {
    this.#step = step;
    this.changed();
  }
}
