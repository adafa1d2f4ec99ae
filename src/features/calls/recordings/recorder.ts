import { Family } from "#core/family.ts";
import { isFullDisk } from "#platform/platform.ts";
import { seriesKey } from "#records/calls/call-recording.ts";
import type { GroupRecorder } from "../group/call/group-recording.ts";
import type { Say } from "./keeping.ts";
import { sceneOfStage, sceneOfTwo } from "./scenes.ts";
import { type TapedCall, Taping } from "./taping.ts";

/** Records the call that this device is in. The engines know who has agreed, and say when it may begin and must end. */
export class Recorder extends Family {
  #taping: Taping | undefined;
  readonly #unfinished = new Set<Promise<void>>();

  get canRecord(): boolean {
    return this.app.program.platform.rtc.canRecord;
  }

  /** Whether something would be lost if the window were closed now. */
  get isBusy(): boolean {
    return this.#taping !== undefined || this.#unfinished.size > 0;
  }

  /** Settles when all recordings that have ended are listed. */
  async finished(): Promise<void> {
    await Promise.all(this.#unfinished);
  }

  /** Asks the other side. False when it can't be asked now. */
  requestRecording(): boolean {
    const { engine } = this.app.calls;
    const start = () => this.#startCallRecording();
    const recorder = { start, stop: () => this.stopCallRecording() };
    return this.canRecord && engine.live?.consent.requestRecording(recorder) === true;
  }

  stopCallRecording(): void {
    this.#end();
    this.app.calls.engine.live?.consent.setLocalRecording(false);
  }

  /** Asks all members. False when they can't be asked now. */
  requestGroupRecording(): boolean {
    // A consent has a series of its own, and so a recorder that counts from the first part.
    const recorder = this.#newSeries();
    return this.canRecord && this.app.calls.group.live?.recording.requestGroupRecording(recorder) === true;
  }

  stopGroupCallRecording(): void {
    this.#end();
    this.app.calls.group.live?.recording.setGroupRecording(false);
  }

  /** Tells the user that a recording is lost. Behind the lock, they hear of it when they are back. */
  tellLoss(error: unknown): void {
    const text = isFullDisk(error)
      ? "The disk is full, so the recording of this call is lost."
      : "The recording of this call could not be saved.";
    this.app.aside("rec_loss_untold", this.#tell(text));
  }

  async #tell(text: string): Promise<void> {
    const { appLock, calls } = this.app;
    await this.app.until(() => !appLock.locked);
    calls.screen.tell(text, { kind: "error", duration: 10_000 });
  }

  #startCallRecording(): void {
    const { calls, log } = this.app;
    const call = calls.engine.live;
    if (!call) return;
    const { callId, incoming, peer, recordingNoExport: noExport } = call.state;
    this.#begin({
      facts: { call: callId, peer, incoming, noExport },
      scene: sceneOfTwo(this.app, call.state),
      say: (event, fields) => log("call", `rec_${event}`, fields),
      announce: () => !call.scope.isOver && call.consent.setLocalRecording(true),
      failed: (why) => call.consent.reportRecordingFailed(why),
      broken: () => this.stopCallRecording(),
    });
  }

  #newSeries(): GroupRecorder {
    const { calls, log } = this.app;
    const say: Say = (event, fields) => log("gcall", `grec_${event}`, fields);
    let parts = 0;
    let own: { gid: string; cid: string; part: number; pausedReason?: string } | undefined;
    return {
      start: () => {
        const call = calls.group.live;
        if (!call) return;
        const { cid, gid, noExportAsked: noExport } = call.state;
        own = { gid, cid, part: ++parts };
        this.#begin({
          facts: { call: seriesKey(gid, cid), noExport, group: own },
          scene: sceneOfStage(this.app),
          say,
          announce: () => !call.scope.isOver && call.recording.setGroupRecording(true),
          failed: (why) => call.recording.reportGroupRecordingFailed(why),
          broken: () => this.stopGroupCallRecording(),
        });
      },
      stop: ({ paused, reason }) => {
        if (own && paused) own.pausedReason = reason;
        this.#end();
      },
    };
  }

  #begin(call: TapedCall): void {
    // An earlier recording may be left, which was still starting when somebody withdrew their consent.
    this.#end();
    const taping = new Taping(this.app, call);
    this.#taping = taping;
    void taping.started.then((runs) => {
      if (!runs && this.#taping === taping) this.#taping = undefined;
      this.app.changed();
    });
  }

  #end(): void {
    const taping = this.#taping;
    this.#taping = undefined;
    if (!taping) return;
    const keeping = taping.stop().finally(() => {
      this.#unfinished.delete(keeping);
      this.app.changed();
    });
    this.#unfinished.add(keeping);
  }
}
