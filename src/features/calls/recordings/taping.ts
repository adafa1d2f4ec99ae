import type { AppState } from "#core/hall.ts";
import { errorText } from "#platform/log-text.ts";
import { Filming, type Scene } from "./filming.ts";
import { keepRecording, type RecordedCall, type Say } from "./keeping.ts";

export interface TapedCall {
  readonly facts: RecordedCall;
  readonly scene: Scene;
  readonly say: Say;
  /** Tells the others that it runs. False when it mustn't, since somebody has changed their mind meanwhile. */
  announce(): boolean;
  /** Tells them that it couldn't start. */
  failed(why: string): void;
  /** Nothing more can be written, so the recording has to end. */
  broken(): void;
}

interface Cut {
  readonly sound: string;
  readonly ms: Promise<number>;
  readonly film: Promise<string | undefined>;
}

/** One recording, from the consent to it until it is listed. */
export class Taping {
  #isOver = false;
  /** Ends sound and pictures in the very turn in which it is called. There is none while it is still starting. */
  #cut: (() => Cut) | undefined;

  /** Gives whether it runs. Never fails. */
  readonly started: Promise<boolean>;

  constructor(
    private readonly app: AppState,
    private readonly call: TapedCall,
  ) {
    this.started = this.#start();
  }

  /**
   * Nothing from after this call gets into the recording. It is done once that is listed, or once the user has been told
   * that it is lost.
   */
  async stop(): Promise<void> {
    if (this.#isOver) return;
    this.#isOver = true;
    const cut = this.#cut?.();
    if (!cut) return;
    const { app, call } = this;
    const [ms, film] = await Promise.allSettled([cut.ms, cut.film]);
    const pictures = film.status === "fulfilled" ? film.value : undefined;
    try {
      if (ms.status === "rejected") throw ms.reason;
      await keepRecording(app, { sound: cut.sound, film: pictures, ms: ms.value }, call.facts, call.say);
    } catch (error) {
      call.say(ms.status === "rejected" ? "lost" : "seal_fail", { why: errorText(error) });
      for (const path of [cut.sound, pictures]) await app.storage.disposeTmp(path);
      app.calls.recorder.tellLoss(error);
    }
  }

  async #start(): Promise<boolean> {
    const { app, call } = this;
    let sound: string | undefined;
    try {
      const path = await app.storage.newScratchFile("sound.m4a");
      sound = path;
      const tape = await app.program.platform.rtc.record(path, () => {
        // A recording that has ended may still fail while its file is finished. By then the next one may run.
        if (!this.#isOver) call.broken();
      });
      if (!this.#isOver && call.announce()) {
        const filming = new Filming(app, tape, call.scene, call.say);
        this.#cut = () => ({ sound: path, ms: tape.stop(), film: filming.stop() });
        return true;
      }
      await tape.stop().catch(() => {});
    } catch (error) {
      const why = errorText(error);
      call.say("start_fail", { why });
      if (!this.#isOver) call.failed(why);
    }
    this.#isOver = true;
    await app.storage.disposeTmp(sound);
    return false;
  }
}
