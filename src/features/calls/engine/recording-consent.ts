import type { Alarm } from "../lifetime.ts";
import type { CallScope } from "./call-scope.ts";
import type { MessageOf, Readers } from "./signalling/call-messages.ts";
import { wordsLast } from "./signalling/call-signals.ts";

const consentSeconds = 20;
/** A withdrawal may be lost with the line, so it is said again until the other side has stopped. */
export const insistSeconds = 5;

/** Records a call. It tells the consent by `setLocalRecording` and `reportRecordingFailed` what came of it. */
export interface CallRecorder {
  start(): void;
  stop(): void;
}

/** A call is recorded only after the other side has agreed, and only for as long as they do. */
export class RecordingConsent {
  readonly #awaitedStart: Alarm;
  readonly #insist: Alarm;
  readonly #again: Alarm;
  #recorder: CallRecorder | undefined;

  constructor(private readonly call: CallScope) {
    this.#awaitedStart = call.newAlarm();
    this.#insist = call.newAlarm();
    this.#again = call.newAlarm();
    call.onEnd(() => call.state.recording && this.#recorder?.stop());
  }

  readonly readers: Readers = {
    rec_ok: ({ nx }) => this.#approved(nx),
    rec_no: (message) => this.#declined(message),
    rec_stop: () => this.#revoked(),
    rec_policy: ({ blocked }) => this.#policy(blocked),
    rec_req: ({ nx }) => this.#asked(nx === 1),
    rec_on: () => this.#peerRecords(true),
    rec_off: () => this.#peerRecords(false),
    rec_fail: () => this.#peerFailed(),
  };

  /** Tells the peer when the user forbids recordings, and whenever that changes during the call. */
  connected(): void {
    const { call } = this;
    let told = false;
    const tell = () => {
      const blocked = call.app.settings.blockCallRecording;
      if (blocked === told) return;
      told = blocked;
      call.send({ kind: "rec_policy", blocked });
      const { consentWaiting, peerAsksRecording, peerRecording } = call.state;
      if (blocked && (consentWaiting || peerAsksRecording || peerRecording)) this.withdrawRecordingConsent();
    };
    tell();
    call.onEnd(call.app.listen(tell));
  }

  /** Asks the peer, and starts the recorder if they agree. Gives whether they were asked. */
  requestRecording(recorder: CallRecorder): boolean {
    const { call } = this;
    const { phase, peerBlocksRecording, recording, recordingApproved, recordingAsked, recordingDeclined } =
      call.state;
    if (phase !== "active" || peerBlocksRecording || recordingDeclined) return false;
    if (recordingAsked || recordingApproved || recording) return false;
    this.#recorder = recorder;
    call.log("rec_req_out");
    call.set({ recordingAsked: true });
    this.#ask();
    return true;
  }

  /** By the time that it is said again, the question or its answer may have been lost with the line. */
  #ask(): void {
    this.call.send({ kind: "rec_req", nx: 1 });
    this.#again.set(wordsLast / 1000, () => this.call.state.recordingAsked && this.#ask());
  }

  /** The recorder says that it runs, or has stopped. False when it mustn't run. */
  setLocalRecording(on: boolean): boolean {
    const { call } = this;
    if (on && !call.state.recordingApproved) return false;
    if (on === call.state.recording) return true;
    const kind = on ? "rec_on" : "rec_off";
    call.send({ kind });
    call.log(kind);
    // A consent is good for one recording.
    call.set({ recording: on, recordingApproved: on });
    return true;
  }

  /** Says again that it is recorded: the word may be lost without the relay, and whoever has agreed would read that nothing is. */
  tellAgain(): void {
    if (this.call.state.recording) this.call.send({ kind: "rec_on" });
  }

  reportRecordingFailed(why: string): void {
    this.call.send({ kind: "rec_fail" });
    this.call.log("rec_fail_out", { why });
    this.call.set({ recordingApproved: false, recordingAsked: false });
  }

  respondRecording(allow: boolean, { noExport = false } = {}): void {
    const { call } = this;
    if (!call.state.peerAsksRecording) return;
    const demands = allow && noExport && call.state.peerOffersNoExport;
    this.#awaitedStart.stop();
    if (allow) this.#awaitedStart.set(consentSeconds, () => this.#neverStarted());
    call.send({ kind: allow ? "rec_ok" : "rec_no", ...(demands && { nx: true }) });
    call.log(allow ? "rec_allow" : "rec_deny", demands ? { nx: 1 } : {});
    call.set({ peerAsksRecording: false, consentWaiting: allow, recordingNote: undefined });
  }

  withdrawRecordingConsent(): void {
    this.call.send({ kind: "rec_stop" });
    this.call.log("rec_withdraw");
    const { peerRecording: stopAsked } = this.call.state;
    this.call.set({ peerAsksRecording: false, consentWaiting: false, stopAsked });
    if (stopAsked)
      this.#insist.set(insistSeconds, () => this.call.state.stopAsked && this.withdrawRecordingConsent());
  }

  #approved(recordingNoExport: boolean): void {
    const { call } = this;
    if (!call.state.recordingAsked) return;
    call.log("rec_approved");
    call.set({ recordingAsked: false, recordingApproved: true, recordingNoExport });
    this.#recorder?.start();
  }

  #declined({ why = "" }: MessageOf<"rec_no">): void {
    const { call } = this;
    if (why === "blocked") call.set({ peerBlocksRecording: true });
    if (!call.state.recordingAsked) return;
    call.log("rec_declined", { why });
    call.set({ recordingAsked: false, recordingDeclined: true });
  }

  #revoked(): void {
    const { call } = this;
    const { recording, recordingAsked } = call.state;
    call.set({ recordingApproved: false });
    // The peer may not have heard that the recording has stopped, and would ask for that again and again.
    if (!recording && !recordingAsked) call.send({ kind: "rec_off" });
    if (!recording) return;
    call.log("rec_revoked");
    this.#recorder?.stop();
  }

  #policy(blocked: boolean): void {
    const { call } = this;
    const declines = blocked && call.state.recordingAsked;
    call.log("rec_policy_in", { blocked });
    call.set({
      peerBlocksRecording: blocked,
      ...(declines && { recordingAsked: false, recordingDeclined: true }),
    });
  }

  #asked(peerOffersNoExport: boolean): void {
    const { call } = this;
    const { peerRecording, phase } = call.state;
    if (call.app.settings.blockCallRecording) {
      call.send({ kind: "rec_no", why: "blocked" });
      call.log("rec_req_blocked");
      return;
    }
    // The peer's side may have connected a moment before this one, and would wait for good.
    if (peerRecording || (phase !== "active" && phase !== "connecting")) return;
    call.log("rec_req_in");
    call.set({ peerAsksRecording: true, peerOffersNoExport, recordingNote: undefined });
  }

  #peerRecords(on: boolean): void {
    this.#awaitedStart.stop();
    this.call.log(on ? "peer_rec_on" : "peer_rec_off");
    const { peerAsksRecording, peerRecording, stopAsked } = this.call.state;
    const asks = on && peerAsksRecording;
    this.call.set({
      peerRecording: on,
      // When it is only said again, they haven't heard that they are to stop.
      stopAsked: on && peerRecording && stopAsked,
      peerAsksRecording: asks,
      consentWaiting: false,
      recordingNote: undefined,
    });
    if (on && this.call.app.settings.blockCallRecording) this.withdrawRecordingConsent();
  }

  #peerFailed(): void {
    this.#awaitedStart.stop();
    this.call.log("peer_rec_fail");
    const recordingNote = "Recording could not start on their device";
    this.call.set({ consentWaiting: false, peerAsksRecording: false, recordingNote });
  }

  #neverStarted(): void {
    this.call.log("rec_consent_timeout");
    this.call.set({ consentWaiting: false, recordingNote: "Recording did not start on their side" });
  }
}
