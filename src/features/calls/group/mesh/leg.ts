import type { Fields } from "#platform/platform.ts";
import type { RtcConnection, RtcReport, RtcSender } from "#platform/rtc.ts";
import { Candidates } from "../../engine/connection/candidates.ts";
import { MediaE2ee } from "../../engine/connection/media-e2ee.ts";
import { type Alarm, Lifetime } from "../../lifetime.ts";
import type { GroupScope } from "../call/group-scope.ts";
import type { GroupCallWords } from "../signalling/group-call-messages.ts";

/** The direct connection to one member. It is replaced by a new one whenever either side begins anew. */
export class Leg extends Lifetime {
  readonly candidates = new Candidates(this.clock, this, (cands) => this.send({ kind: "ice", cands }));
  readonly repair: Alarm;
  readonly state = { e2eeOff: false };
  /** This side has opened it. */
  offerer = false;
  offerPending = false;
  /** A description of the other side has been applied. */
  hasRemote = false;
  repairAttempts = 0;
  mediaKey: Uint8Array | undefined;
  #open: { connection: RtcConnection; sound?: RtcSender; video?: RtcSender; e2ee: MediaE2ee } | undefined;

  constructor(
    private readonly call: GroupScope,
    readonly member: string,
  ) {
    super(call.app);
    this.repair = this.newAlarm();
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

  open(connection: RtcConnection, offerer: boolean): void {
    this.#open = { connection, e2ee: new MediaE2ee(this, { connection }) };
    this.offerer = offerer;
    this.onEnd(() => connection.close());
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
    await this.step(open.video.send(video));
  }

  async sendSound(track: Parameters<RtcSender["send"]>[0]): Promise<void> {
    const sound = this.#open?.sound;
    if (sound) await this.step(sound.send(track));
  }

  async sendVideo(track: Parameters<RtcSender["send"]>[0]): Promise<void> {
    const video = this.#open?.video;
    if (video) await this.step(video.send(track));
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
