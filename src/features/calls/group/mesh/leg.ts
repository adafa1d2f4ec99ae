import type { Fields } from "#platform/platform.ts";
import type { RtcConnection, RtcReport, RtcSender } from "#platform/rtc.ts";
import { Candidates } from "../../engine/connection/candidates.ts";
import { MediaE2ee } from "../../engine/connection/media-e2ee.ts";
import { readingOf } from "../../engine/connection/statistics.ts";
import { type Alarm, Lifetime } from "../../lifetime.ts";
import type { GroupScope } from "../call/group-scope.ts";
import type { GroupCallWords } from "../signalling/group-call-messages.ts";

/** In milliseconds. */
const lookEvery = 2000;
/** When the other side reports twice in a row that it misses such a share of the voice, pictures give way to it. Wi-Fi alone loses less. */
const tooMuch = 0.15;
/** Seconds there and back. Beside pictures, whoever joins from so far or over so narrow a line wouldn't reach the other members. */
const slow = 0.5;
/** Pictures are tried again after so many seconds without such losses. */
const patience = 20;

/** The direct connection to one member. It is replaced by a new one whenever either side begins anew. */
export class Leg extends Lifetime {
  readonly candidates = new Candidates(this.clock, this, (cands) => this.send({ kind: "ice", cands }));
  readonly repair: Alarm;
  readonly state = { e2eeOff: false };
  /** This side has opened it. */
  offerer = false;
  /** The name of the own offer that isn't answered yet. */
  pendingOffer: string | undefined;
  /** A description of the other side has been applied. */
  hasRemote = false;
  repairAttempts = 0;
  mediaKey: Uint8Array | undefined;
  #video: Parameters<RtcSender["send"]>[0];
  #isMeasured = false;
  /** The other side's latest report of what it misses. */
  #report: { at: number | undefined; isBad: boolean } = { at: undefined, isBad: false };
  /** Set while pictures give way, until they are tried again. */
  readonly #trial = this.newAlarm();
  #open: { connection: RtcConnection; sound?: RtcSender; video?: RtcSender; e2ee: MediaE2ee } | undefined;

  constructor(
    private readonly call: GroupScope,
    readonly member: string,
  ) {
    super(call.app);
    this.repair = this.newAlarm();
  }

  get offerPending(): boolean {
    return this.pendingOffer !== undefined;
  }

  get hasConnection(): boolean {
    return this.#open !== undefined;
  }

  /** Fails before it has one. */
  get connection(): RtcConnection {
    if (!this.#open) throw new Error("the leg has no connection yet");
    return this.#open.connection;
  }

  get e2ee(): MediaE2ee | undefined {
    return this.#open?.e2ee;
  }

  open(connection: RtcConnection): void {
    this.#open = { connection, e2ee: new MediaE2ee(this, { connection }) };
    this.onEnd(() => connection.close());
    this.clock.every(lookEvery, () => this.#makeRoom());
  }

  /** There is one lane of video each way from the first offer on, so that a camera or a screen needs no further one. */
  async addLanes({
    sound,
    video,
  }: Record<"sound" | "video", Parameters<RtcSender["send"]>[0]>): Promise<void> {
    const open = this.#open;
    if (!open) return;
    open.sound = open.connection.addSender("audio");
    await this.step(open.sound.send(sound));
    open.video = open.connection.addSender("video");
    await this.sendVideo(video);
  }

  async sendSound(track: Parameters<RtcSender["send"]>[0]): Promise<void> {
    const sound = this.#open?.sound;
    if (sound) await this.step(sound.send(track));
  }

  /** Tried at once, however narrow the line was for the pictures before. */
  async sendVideo(track: Parameters<RtcSender["send"]>[0]): Promise<void> {
    this.#trial.stop();
    this.#video = track;
    const video = this.#open?.video;
    if (video) await this.step(video.send(track));
  }

  /** A path has been found. Only the first is judged: after a gap, what was held up on the way makes any line look slow. */
  async measurePath(): Promise<void> {
    if (this.#isMeasured) return;
    this.#isMeasured = true;
    const { roundTrip = 0 } = readingOf(await this.step(this.stats()));
    if (roundTrip > slow) await this.#giveWay();
  }

  /** Pictures give way while much of the voice gets lost beside them. A single bad report may come from a line that was dead for a second. */
  async #makeRoom(): Promise<void> {
    const { remoteLoss = 0, reportedAt } = readingOf(await this.step(this.stats()));
    const before = this.#report;
    if (reportedAt === before.at) return;
    this.#report = { at: reportedAt, isBad: remoteLoss >= tooMuch };
    if (before.isBad && this.#report.isBad) await this.#giveWay();
  }

  async #giveWay(): Promise<void> {
    const video = this.#open?.video;
    if (!video) return;
    const gaveWay = this.#trial.isSet;
    this.#trial.set(patience, () => this.sendVideo(this.#video));
    if (gaveWay) return;
    this.log("video_gives_way");
    await this.step(video.send(undefined));
  }

  /** The connection's statistics. None when they can't be read. */
  async stats(): Promise<RtcReport[]> {
    return (await this.#open?.connection.stats().catch(() => undefined)) ?? [];
  }

  /** To the member. What only this connection is about never leaves after its end. */
  send(words: GroupCallWords): void {
    if (!this.isOver) this.call.send({ ...words, to: this.member }, undefined, () => !this.isOver);
  }

  set(change: { e2eeOff: boolean }): void {
    Object.assign(this.state, change);
    this.app.changed();
  }

  log(event: string, fields: Fields = {}): void {
    this.call.log(event, fields);
  }

  close(): void {
    this.finish();
  }
}
