import { randomBytes } from "node:crypto";
import {
  DisconnectReason,
  JoinResponse,
  LeaveRequest,
  LeaveRequest_Action,
  ParticipantInfo,
  ParticipantInfo_State,
  ParticipantPermission,
  Pong,
  Room as RoomFacts,
  ServerInfo,
  SessionDescription,
  SignalRequest,
  SignalResponse,
  TrackInfo,
  TrackPublishedResponse,
  TrackType,
  TrackUnpublishedResponse,
  VideoQuality,
} from "@livekit/protocol";
import type { RTCPeerConnection } from "werift";
import type { WebSocket } from "ws";
import { WatchedSocket } from "../server/requests/watched-socket.ts";
import { withoutBallast } from "./descriptions.ts";
import { Forwarding } from "./forwarding.ts";
import type { InTurn } from "./line-shares.ts";
import { connect, ignoreData, type MediaAddress, tellRate } from "./media.ts";
import { Publication } from "./publication.ts";
import type { Room } from "./room.ts";
import { SenderLine } from "./sender-line.ts";
import { ViewerLine } from "./viewer-line.ts";

/** Seconds. On a bad line, words may take so long that a client mustn't give up too early. */
const pingInterval = 5;
const pingTimeout = 30;
/** Whoever has been silent for longer is gone. */
const longestSilence = 15_000;
/** How often it is told what it may send, and how often that is judged by what arrives. */
const tellEvery = 500;
const judgeEvery = 2000;
/** A microphone, a camera and a screen, each of which may be published anew before the old one is withdrawn. */
const mostTracks = 8;
/** What a client says of a track goes to everybody in the room. */
const longestTrack = 4000;
/** Of whatever isn't a description. The longest names the tracks of everybody. */
const longestWord = 50_000;
/** What a client may say ahead of its turn. Whoever enters a large call says something of each track there. */
const mostUnheard = 2000;
/**
 * A description has one for each track that there ever was, and each takes time. Whoever needs more joins anew. The first is of
 * what a client publishes, the second of what it gets.
 */
const mostSections = { published: 100, forwarded: 500 };
/** Of a client that doesn't read. */
const mostUnread = 2_000_000;

/** One member of a call, as the call server knows it: a name that says nothing, and what it sends and gets. */
export class Guest extends WatchedSocket {
  readonly sid = newId("PA");
  readonly published = new Map<string, Publication>();
  readonly #forwarded = new Map<string, Forwarding>();
  readonly #publisher: RTCPeerConnection;
  readonly #subscriber: RTCPeerConnection;
  readonly #lineHere = new SenderLine();
  readonly #lineBack = new ViewerLine();
  readonly #joinedAt: number;
  #version = 0;
  #offerId = 0;
  #isOffering = false;
  #wantsOffer = false;
  #heardAt: number;
  readonly #unheard: Buffer[] = [];
  #work: Promise<unknown> = Promise.resolve();

  constructor(
    socket: WebSocket,
    readonly identity: string,
    /** The guest's line into the internet. */
    readonly from: string,
    private readonly room: Room,
    address: MediaAddress,
    /** No word waits for a description, or a client would take the server for gone. */
    private readonly inTurn: { readonly words: InTurn; readonly descriptions: InTurn },
  ) {
    super(socket);
    this.#joinedAt = room.clock.now();
    this.#heardAt = room.clock.steady();
    this.#publisher = connect(address);
    this.#subscriber = connect(address);
    const rate = room.clock.every(tellEvery, () => tellRate(this.#publisher, this.#lineHere.rate));
    const judging = room.clock.every(judgeEvery, () => this.#lineHere.judge(judgeEvery / 1000));
    const watch = room.clock.every(1000, () => {
      const now = room.clock.steady();
      // Sound and pictures still come when words are held up.
      const heardAt = Math.max(this.#heardAt, ...[...this.published.values()].map((one) => one.heardAt));
      this.#lineBack.judge(now, heardAt);
      if (now - heardAt > longestSilence) socket.terminate();
    });
    socket.on("message", (data) => {
      socket.pause();
      const waiting = this.#unheard.push(data as Buffer);
      if (waiting > mostUnheard) socket.terminate();
      else if (waiting === 1) this.#work = this.#work.then(() => this.#listen()).catch(() => this.dismiss());
    });
    socket.once("close", () => {
      rate.stop();
      judging.stop();
      watch.stop();
      room.leave(this);
      for (const forwarding of this.#forwarded.values()) forwarding.stop();
      for (const connection of [this.#publisher, this.#subscriber]) connection.close().catch(() => {});
    });
  }

  /** How loud it was since the last time. */
  takeLevel(): number {
    return Math.max(0, ...[...this.published.values()].map((publication) => publication.takeLevel()));
  }

  get info(): ParticipantInfo {
    return this.#describe(ParticipantInfo_State.ACTIVE);
  }

  get farewell(): ParticipantInfo {
    return this.#describe(ParticipantInfo_State.DISCONNECTED);
  }

  welcome(others: readonly Guest[]): void {
    this.tell({
      case: "join",
      value: new JoinResponse({
        room: new RoomFacts({ sid: this.room.sid, name: this.room.name }),
        participant: this.info,
        otherParticipants: others.map((other) => other.info),
        subscriberPrimary: true,
        serverVersion: "1.9.0",
        serverInfo: new ServerInfo({ version: "1.9.0", protocol: 15 }),
        pingInterval,
        pingTimeout,
        enabledPublishCodecs: [{ mime: "audio/opus" }, { mime: "video/VP8" }],
      }),
    });
    this.#subscriber.createDataChannel("_reliable");
    ignoreData(this.#subscriber);
    this.#offer();
    for (const other of others)
      for (const publication of other.published.values()) this.forward(other, publication);
  }

  tell(message: SignalResponse["message"]): void {
    this.send(encoded(message));
  }

  send(told: Uint8Array): void {
    if (this.socket.bufferedAmount > mostUnread) this.socket.terminate();
    else if (this.open) this.socket.send(told);
  }

  /** Begins to send it what somebody else publishes, once that has begun to arrive. */
  forward(from: Guest, publication: Publication): void {
    const { sid } = publication.info;
    if (!publication.isLive || this.#forwarded.has(sid)) return;
    if (this.#subscriber.getTransceivers().length >= mostSections.forwarded) {
      this.dismiss();
      return;
    }
    this.#forwarded.set(sid, new Forwarding(this.#subscriber, from.sid, publication, this.#lineBack));
    this.#offer();
  }

  withdraw(publication: Publication): void {
    this.#forwarded.get(publication.info.sid)?.stop();
    this.#forwarded.delete(publication.info.sid);
  }

  /** Ends its stay. */
  dismiss(): void {
    this.#end(DisconnectReason.SERVER_SHUTDOWN, LeaveRequest_Action.DISCONNECT);
  }

  /** Has the client join anew. */
  restart(): void {
    this.#end(DisconnectReason.STATE_MISMATCH, LeaveRequest_Action.RECONNECT);
  }

  #end(reason: DisconnectReason, action: LeaveRequest_Action): void {
    this.tell({ case: "leave", value: new LeaveRequest({ reason, action }) });
    this.close();
    this.room.leave(this);
  }

  /** One after the other: a description has to be applied before the next one comes. Meanwhile nothing more is read. */
  async #listen(): Promise<void> {
    try {
      for (let next = this.#unheard[0]; next && this.open; next = this.#unheard[0]) {
        await this.#take(next);
        this.#heardAt = this.room.clock.steady();
        this.#unheard.shift();
      }
    } finally {
      this.socket.resume();
    }
  }

  async #take(data: Buffer): Promise<void> {
    const { words, descriptions } = this.inTurn;
    const described = await words(async () => {
      if (!this.open) return undefined;
      if (data.length > longestWord && !isDescription(data)) throw new Error("too long");
      const { message } = SignalRequest.fromBinary(new Uint8Array(data), { readUnknownFields: false });
      if (message.case === "offer" || message.case === "answer") return message;
      await this.#hear(message, data.length);
      return undefined;
    });
    if (described?.case === "offer") await descriptions(() => this.#answer(described.value));
    if (described?.case === "answer") await descriptions(() => this.#settle(described.value));
  }

  async #hear(message: SignalRequest["message"], length: number): Promise<void> {
    switch (message.case) {
      case "addTrack":
        return length > longestTrack ? this.dismiss() : this.#publish(message.value);
      case "mute":
        return this.#mute(message.value.sid, message.value.muted);
      case "trackSetting": {
        const { disabled, quality, trackSids } = message.value;
        for (const sid of trackSids) this.#forwarded.get(sid)?.set({ isOff: disabled, quality });
        return;
      }
      case "subscription": {
        const { subscribe, trackSids } = message.value;
        const quality = VideoQuality.HIGH;
        for (const sid of trackSids) this.#forwarded.get(sid)?.set({ isOff: !subscribe, quality });
        return;
      }
      case "ping":
        return this.tell({ case: "pong", value: message.value });
      case "pingReq": {
        const { timestamp } = message.value;
        const now = BigInt(this.room.clock.now());
        return this.tell({
          case: "pongResp",
          value: new Pong({ lastPingTimestamp: timestamp, timestamp: now }),
        });
      }
      case "leave":
        return this.close();
    }
  }

  #publish(asked: {
    cid: string;
    type: TrackType;
    name: string;
    width: number;
    height: number;
    muted: boolean;
    source: TrackInfo["source"];
    layers: TrackInfo["layers"];
    encryption: TrackInfo["encryption"];
    disableDtx: boolean;
    stream: string;
  }): void {
    if (this.published.size >= mostTracks) {
      this.dismiss();
      return;
    }
    const { cid, type, name, width, height, muted, source, layers, encryption, disableDtx, stream } = asked;
    const isSound = type === TrackType.AUDIO;
    const info = new TrackInfo({
      sid: newId("TR"),
      type,
      name,
      width,
      height,
      muted,
      source,
      layers,
      encryption,
      disableDtx,
      stream,
      simulcast: layers.length > 1,
      mimeType: isSound ? "audio/opus" : "video/VP8",
      disableRed: true,
    });
    const publication = new Publication(
      info,
      cid,
      () => this.room.offer(this, publication),
      () => this.room.clock.steady(),
      this.#lineHere,
    );
    this.published.set(info.sid, publication);
    this.tell({ case: "trackPublished", value: new TrackPublishedResponse({ cid, track: info }) });
  }

  #mute(sid: string, muted: boolean): void {
    const publication = this.published.get(sid);
    if (!publication) return;
    publication.info.muted = muted;
    this.room.describeSoon(this);
  }

  async #answer({ sdp: told, id }: SessionDescription): Promise<void> {
    const sdp = withoutBallast(told);
    const sections = sectionsOf(sdp);
    if (sections.length > mostSections.published) return this.dismiss();
    await this.#publisher.setRemoteDescription({ type: "offer", sdp });
    ignoreData(this.#publisher);
    await this.#publisher.setLocalDescription(await this.#publisher.createAnswer());
    for (const publication of this.published.values()) {
      const section = sections.find(({ sends, track }) => sends && track === publication.cid);
      const lane = this.#publisher.getTransceivers().find(({ mid }) => mid && mid === section?.mid);
      if (lane) {
        publication.info.mid = section?.mid ?? "";
        publication.receive(lane);
      } else if (publication.isLive) this.#unpublish(publication);
    }
    const answer = this.#publisher.localDescription;
    this.tell({
      case: "answer",
      value: new SessionDescription({ type: "answer", sdp: this.room.reachable(answer?.sdp ?? ""), id }),
    });
  }

  /** The section of the connection that carried this track no longer sends. */
  #unpublish(publication: Publication): void {
    const { sid } = publication.info;
    this.published.delete(sid);
    this.tell({ case: "trackUnpublished", value: new TrackUnpublishedResponse({ trackSid: sid }) });
    this.room.withdraw(this, publication);
  }

  /** One offer at a time: what comes in between goes into the next one. */
  #offer(): void {
    this.#wantsOffer = true;
    if (this.#isOffering || !this.open) return;
    this.#isOffering = true;
    this.#work = this.#work
      .then(() => this.inTurn.descriptions(() => this.#sendOffer()))
      .catch(() => this.dismiss());
  }

  async #sendOffer(): Promise<void> {
    if (!this.open) return;
    this.#wantsOffer = false;
    await this.#subscriber.setLocalDescription(await this.#subscriber.createOffer());
    const sdp = this.room.reachable(this.#subscriber.localDescription?.sdp ?? "");
    const id = ++this.#offerId;
    this.tell({ case: "offer", value: new SessionDescription({ type: "offer", sdp, id }) });
  }

  async #settle({ sdp: told, id }: SessionDescription): Promise<void> {
    if (!this.#isOffering || (id && id !== this.#offerId)) return;
    const sdp = withoutBallast(told);
    // One for each track, and one for data.
    if (sectionsOf(sdp).length > this.#subscriber.getTransceivers().length + 1) return this.dismiss();
    await this.#subscriber.setRemoteDescription({ type: "answer", sdp });
    this.#isOffering = false;
    if (this.#wantsOffer) this.#offer();
  }

  #describe(state: ParticipantInfo_State): ParticipantInfo {
    return new ParticipantInfo({
      sid: this.sid,
      identity: this.identity,
      state,
      tracks: [...this.published.values()].filter(({ isLive }) => isLive).map(({ info }) => info),
      joinedAt: BigInt(Math.floor(this.#joinedAt / 1000)),
      version: ++this.#version,
      permission: new ParticipantPermission({ canSubscribe: true, canPublish: true }),
      isPublisher: this.published.size > 0,
    });
  }
}

export function encoded(message: SignalResponse["message"]): Uint8Array {
  return new SignalResponse({ message }).toBinary();
}

/** Whether a message has one description and nothing else. Its first field names what it is, the second one is the length. */
function isDescription(data: Buffer): boolean {
  let at = 0;
  let length = 0;
  do {
    at++;
    length += ((data[at] ?? 0) & 0x7f) * 2 ** (7 * (at - 1));
  } while (at < 5 && (data[at] ?? 0) & 0x80);
  return (data[0] === 0x0a || data[0] === 0x12) && at + 1 + length === data.length;
}

export function newId(kind: "PA" | "TR" | "RM"): string {
  return `${kind}_${randomBytes(9).toString("hex")}`;
}

/** The sections of a description, with the track that each names. */
function sectionsOf(sdp: string): { mid: string; track: string; sends: boolean }[] {
  return sdp
    .split(/^m=/m)
    .slice(1)
    .map((section) => ({
      mid: /^a=mid:(\S+)/m.exec(section)?.[1] ?? "",
      track: /^a=msid:\S+ (\S+)/m.exec(section)?.[1] ?? "",
      sends: /^a=send(only|recv)/m.test(section),
    }));
}
