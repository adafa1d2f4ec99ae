import { Family } from "#core/family.ts";
import type { AppState } from "#core/hall.ts";
import type { GroupCallEngine } from "../group-call-engine.ts";

/** A picture of the members as the screen of the call shows them. */
export interface StageFrame {
  readonly width: number;
  readonly height: number;
  readonly rgba: Uint8ClampedArray;
}

/** Without a size, the picture has that of the stage itself. */
type TakePicture = (size?: { width: number; height: number }) => StageFrame;

/** Where the group call is in the window: on its screen, in a bar above the pages, or waiting for its screen to be opened. */
export class GroupSurface extends Family {
  #wanted: string | undefined;
  #minimized = false;
  #screens = 0;
  /** For recordings. There is none while no screen of the call is open. */
  pictureOfStage: TakePicture | undefined;

  constructor(app: AppState, engine: GroupCallEngine) {
    super(app);
    engine.follow({
      moved: (gid) => this.request(gid),
      phase: (phase) => {
        if (phase === "active") return;
        this.#wanted = undefined;
        this.#minimized = false;
      },
    });
  }

  /** Asks whichever screen is there to open that of the call. */
  request(gid: string): void {
    this.#wanted = gid;
    this.app.changed();
  }

  wantsGroupCallScreen(gid: string): boolean {
    return this.#wanted === gid && this.app.calls.group.gid === gid;
  }

  /** Gives whether the caller is to open the screen. */
  takeGroupCallScreen(gid: string): boolean {
    if (!this.wantsGroupCallScreen(gid)) return false;
    this.#wanted = undefined;
    this.app.log("gcall", "answer_screen");
    return true;
  }

  /** The call goes on in a bar above the pages. */
  get isDocked(): boolean {
    const { group, keyguard } = this.app.calls;
    return this.#minimized && this.#screens === 0 && group.phase === "active" && !keyguard.phoneLocked;
  }

  /** The call's own screen is open. */
  get isOnScreen(): boolean {
    return this.#screens > 0 && this.app.calls.group.live !== undefined;
  }

  minimizeGroupCall(): void {
    if (this.app.calls.group.phase !== "active") return;
    this.#minimized = true;
    this.app.log("gcall", "minimized");
    this.app.changed();
  }

  /** Returns a function that takes it away again. */
  showStage(take: TakePicture): () => void {
    this.pictureOfStage = take;
    return () => {
      if (this.pictureOfStage === take) this.pictureOfStage = undefined;
    };
  }

  /** Follows whether the call's screen is open. A notice or a link may close it as well, and the call goes on. */
  groupCallScreenMounted(mounted: boolean): void {
    this.#screens = Math.max(0, this.#screens + (mounted ? 1 : -1));
    this.#minimized = !mounted && this.app.calls.group.phase === "active";
    this.app.changed();
  }
}
