import { Family } from "#core/family.ts";
import type { AppState } from "#core/hall.ts";
import { logError } from "#platform/log-error.ts";
import type { AudioOutput } from "#platform/rtc.ts";
import type { CallEngine } from "./engine/call-engine.ts";
import type { GroupCallEngine } from "./group/group-call-engine.ts";

/** On a computer "speaker" is the system's default output and "headset" any other. There is no earpiece. */
export type AudioRoute = "earpiece" | "speaker" | "headset";

export interface AudioRouteOption {
  readonly route: AudioRoute;
  readonly label: string;
  readonly id?: string | undefined;
}

/** What is followed while a call has sound. */
interface Watch {
  readonly stop: () => void;
  /** The ids of the outputs that were there at the last look. */
  known?: ReadonlySet<string>;
}

/** The outputs through which a call can be heard. Each call begins on the default one, unless an earlier call moves into it. */
export class AudioRoutes extends Family {
  #output: string | undefined;
  #watch: Watch | undefined;

  constructor(app: AppState, engine: CallEngine, group: GroupCallEngine) {
    super(app);
    const phase = () => this.endIfSilent();
    engine.follow({ mediaOpened: () => this.#begin(), phase });
    group.follow({ mediaOpened: () => this.#begin(), phase });
  }

  get route(): AudioRoute {
    return this.#output === undefined ? "speaker" : "headset";
  }

  /** The id of the headset in use. */
  get routeDeviceId(): string | undefined {
    return this.#output;
  }

  async availableAudioRoutes(): Promise<AudioRouteOption[]> {
    const others = (await this.#outputs()) ?? [];
    return [
      { route: "speaker", label: "Speaker", id: "speaker" },
      ...others.map(({ id, label }) => ({ route: "headset" as const, label: label || "Headset", id })),
    ];
  }

  /** An output that can't be used leaves the sound, and `route`, where they were. */
  async setAudioRoute({ id, route }: AudioRouteOption): Promise<void> {
    if (await this.#playThrough(route === "headset" ? id : undefined))
      this.app.log("call", "audio_route_set", { asked: route, got: this.route });
  }

  override stop(): void {
    this.#end();
  }

  /** Begins to look for outputs: a browser names them only once the microphone is open. */
  #begin(): void {
    if (this.#watch) {
      this.#speak();
      return;
    }
    const look = () => this.app.aside("audio_route_watch", this.#followHeadsets(watch));
    const watch: Watch = { stop: this.app.program.platform.rtc.followOutputs(look) };
    this.#watch = watch;
    look();
  }

  /** Goes back to the default output once there is no call. One that is only moving is to be heard through the same output afterwards. */
  endIfSilent(): void {
    const { live, moving } = this.app.calls;
    if (!moving.isUnderWay && !live) this.#end();
  }

  #end(): void {
    this.#watch?.stop();
    this.#watch = undefined;
    if (this.#output === undefined) return;
    this.#output = undefined;
    this.app.aside("audio_route_set", this.app.program.platform.rtc.playThrough(undefined));
  }

  /** The sound moves to a headset that is plugged in, and back to the default when the output in use is taken away. */
  async #followHeadsets(watch: Watch): Promise<void> {
    const outputs = await this.#outputs();
    if (!outputs || watch !== this.#watch) return;
    const { known } = watch;
    watch.known = new Set(outputs.map(({ id }) => id));
    const arrived = known && outputs.find(({ id, label }) => !known.has(id) && isHeadsetLabel(label));
    const isLost = this.#output !== undefined && !watch.known.has(this.#output);
    const moves = isLost || (arrived && this.route !== "headset");
    if (!moves) this.#speak();
    else if (await this.#playThrough(arrived?.id))
      this.app.log("call", "audio_route_follow", { route: this.route });
  }

  /** Gives whether the call is heard there now. */
  async #playThrough(output: string | undefined): Promise<boolean> {
    const { log, program } = this.app;
    const { rtc } = program.platform;
    const call = this.#watch;
    const isOver = () => call === undefined || call !== this.#watch;
    if (isOver()) return false;
    try {
      await rtc.playThrough(output);
      if (isOver()) {
        // The next call must not inherit this choice.
        await rtc.playThrough(this.#output);
        return false;
      }
    } catch (error) {
      logError(log, "audio_route_set", error);
      return false;
    }
    this.#output = output;
    this.app.changed();
    this.#speak();
    return true;
  }

  /** Into the microphone that belongs to the output. One that was lost may be back. */
  #speak(): void {
    const { live } = this.app.calls;
    if (live) this.app.aside("audio_route_mic", live.devices.speakInto(this.#output));
  }

  /** Nothing when the machine doesn't say. */
  async #outputs(): Promise<AudioOutput[] | undefined> {
    try {
      return await this.app.program.platform.rtc.outputs();
    } catch (error) {
      logError(this.app.log, "audio_route_current", error);
      return undefined;
    }
  }
}

function isHeadsetLabel(label: string): boolean {
  return label !== "" && !/speaker|earpiece|receiver|built-in/i.test(label);
}
