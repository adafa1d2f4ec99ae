/*
 * Sends a shared screen over the direct legs and the server path, and keeps track of which members
 * say that they share theirs. Sending and telling are separate: show() hands over the track,
 * tell() sends the word to the members.
 */
import type { RtcTrack } from "#platform/rtc.ts";
import { videoFramesEncoded } from "../../engine/connection/statistics.ts";
import type { ScreenLane } from "../../screen-share.ts";
import type { GroupScope } from "../call/group-scope.ts";
import type { ServerPath } from "../call/server-path.ts";
import type { Legs } from "../mesh/legs.ts";
import type { GroupReaders } from "../signalling/group-call-messages.ts";

/** Sends a screen to everybody in the call, in the place of the camera. */
export class GroupScreenLane implements ScreenLane {
  constructor(
    private readonly call: GroupScope,
    private readonly legs: Legs,
    private readonly server: () => ServerPath,
  ) {}

  readonly readers: GroupReaders = {
    gscreen_on: (from) => this.call.mark(from, true, this.call.state.screenPeers),
    gscreen_off: (from) => this.call.mark(from, false, this.call.state.screenPeers),
  };

  get isReady(): boolean {
    return !this.call.isEntering;
  }

  async show(screen: RtcTrack | undefined): Promise<void> {
    // Set before sendVideo(), which gets no track and has to find the current one in the call.
    this.call.screen = screen;
    await this.legs.sendVideo();
    this.server().sendScreen(screen);
  }

  async framesEncoded(): Promise<number> {
    const legs = [...this.legs.all.values()].map(async (leg) => videoFramesEncoded(await leg.stats()));
    // Adds up both ways, as the screen goes over each: legs with 30 and 28 frames and a server
    // path with 0 give 58.
    const counts = await Promise.all([...legs, this.server().framesEncoded()]);
    return counts.reduce((sum, count) => sum + count, 0);
  }

  tell(on: boolean): void {
    this.call.send({ kind: on ? "gscreen_on" : "gscreen_off" });
  }
}
