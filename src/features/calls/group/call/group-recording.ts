import { insistSeconds } from "../../engine/recording-consent.ts";
import type { GroupMessageOf, GroupReaders } from "../signalling/group-call-messages.ts";
import type { GroupScope } from "./group-scope.ts";

/** Records a call, in one part after the other when newcomers interrupt it. */
export interface GroupRecorder {
  /** Begins a part. It tells `GroupRecording` by `setGroupRecording` and `reportGroupRecordingFailed` what came of it. */
  start(): void;
  /** With `paused`, another part may follow. */
  stop(how: { paused: boolean; reason: "new_joiner" | "withdrawn" | "call_ended" }): void;
}

const roundSeconds = 30;

const texts = {
  declined: "Someone said no — recording cannot start",
  nobody: "Recording did not start",
  silence: "Did not hear back from everyone in time",
  stopped: "Recording has stopped. Tap Record to ask again.",
  failedThere: "Recording could not start on their device",
} as const;

type Verdict = "declined" | "waiting" | "agreed";

function verdictOf(consents: Iterable<boolean | undefined>): Verdict {
  const answers = [...consents];
  if (answers.includes(false)) return "declined";
  return answers.includes(undefined) ? "waiting" : "agreed";
}

/**
 * A group call is recorded by one member at a time, and only while everybody who can be heard has agreed. Whoever comes later
 * interrupts the recording until they have been asked.
 */
export class GroupRecording {
  readonly #round;
  readonly #insist;
  #recorder: GroupRecorder | undefined;
  /** All have agreed, and the recorder hasn't said yet that it runs. */
  #isStarting = false;

  constructor(private readonly call: GroupScope) {
    this.#round = call.newAlarm();
    this.#insist = call.newAlarm();
    call.onEnd(() => this.#stopRecorder({ paused: false, reason: "call_ended" }));
  }

  readonly readers: GroupReaders = {
    grec_req: (from, message) => this.#asked(from, message),
    grec_ok: (from, { nx }) => {
      if (this.#answered(from, true) && nx) this.call.set({ noExportAsked: true });
      this.#evaluate();
    },
    grec_no: (from, { why }) => {
      if (why === "blocked") this.call.state.recordBlockers.add(from);
      this.#answered(from, false);
      this.#evaluate();
    },
    grec_policy: (from, { blocked }) => {
      const { recordBlockers } = this.call.state;
      if (blocked) recordBlockers.add(from);
      else recordBlockers.delete(from);
      if (blocked) this.#answered(from, false);
      this.#evaluate();
    },
    grec_withdraw: (from) => this.#withdrawn(from),
    grec_on: (from) => {
      if (this.#isOurs) return;
      this.#round.stop();
      this.call.log("peer_grec_on");
      this.call.set({
        roundOpen: false,
        ...unpaused,
        recorder: from,
        seriesOwner: from,
        askPending: false,
        recordError: undefined,
      });
      // That word was lost while the recording was paused.
      if (this.call.state.stopAsked) this.#sayWithdrawn();
    },
    grec_off: (from) => this.#othersEnded(from),
    grec_paused: (from, { who, why }) => {
      if (this.#isOurs) return;
      this.call.log("grec_paused_in");
      const pauseWhy = why === "declined" || why === "no_answer" ? why : "new_joiner";
      this.call.set({ paused: true, pausedBy: who, pauseWhy, recorder: undefined, seriesOwner: from });
    },
    grec_fail: (from) => {
      this.call.log("peer_grec_fail");
      this.#othersEnded(from);
      this.call.set({ consentGiven: false, askPending: false, recordError: texts.failedThere });
    },
  };

  get isBlocked(): boolean {
    return this.call.app.settings.blockCallRecording;
  }

  /** Somebody else records, or their recording is interrupted. */
  get recordingHeldByOther(): boolean {
    const { paused, seriesOwner } = this.call.state;
    return this.peerRecording || (paused && seriesOwner !== this.call.me);
  }

  get peerRecording(): boolean {
    const { recorder } = this.call.state;
    return recorder !== undefined && recorder !== this.call.me;
  }

  /** This device records, or will go on to. Nobody can take that over by saying so: newcomers would be recorded unasked. */
  get #isOurs(): boolean {
    const { paused, recording, seriesOwner } = this.call.state;
    return recording || this.#isStarting || (paused && seriesOwner === this.call.me);
  }

  /** Tells the others when the user forbids recordings, and whenever that changes during the call. */
  followPolicy(): void {
    const { call } = this;
    let told = false;
    const tell = () => {
      if (this.isBlocked === told) return;
      told = this.isBlocked;
      call.send({ kind: "grec_policy", blocked: told });
      if (told && call.state.consentGiven) this.withdrawGroupRecordingConsent();
      if (told) this.respondGroupRecording(false);
    };
    tell();
    call.onEnd(call.app.listen(tell));
  }

  /** Asks everybody in the call, and starts the recorder if they agree. Gives whether they were asked. */
  requestGroupRecording(recorder: GroupRecorder): boolean {
    const { call } = this;
    const { consents, legs, recordBlockers, recording, roundOpen } = call.state;
    if (recording || roundOpen || this.#isStarting || this.recordingHeldByOther || this.isBlocked)
      return false;
    if ([...legs.keys()].some((member) => recordBlockers.has(member))) return false;
    this.#recorder = recorder;
    consents.clear();
    call.set({ ...unpaused, recorder: call.me, seriesOwner: call.me, noExportAsked: false });
    this.#ask([...legs.keys()]);
    return true;
  }

  respondGroupRecording(allow: boolean, { noExport = false } = {}): void {
    const { call } = this;
    const { askFrom, askNoExport, askPending } = call.state;
    if (!askPending || askFrom === undefined) return;
    const nx = allow && noExport && askNoExport;
    call.set({
      askPending: false,
      askFrom: undefined,
      askNoExport: false,
      consentGiven: allow,
      // Somebody may ask who hasn't heard that another one records, whom the user has told to stop.
      ...(allow && { stopAsked: false }),
    });
    call.send({ kind: allow ? "grec_ok" : "grec_no", to: askFrom, ...(nx && { nx }) });
    call.log(allow ? "grec_allow" : "grec_deny", nx ? { nx: 1 } : {});
  }

  /** Asks those again who have kept an interrupted recording from going on. False when there is nobody left to ask. */
  resumeGroupRecording(): boolean {
    const { call } = this;
    const { paused, roundOpen, seriesOwner } = call.state;
    if (!paused || roundOpen || seriesOwner !== call.me) return false;
    const lacking = this.#lacking();
    if (lacking.length > 0) this.#ask(lacking);
    else call.set(unpaused);
    return lacking.length > 0;
  }

  /** The recorder says that a part runs, or that it has stopped for good. False when it mustn't run. */
  setGroupRecording(on: boolean): boolean {
    const { call } = this;
    const { consents, recorder } = call.state;
    this.#isStarting = false;
    if (
      on &&
      (consents.size === 0 || this.#lacking().length > 0 || verdictOf(consents.values()) !== "agreed")
    )
      return false;
    const kind = on ? "grec_on" : "grec_off";
    const others = recorder === call.me ? undefined : recorder;
    // Whoever has asked at the same time hears that this one runs, and waits for no answer.
    const unasked = on && { askPending: false, askFrom: undefined };
    call.set({ recording: on, recorder: on ? call.me : others, ...unasked });
    call.send({ kind });
    call.log(kind);
    return true;
  }

  withdrawGroupRecordingConsent(): void {
    const { call } = this;
    if (!call.state.consentGiven && call.state.recorder === undefined) return;
    call.set({ consentGiven: false, stopAsked: !this.#isOurs });
    if (this.#isOurs) this.#withdrawn(call.me);
    else this.#sayWithdrawn();
  }

  #sayWithdrawn(): void {
    const { call } = this;
    call.send({ kind: "grec_withdraw" });
    this.#insist.set(insistSeconds, () => {
      if (this.peerRecording && call.state.stopAsked) this.#sayWithdrawn();
    });
  }

  /** What was said without the relay may be lost, and the others go by that alone. */
  tellAgain(): void {
    const { call } = this;
    const { paused, pausedBy, pauseWhy, recording, seriesOwner } = call.state;
    if (!this.#recorder) return;
    if (paused && seriesOwner === call.me) call.send({ kind: "grec_paused", who: pausedBy, why: pauseWhy });
    else call.send({ kind: recording ? "grec_on" : "grec_off" });
  }

  reportGroupRecordingFailed(why: string): void {
    this.#isStarting = false;
    this.call.set({ recording: false, recorder: undefined, seriesOwner: undefined });
    this.call.send({ kind: "grec_fail" });
    this.call.log("grec_fail_out", { why });
  }

  /** Somebody can be heard from now on, and so must agree first. */
  reached(member: string): void {
    const { call } = this;
    const { consents, paused, pausedBy, recorder, recording, roundOpen } = call.state;
    if (recorder !== call.me || consents.get(member) === true) return;
    if (recording || this.#isStarting) {
      this.#stopRecorder({ paused: true, reason: "new_joiner" });
      call.set({ recording: false, paused: true, pausedBy: member, pauseWhy: "new_joiner" });
      call.send({ kind: "grec_paused", who: member, why: "new_joiner" });
      call.log("grec_paused_new_joiner");
      this.#ask([member]);
    } else if (roundOpen ? !consents.has(member) : paused) {
      if (paused) call.send({ kind: "grec_paused", to: member, who: pausedBy, why: "new_joiner" });
      this.#ask([member]);
    }
  }

  /** A member is out of the call, and can't hold up the recording any more. */
  left(member: string): void {
    const { call } = this;
    const { askFrom, consents, pausedBy, recorder, seriesOwner } = call.state;
    consents.delete(member);
    if (askFrom === member) call.set({ askPending: false, askFrom: undefined });
    if (recorder === member) call.set({ recorder: undefined });
    if (seriesOwner === member) call.set({ ...unpaused, seriesOwner: undefined });
    if (pausedBy !== member) {
      this.#evaluate();
      return;
    }
    const [next] = seriesOwner === call.me ? this.#lacking() : [];
    if (next !== undefined) {
      call.set({ pausedBy: next });
      call.send({ kind: "grec_paused", who: next, why: "new_joiner" });
      this.#evaluate();
      return;
    }
    this.#round.stop();
    // The recording doesn't go on by itself, and without the pause it would look as if it did.
    call.set({
      ...unpaused,
      roundOpen: false,
      ...(seriesOwner === call.me && { recordError: texts.stopped }),
    });
  }

  /** The members who can be heard and haven't agreed to the recording. */
  #lacking(): string[] {
    const { consents, legs } = this.call.state;
    return [...legs.keys()].filter((member) => consents.get(member) !== true);
  }

  #ask(members: readonly string[]): void {
    const { call } = this;
    for (const member of members) {
      call.state.consents.set(member, undefined);
      call.send({ kind: "grec_req", to: member, nx: 1 });
    }
    call.log("grec_req_out", { n: members.length });
    const pauseWhy = call.state.paused ? ("new_joiner" as const) : undefined;
    call.set({ roundOpen: true, recordError: undefined, pauseWhy });
    this.#round.set(roundSeconds, () => this.#timedOut());
  }

  /** Gives whether they had been asked. */
  #answered(member: string, agrees: boolean): boolean {
    const { consents, roundOpen } = this.call.state;
    if (!roundOpen || !consents.has(member)) return false;
    consents.set(member, agrees);
    return true;
  }

  #evaluate(): void {
    const { call } = this;
    const { consents, roundOpen } = call.state;
    const verdict = verdictOf(consents.values());
    if (!roundOpen || verdict === "waiting" || consents.size === 0) {
      call.app.changed();
      return;
    }
    this.#round.stop();
    if (verdict === "declined") {
      this.#notStarted("declined", texts.declined);
      return;
    }
    call.set({ ...unpaused, roundOpen: false });
    this.#isStarting = true;
    this.#recorder?.start();
  }

  #timedOut(): void {
    const { consents, paused } = this.call.state;
    const waiting = [...consents.values()].filter((answer) => answer === undefined).length;
    this.call.log("grec_timeout", { waiting, paused });
    this.#notStarted("no_answer", waiting === 0 ? texts.nobody : texts.silence);
  }

  #notStarted(pauseWhy: "declined" | "no_answer", recordError: string): void {
    const { call } = this;
    if (call.state.paused) call.set({ roundOpen: false, pauseWhy });
    else call.set({ roundOpen: false, recordError, recorder: undefined, seriesOwner: undefined });
  }

  #asked(from: string, { nx }: GroupMessageOf<"grec_req">): void {
    const { call } = this;
    if (this.isBlocked) {
      call.send({ kind: "grec_no", to: from, why: "blocked" });
      call.log("grec_req_blocked");
      return;
    }
    if (call.state.recording) return;
    call.log("grec_req_in");
    call.set({ askPending: true, askFrom: from, askNoExport: nx === 1, recordError: undefined });
  }

  #withdrawn(from: string): void {
    const { call } = this;
    if (call.state.recorder !== call.me && call.state.seriesOwner !== call.me) return;
    this.#stopRecorder({ paused: false, reason: "withdrawn" });
    this.#round.stop();
    call.state.consents.clear();
    call.set({
      ...unpaused,
      recording: false,
      recorder: undefined,
      roundOpen: false,
      seriesOwner: undefined,
    });
    call.send({ kind: "grec_off" });
    call.log("grec_withdrawn", { asked: from !== call.me });
  }

  #othersEnded(from: string): void {
    const { recorder, seriesOwner } = this.call.state;
    if (recorder === from) this.call.set({ recorder: undefined, stopAsked: false });
    if (seriesOwner === from) this.call.set({ ...unpaused, seriesOwner: undefined, stopAsked: false });
  }

  #stopRecorder(how: Parameters<GroupRecorder["stop"]>[0]): void {
    if (this.call.state.recording || this.#isStarting) this.#recorder?.stop(how);
    this.#isStarting = false;
  }
}

const unpaused = { paused: false, pausedBy: undefined, pauseWhy: undefined } as const;
