import { Family } from "#core/family.ts";
import type { AppState } from "#core/hall.ts";
import type { Timer } from "#platform/clock.ts";
import type { Conversation } from "#records/conversation.ts";
import { attachable, type Message } from "#records/message.ts";
import type { SnackOptions } from "#ui/over/notices/snacks.ts";
import type { CallEngine } from "../engine/call-engine.ts";
import type { CallPhase } from "../engine/call-session.ts";
import type { GroupCallEngine } from "../group/group-call-engine.ts";

const noticeLasts = 4000;

/** Where a call is in the window, over all of it or in a bar, and what the window does for it meanwhile. */
export class CallScreen extends Family {
  #minimized = false;
  #notice: { readonly text: string; readonly timer: Timer } | undefined;
  #letSleep: (() => void) | undefined;
  /** The call in which the user knows that nobody sees them. */
  #unseenIn: string | undefined;

  constructor(app: AppState, engine: CallEngine, group: GroupCallEngine) {
    super(app);
    engine.follow({ phase: (phase) => this.#followPhase(phase) });
    group.follow({ phase: () => this.#syncCallService() });
  }

  /** The call goes on in a bar above the pages. */
  get isDocked(): boolean {
    const { engine, keyguard } = this.app.calls;
    return this.#minimized && engine.phase === "active" && !keyguard.phoneLocked;
  }

  /** The call has the whole window. */
  get isOnScreen(): boolean {
    return this.app.calls.engine.phase !== "idle" && !this.isDocked;
  }

  get callNotice(): string | undefined {
    return this.#notice?.text;
  }

  /** Whether the user has chosen to go on with this call without being seen. */
  get goesOnUnseen(): boolean {
    return this.#unseenIn !== undefined && this.#unseenIn === this.app.calls.live?.recordsKey;
  }

  goOnUnseen(): void {
    this.#unseenIn = this.app.calls.live?.recordsKey;
    this.app.changed();
  }

  /** Only a call that is connected is docked: asked for while it connects, that happens when it has. */
  async setCallMinimized(minimized: boolean): Promise<void> {
    const { calls, log } = this.app;
    if (minimized && !this.#minimized && calls.keyguard.phoneLocked) {
      const call = calls.engine.current;
      log("call", "minimize_needs_unlock");
      if (!(await calls.keyguard.unlockPhone()) || calls.engine.current !== call) return;
    }
    if (minimized === this.#minimized) return;
    this.#minimized = minimized;
    log("call", "surface", { e: minimized ? "minimize" : "restore" });
    this.app.changed();
  }

  /** A newer one takes the place of an older. */
  showCallNotice(text: string): void {
    this.#notice?.timer.stop();
    const timer = this.app.clock.after(noticeLasts, () => {
      this.#notice = undefined;
      this.app.changed();
    });
    this.#notice = { text, timer };
    this.app.changed();
  }

  /** For what mustn't be missed: a call's screen may be out of sight, or gone. */
  tell(text: string, options?: SnackOptions): void {
    const { calls, snacks } = this.app;
    if (calls.live && !calls.isDocked) this.showCallNotice(text);
    else snacks.showVelmuraSnack(text, options);
  }

  isLiveCallChat(chat: Conversation): boolean {
    return this.app.calls.live?.chat === chat;
  }

  /** A message of the other side has arrived in this chat, which the call's screen may be hiding. */
  noteArrival(chat: Conversation, { mediaKind }: Message): void {
    if (attachable.has(mediaKind) && this.isLiveCallChat(chat))
      this.showCallNotice("Received an attachment · in this call’s records");
  }

  override stop(): void {
    this.#letSleep?.();
    this.#letSleep = undefined;
  }

  #followPhase(phase: CallPhase): void {
    if (phase !== "active") this.#minimized = false;
    this.#syncCallService();
    if (phase === "idle") this.app.aside("power_info_fail", this.app.power.refreshPowerInfo("call_end"));
  }

  /** Keeps the computer awake during a call, when nobody touches it. */
  #syncCallService(): void {
    const running = this.app.calls.live?.isTaken ?? false;
    if (running === (this.#letSleep !== undefined)) return;
    this.#letSleep?.();
    this.#letSleep = running ? this.app.program.platform.display.keepAwake() : undefined;
    if (running) this.app.log("call", "fg_service");
  }
}
