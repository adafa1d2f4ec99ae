import type { AppState } from "#core/hall.ts";
import type { Fields } from "#platform/platform.ts";
import type { RtcTrack } from "#platform/rtc.ts";
import { membersExcept } from "#records/group.ts";
import { shortCallId } from "../../engine/signalling/call-id.ts";
import { Lifetime } from "../../lifetime.ts";
import type { GroupCallInfo, KnownCalls } from "../known-calls.ts";
import type { GroupCallWords } from "../signalling/group-call-messages.ts";
import type { GroupSignals } from "../signalling/group-signals.ts";
import type { GroupCallState } from "./group-call-state.ts";

/** What a call has of the engine. */
export interface GroupCallHost {
  readonly app: AppState;
  readonly known: KnownCalls;
  readonly signals: GroupSignals;
  /** Several have called the group at once, and find each other in one of the calls. */
  readonly isMoving: boolean;
  /** Ends the call here, and tells the others. `notice` is for the user. */
  leave(how?: { notice: string }): Promise<void>;
}

/**
 * What all parts of one group call share. Once this device is out of the call its timers never fire, its steps never go on and
 * nothing more is sent for it.
 */
export class GroupScope extends Lifetime {
  /** Its media are being opened; the others don't know of this device yet. */
  isEntering = true;
  /** Members who have said that they leave: nothing of theirs counts until they join again. */
  readonly departed = new Set<string>();
  /** Unheard for long, or given up. They may still be in the call, and this device be the one that has lost its way. */
  readonly silent = new Set<string>();
  /** Members whom a block keeps from the user, in the call or not. */
  readonly parted = new Set<string>();
  /** Sound has flowed to somebody. */
  anyLegUp = false;
  screen: RtcTrack | undefined;

  constructor(
    readonly host: GroupCallHost,
    readonly state: GroupCallState,
    /** Names this stay in the call. */
    readonly nonce: string,
  ) {
    super(host.app);
  }

  get me(): string {
    return this.app.relayAccountId ?? "";
  }

  /** What the others are to see. A shared screen borrows the lane from the camera. */
  get videoToSend(): RtcTrack | undefined {
    return this.screen ?? this.state.localVideoTrack;
  }

  /** Sound has flowed, and now it flows to nobody. */
  get isCut(): boolean {
    const legs = [...this.state.legs.values()];
    const isAway = this.silent.size > 0 && !this.app.connection.channelJoined;
    return this.anyLegUp && (isAway || legs.length > 0) && !legs.some(({ up }) => up);
  }

  /** Who is in it, as far as this device has heard. */
  get info(): GroupCallInfo | undefined {
    return this.host.known.get(this.state.gid, this.state.cid);
  }

  get otherParticipants(): string[] {
    return [...(this.info?.participants ?? [])].filter((member) => member !== this.me);
  }

  /** Members of the group, who may be in the call, unheard, since nothing of theirs is read. */
  get blocked(): string[] {
    const group = this.app.groups.groupOf(this.state.gid);
    return group ? membersExcept(group, this.me).filter((one) => this.app.blocks.isBlocked(one)) : [];
  }

  isMember(account: string): boolean {
    const group = this.app.groups.groupOf(this.state.gid);
    return group !== undefined && membersExcept(group, this.me).includes(account);
  }

  send(words: GroupCallWords, wake?: "call" | "none", isWanted = () => !this.isOver): void {
    const { cid, gid } = this.state;
    if (!this.isOver) this.host.signals.send(gid, cid, words, { isWanted, wake });
  }

  log(event: string, fields: Fields = {}): void {
    this.app.log("gcall", event, { call: shortCallId(this.state.cid), ...fields });
  }

  /** Changes what is shown. */
  set(change: Partial<GroupCallState>): void {
    Object.assign(this.state, change);
    this.app.changed();
  }

  /** Keeps what a member has said of themselves. */
  mark(member: string, on: boolean, marked: Set<string>): void {
    if (on === marked.has(member)) return;
    if (on) marked.add(member);
    else marked.delete(member);
    this.app.changed();
  }

  get isAlone(): boolean {
    return this.otherParticipants.length === 0 && this.state.legs.size === 0;
  }

  leaveIfAlone(why: string, notice = "Everyone left the call"): void {
    if (this.isOver || this.isEntering || !this.isAlone) return;
    if (this.host.isMoving) return void this.clock.after(1000, () => this.leaveIfAlone(why, notice));
    this.log("auto_leave_alone", { why });
    void this.host.leave({ notice });
  }

  end(): void {
    this.finish();
  }
}
