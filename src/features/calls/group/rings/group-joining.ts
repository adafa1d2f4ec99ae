import { minute } from "#core/durations.ts";
import { Family } from "#core/family.ts";
import type { AppState } from "#core/hall.ts";
import { logError } from "#platform/log-error.ts";
import { errorText } from "#platform/log-text.ts";
import { type Group, isCallWith } from "#records/group.ts";
import type { CallEngine } from "../../engine/call-engine.ts";

/** For so long an answer waits for the computer to be unlocked. */
const unlockMs = minute;
const relayMs = 15_000;
/** For so long after a call has moved, its group's call is joined without a ring. */
export const moveMs = minute;

interface Moved {
  readonly peer: string;
  readonly gid: string;
  readonly until: number;
  /** As they were in the call between two. */
  readonly muted: boolean;
  readonly camera: boolean;
}

/** Joins the calls of groups: from a ring, from the chat, and when a call between two goes on in a group. */
export class GroupJoining extends Family {
  /** The group whose ring the user has answered last, until they are in its call. */
  #answered: string | undefined;
  #moved: Moved | undefined;
  /** The call between two that has ended here last: the user has hung up, or has answered it on another device. */
  #over: string | undefined;
  /** The group in which the other side goes on with it. */
  #leftBehind: { readonly gid: string | undefined; readonly until: number } | undefined;

  constructor(app: AppState, engine: CallEngine) {
    super(app);
    engine.follow({
      moved: (peer, gid) => this.#onCallMoved(peer, gid),
      phase: (phase, before, { callId }) => {
        // Any other end is shown first, unless the user takes the call into a group as well.
        const isOwnChoice = before !== "ended" || this.app.calls.moving.isUnderWay;
        if (phase === "idle" && isOwnChoice) this.#over = callId;
      },
      control: (_, said) => {
        if (said.kind === "end" && said.callId === this.#over)
          this.#leftBehind = { gid: said.gid, until: app.clock.now() + moveMs };
      },
    });
  }

  /** The peer takes a call there that is over here, and this device doesn't ring for that. Later calls there ring. */
  takeLeftBehind(gid: string): boolean {
    const left = this.#leftBehind;
    if (left?.gid !== gid) return false;
    this.#leftBehind = undefined;
    return this.app.clock.now() <= left.until;
  }

  /**
   * Both sides of a call have added somebody at once, and are in a group each. That whose id sorts first stands. The peer names it,
   * so it has to be made for the call as well, and the own call to have just begun.
   */
  givesWayTo(gid: string, peer: string): boolean {
    const { calls, clock, groups } = this.app;
    const { state } = calls.group.live ?? {};
    if (!state || state.gid <= gid || state.clock.elapsedMs(clock.now()) > moveMs) return false;
    const areForCall = [state.gid, gid].every((id) => isCallWith(groups.groupOf(id), peer));
    return areForCall && this.takeLeftBehind(gid);
  }

  /** Joins, or gives a text for the user that says why not. */
  async joinOrExplain(
    gid: string,
    how: { muted?: boolean; openCamera?: boolean } = {},
  ): Promise<string | undefined> {
    const { calls, log } = this.app;
    try {
      if (await calls.group.join(gid, how)) return undefined;
      return this.#whyNot(gid, "Could not join the call. Try again.");
    } catch (error) {
      logError(log, "gcall_join_fail", error);
      const text = calls.group.infoFor(gid)?.video
        ? "Could not join the call — check the microphone and camera permission and your connection, then try again."
        : "Could not join the call — check the microphone permission and your connection, then try again.";
      return this.#whyNot(gid, text);
    }
  }

  /** The user has answered the group's ring. What prevents the call is told in the chat. */
  async joinAnsweredGroup(gid: string, { camera = true } = {}): Promise<void> {
    const { calls, log } = this.app;
    if (this.#answered === gid) return log("gcall", "answer_join_dup");
    this.#answered = gid;
    try {
      if (!(await this.#isUnlocked())) return;
      await this.#untilJoined();
      if (this.#answered !== gid || calls.group.gid === gid) return log("gcall", "answer_join_raced");
      const refusal = await this.joinOrExplain(gid, { openCamera: camera });
      log("gcall", refusal ? "answer_join_fail" : "answer_join", { cam: camera });
      if (refusal) calls.group.noteForChat(refusal);
      else calls.groupSurface.request(gid);
    } finally {
      if (this.#answered === gid) this.#answered = undefined;
    }
  }

  /** Gives whether this is the invitation for which a moved call has waited. Then the user is in it without a ring. */
  takeMovedInto(group: Group, from: string): boolean {
    const moved = this.#moved;
    if (!moved || moved.gid !== group.id || moved.peer !== from) return false;
    this.#moved = undefined;
    // Who talks to somebody else by now, or has since, is rung as usual: the microphone mustn't open by itself after that call.
    const { live, moving } = this.app.calls;
    const isElsewhere = !moving.isUnderWay || (live && live.chat?.contact.accountId !== from);
    if (isElsewhere || this.app.clock.now() > moved.until || !isCallWith(group, from)) return false;
    this.app.aside("moved_join_fail", this.#joinMovedCall(moved));
    return true;
  }

  /** The peer names the group. Only one that was made for the call may open the microphone without a ring. */
  #onCallMoved(peer: string, gid: string): void {
    const { calls, clock, groups, log } = this.app;
    const { cameraOn = false, muted = false, video = false } = calls.engine.current ?? {};
    this.#moved = { peer, gid, until: clock.now() + moveMs, muted, camera: video && cameraOn };
    log("gcall", "moved_wait");
    const group = groups.groupOf(gid);
    if (group && calls.group.infoFor(gid)?.participants.has(peer)) this.takeMovedInto(group, peer);
  }

  async #joinMovedCall({ camera, gid, muted }: Moved): Promise<void> {
    const { calls, log } = this.app;
    calls.moving.begin(gid);
    // The call between the two ends in this very turn.
    await undefined;
    const refusal = await this.joinOrExplain(gid, { muted, openCamera: camera });
    log("gcall", "moved_join", { ok: !refusal });
    if (refusal) calls.moving.fail(refusal);
    else calls.groupSurface.request(gid);
  }

  #whyNot(gid: string, otherwise: string): string {
    const { group, live } = this.app.calls;
    const call = group.infoFor(gid);
    if (!call) return "That call has ended.";
    if (live) return "You are already in another call — leave it to join this one.";
    if (group.isFull(call)) return call.video ? "This video call is full." : "This call is full.";
    return otherwise;
  }

  async #isUnlocked(): Promise<boolean> {
    const { calls, clock, log, settings } = this.app;
    if (!calls.keyguard.phoneLocked || settings.answerCallsWithoutUnlock) return true;
    log("gcall", "answer_unlock_prompt");
    const ok = await clock.within(unlockMs, (late) => calls.keyguard.unlockPhone(late)).catch(() => false);
    if (!ok) log("gcall", "answer_unlock_cancel");
    return ok;
  }

  /** Waits for the relay for a while. Without it the call is joined anyway, and the others hear of it later. */
  async #untilJoined(): Promise<void> {
    const { clock, connection } = this.app;
    await clock
      .within(relayMs, (late) => this.app.until(() => connection.channelJoined || late.aborted))
      .catch((error) => this.app.log("gcall", "answer_join_offline", { err: errorText(error) }));
  }
}
