import { isInCall, pauseForCalls } from "#features/calls/live/pause-for-calls.ts";
import { voiceNoteConfig } from "#features/media/composing/voice-note-config.ts";
import { briefly, orTell } from "#features/media/sending/or-tell.ts";
import { logError } from "#platform/log-error.ts";
import type { Recording } from "#platform/platform.ts";
import { siteSettingsAction } from "#ui/site-settings.ts";
import { canWriteIn } from "../../banners/banner-texts.ts";
import type { Visit } from "../../visit.ts";

const longestSeconds = 120;
/** Decibels below full scale at which the level shows nothing. */
const silence = 50;

/** The voice note that is being recorded in a chat. Only Send keeps it; the microphone never outlives the visit. */
export class VoiceNote {
  recSeconds = 0;
  /** Smoothed, from 0 to 1. */
  recLevel = 0;
  /**
   * For good, since the user has turned to a call or away, or the microphone was unplugged. What was recorded before waits for Send or
   * Cancel.
   */
  isPaused = false;
  #starting = false;
  /** `letGo` ends its timers and listeners. */
  #running: { recording: Recording; pause(): void; letGo(): void } | undefined;

  constructor(private readonly visit: Visit) {}

  get recording(): boolean {
    return this.#running !== undefined;
  }

  async startRecording(): Promise<void> {
    if (this.#starting || this.#running) return;
    const { visit } = this;
    const { log, program } = visit.app;
    const wasInCall = isInCall(visit.app);
    this.#starting = true;
    try {
      const recording = await program.platform.microphone.record(voiceNoteConfig, () =>
        this.#running?.pause(),
      );
      log("voice", recording ? "rec_start" : "rec_no_mic");
      if (!recording)
        visit.snack("Microphone permission is needed for voice notes", {
          kind: "error",
          action: siteSettingsAction(visit.app),
        });
      // The browser's question may have stood for any time, and the user may have turned to a call.
      else if (this.#isUnwanted || (isInCall(visit.app) && !wasInCall)) recording.cancel();
      else this.#follow(recording);
    } catch (error) {
      logError(log, "voice_start", error);
      visit.snack("Could not start recording", briefly);
    } finally {
      this.#starting = false;
    }
  }

  /** Stops recording, and sends the note. One that is shorter than a second was a slip of the finger. */
  async stopAndSendRecording(): Promise<void> {
    const seconds = this.recSeconds;
    if (seconds === 0) return this.cancelRecording();
    const recording = this.#take();
    if (!recording) return;
    const { app, conversation, draft, list } = this.visit;
    await orTell(this.visit, "voice_send", "Could not send that", () =>
      draft.oneShot.spendReply((reply) =>
        app.media.handovers.sendRecording(conversation, recording, (bytes, perms) =>
          app.media.sending.sendVoiceBytes(conversation, bytes, { perms, reply }).catch((error) => {
            this.#takeBack(bytes, seconds);
            throw error;
          }),
        ),
      ),
    );
    list.scrollToBottom();
  }

  /** Takes back a recording that couldn't be kept, and is nowhere else. It waits for Send or Cancel again. */
  #takeBack(sound: Uint8Array, seconds: number): void {
    if (this.#isUnwanted || this.#starting || this.recording) return;
    const nothing = () => {};
    const pause = this.#follow({ level: -silence, cancel: nothing, pause: nothing, stop: async () => sound });
    this.recSeconds = seconds;
    pause();
  }

  /** For good. */
  pause(): void {
    this.#running?.pause();
  }

  cancelRecording(): void {
    this.#take()?.cancel();
  }

  get #isUnwanted(): boolean {
    const { app, conversation, isOver } = this.visit;
    return isOver || !canWriteIn(app, conversation);
  }

  /** Gives what pauses it. */
  #follow(recording: Recording): () => void {
    const { app, clock, ended } = this.visit;
    const over = new AbortController();
    // A hidden window doesn't draw, so the views wouldn't tell of a lock or a deleted chat.
    const look = () => this.#isUnwanted && this.cancelRecording();
    const unlisten = app.listen(look);
    for (const end of [ended, app.ended]) end.addEventListener("abort", look, { signal: over.signal });
    const timers = [clock.every(1000, () => this.#tick()), clock.every(100, () => this.#sample(recording))];
    const stopTimers = () => {
      for (const timer of timers) timer.stop();
    };
    const pause = () => {
      recording.pause();
      stopTimers();
      this.isPaused = true;
      this.recLevel = 0;
      this.visit.changed();
    };
    const unfollow = pauseForCalls(app, pause);
    const letGo = () => {
      stopTimers();
      unfollow();
      unlisten();
      over.abort();
    };
    this.#running = { recording, pause, letGo };
    this.recSeconds = 0;
    this.recLevel = 0;
    this.isPaused = false;
    this.visit.changed();
    return pause;
  }

  async #tick(): Promise<void> {
    this.recSeconds++;
    this.visit.changed();
    if (this.recSeconds >= longestSeconds) await this.stopAndSendRecording();
  }

  #sample({ level }: Recording): void {
    const sample = Math.max(0, Math.min(1, (level + silence) / silence));
    this.recLevel = this.recLevel * 0.55 + sample * 0.45;
    this.visit.changed();
  }

  /** Gives the recording to one caller only. */
  #take(): Recording | undefined {
    const running = this.#running;
    this.#running = undefined;
    running?.letGo();
    this.visit.changed();
    return running?.recording;
  }
}
