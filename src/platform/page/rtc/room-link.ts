import {
  BaseKeyProvider,
  ConnectionState,
  createKeyMaterialFromBuffer,
  type DisconnectReason,
  LocalAudioTrack,
  LocalVideoTrack,
  type RemoteParticipant,
  type RemoteTrackPublication,
  Room,
  RoomEvent,
  setLogLevel,
  Track,
  type TrackPublishOptions,
  VideoQuality,
} from "livekit-client";
import { Serial } from "#core/serial.ts";
import type { OpenStream } from "../../platform.ts";
import type { RtcReport, RtcTrack } from "../../rtc.ts";
import {
  NotSealed,
  type ServerLink,
  type ServerLinkEvents,
  type ServerTrackKind,
} from "../../server-link.ts";
import { PageTrack, sourceOf } from "./page-track.ts";
import type { RemoteSound } from "./remote-sound.ts";
import { unquoted } from "./unquoted.ts";
import { camerasWanted } from "./wanted-cameras.ts";

const sealedWithin = 8000;
const lookEvery = 50;
/** The others drop a member who has been silent for 30 s, so there has to be time for the way back to them. */
const longestReconnect = 10_000;
const mostSpeakers = 256;
/** A key goes into one of so many places, and opens frames until another takes that. */
const keyPlaces = 16;

const camera = { resolution: { width: 1280, height: 720, frameRate: 30 }, maxBitrate: 1_700_000 };
const screen = { resolution: { width: 1920, height: 1080, frameRate: 15 }, maxBitrate: 2_500_000 };
const cameraOptions: TrackPublishOptions = {
  source: Track.Source.Camera,
  videoCodec: "vp8",
  simulcast: true,
  videoEncoding: { maxBitrate: camera.maxBitrate, maxFramerate: camera.resolution.frameRate },
};
const screenOptions: TrackPublishOptions = {
  source: Track.Source.ScreenShare,
  videoCodec: "vp8",
  simulcast: false,
  screenShareEncoding: { maxBitrate: screen.maxBitrate, maxFramerate: screen.resolution.frameRate },
};

class SharedKeys extends BaseKeyProvider {
  constructor() {
    // Somebody without the key mustn't make it count as broken.
    super({ sharedKey: true, ratchetWindowSize: 0, failureTolerance: -1, keyringSize: keyPlaces });
  }

  async set(key: Uint8Array, generation: number): Promise<void> {
    const material = await createKeyMaterialFromBuffer(new Uint8Array(key).buffer);
    this.onSetEncryptionKey(material, undefined, generation % keyPlaces);
  }
}

interface LinkParts {
  readonly carried: OpenStream;
  readonly token: string;
  readonly events: ServerLinkEvents;
  readonly sound: RemoteSound;
}

/** A room of a call server, as a client of the LiveKit protocol sees it. */
export class RoomLink implements ServerLink {
  readonly #keys = new SharedKeys();
  readonly #worker = new Worker(new URL("./room-worker.ts", import.meta.url), { type: "module" });
  readonly #room: Room;
  /** In the order in which they came. */
  readonly #cameras = new Map<string, RemoteTrackPublication>();
  readonly #shown = new Set<string>();
  /** Who spoke last comes first. */
  #recent: string[] = [];
  #lastQuality: VideoQuality | undefined;
  #hasKey = false;
  #isClosed = false;
  #isCut = false;
  // What is sent is known by its tracks: whenever the client has to join anew, it makes new publications of them.
  #mic: LocalAudioTrack | undefined;
  readonly #micChanges = new Serial();
  #isMicSealed = false;
  #isMuted = false;
  readonly #videos: { camera?: LocalVideoTrack | undefined; screen?: LocalVideoTrack | undefined } = {};
  /** End the players of what is heard. */
  readonly #players = new Map<Track, () => void>();
  #giveUp: ReturnType<typeof setTimeout> | undefined;

  private constructor(private readonly parts: LinkParts) {
    this.#room = new Room({
      encryption: { keyProvider: this.#keys, worker: this.#worker },
      // Each way has a connection of its own: that is the older form, which every such server speaks.
      singlePeerConnection: false,
      dynacast: true,
      stopLocalTrackOnUnpublish: false,
      videoCaptureDefaults: { resolution: camera.resolution, facingMode: "user" },
      publishDefaults: { audioPreset: { maxBitrate: 24_000 }, dtx: true, red: true, preConnectBuffer: false },
    });
  }

  static async open(parts: LinkParts): Promise<RoomLink> {
    // The library's log would name rooms and people.
    setLogLevel("silent");
    const link = new RoomLink(parts);
    try {
      await link.#enter();
      return link;
    } catch (error) {
      await link.close();
      throw unquoted(error);
    }
  }

  get identity(): string {
    return this.#room.localParticipant.identity;
  }

  async publishMic(track: RtcTrack, muted: boolean): Promise<void> {
    const copy = this.#mic ? undefined : sourceOf(track)?.clone();
    if (!copy) return;
    this.#isMuted = muted;
    const mic = new LocalAudioTrack(copy, undefined, true);
    this.#mic = mic;
    // The client turns on whatever it is given, once this turn is over.
    await new Promise((resolve) => setTimeout(resolve));
    if (this.#isClosed) return mic.stop();
    copy.enabled = false;
    await this.#room.localParticipant.publishTrack(mic, { source: Track.Source.Microphone });
    try {
      await this.#sealed(mic, "mic");
    } catch (error) {
      this.#mic = undefined;
      mic.stop();
      await this.#room.localParticipant.unpublishTrack(mic, true);
      throw error;
    }
    this.#isMicSealed = true;
    await this.setMicMuted(this.#isMuted);
  }

  /** In turn, so that each copy is stopped by the one that takes its place. */
  replaceMic(track: RtcTrack): Promise<void> {
    return this.#micChanges.run(async () => {
      const copy = sourceOf(track)?.clone();
      if (!this.#mic || !this.#isMicSealed || !copy) return copy?.stop();
      const before = this.#mic.mediaStreamTrack;
      await this.#mic.replaceTrack(copy, true);
      before.stop();
      if (this.#isClosed) return copy.stop();
      // The client has muted it by itself when its device went.
      await this.setMicMuted(this.#isMuted);
    });
  }

  async setMicMuted(muted: boolean): Promise<void> {
    this.#isMuted = muted;
    if (!this.#mic || !this.#isMicSealed) return;
    this.#mic.mediaStreamTrack.enabled = !muted;
    if (muted) await this.#mic.mute();
    else await this.#mic.unmute();
  }

  publishCamera(track: RtcTrack): Promise<void> {
    return this.#publishVideo("camera", track, cameraOptions);
  }

  publishScreen(track: RtcTrack): Promise<void> {
    return this.#publishVideo("screen", track, screenOptions);
  }

  unpublishCamera(): Promise<void> {
    return this.#unpublishVideo("camera");
  }

  unpublishScreen(): Promise<void> {
    return this.#unpublishVideo("screen");
  }

  async setKey(key: Uint8Array, generation: number): Promise<void> {
    await this.#keys.set(key, generation);
    this.#hasKey = true;
  }

  async stats(): Promise<[string, RtcReport[]][]> {
    const sent = await reportsOf(this.#mic);
    const heard = [...this.#room.remoteParticipants.values()].flatMap(
      ({ identity, audioTrackPublications }) =>
        [...audioTrackPublications.values()].map(async ({ track }): Promise<[string, RtcReport[]]> => {
          return [identity, [...sent, ...(await reportsOf(track))]];
        }),
    );
    return Promise.all(heard);
  }

  async videoFramesEncoded(): Promise<number> {
    return this.#sumOf(this.#videos.screen, "framesEncoded");
  }

  async close(): Promise<void> {
    this.#isClosed = true;
    clearTimeout(this.#giveUp);
    this.#mic?.stop();
    this.#room.removeAllListeners();
    for (const stop of this.#players.values()) stop();
    await this.#room.disconnect(false).catch(() => {});
    this.#worker.terminate();
    await this.parts.carried.close().catch(() => {});
  }

  async #enter(): Promise<void> {
    const { events, carried, token } = this.parts;
    const room = this.#room;
    room
      .on(RoomEvent.ParticipantConnected, ({ identity }) => events.onPeerIn(identity))
      .on(RoomEvent.ParticipantDisconnected, ({ identity }) => {
        events.onPeerOut(identity);
        this.#recent = this.#recent.filter((other) => other !== identity);
        this.#cameraOut(identity);
      })
      .on(RoomEvent.TrackSubscribed, (_, publication, guest) => this.#trackIn(publication, guest))
      .on(RoomEvent.TrackUnsubscribed, (track, publication, guest) => {
        const kind = kindOf(publication);
        this.#players.get(track)?.();
        this.#players.delete(track);
        if (kind === "camera") this.#cameraOut(guest.identity);
        else events.onTrackGone(guest.identity, kind);
      })
      // The client turns on whatever its sender unmutes, but who is heard isn't up to them.
      .on(RoomEvent.TrackUnmuted, ({ track }, { identity }) => {
        if (track && this.#players.has(track))
          events.onTrack(identity, "audio", new PageTrack(track.mediaStreamTrack));
      })
      .on(RoomEvent.ActiveSpeakersChanged, (speakers) => {
        this.#spoken(speakers.filter(({ isLocal }) => !isLocal).map(({ identity }) => identity));
      })
      .on(RoomEvent.ConnectionStateChanged, (state) => {
        clearTimeout(this.#giveUp);
        if (state === ConnectionState.Reconnecting || state === ConnectionState.SignalReconnecting)
          // The camera is the call's, which goes on.
          this.#giveUp = setTimeout(() => room.disconnect(false), longestReconnect);
      })
      // Also after the client has joined anew, over another connection.
      .on(RoomEvent.LocalTrackPublished, ({ track }) => {
        if (track === this.#mic) this.#watchWay(track?.sender?.transport?.iceTransport);
      })
      .on(RoomEvent.Disconnected, (reason) => this.#lost(reason));
    await room.setE2EEEnabled(true);
    const address = new URL(carried.address, location.origin).href;
    await room.connect(address, token, { maxRetries: 0 });
    // Nothing has told of those who were there before. Their tracks come like any others.
    for (const { identity } of room.remoteParticipants.values()) events.onPeerIn(identity);
  }

  /** The client itself notices only after a quarter of a minute that nothing comes any more. */
  #watchWay(way: RTCIceTransport | undefined): void {
    way?.addEventListener("statechange", () => {
      const isCut = way.state === "disconnected" || way.state === "failed";
      if (this.#isClosed || way.state === "closed" || isCut === this.#isCut) return;
      this.#isCut = isCut;
      this.parts.events.onCut(isCut);
    });
  }

  #lost(reason: DisconnectReason | undefined): void {
    if (this.#isClosed) return;
    this.#isClosed = true;
    this.parts.events.onLost(`${reason ?? "unknown"}`);
  }

  #trackIn(publication: RemoteTrackPublication, { identity }: RemoteParticipant): void {
    const { track } = publication;
    // A track that isn't encrypted would be played as it is, and anybody between us could have made it.
    if (!track || !publication.isEncrypted) {
      publication.setSubscribed(false);
      return;
    }
    const kind = kindOf(publication);
    if (kind === "audio") this.#players.set(track, this.parts.sound.play(track.mediaStreamTrack));
    if (kind !== "camera") {
      this.parts.events.onTrack(identity, kind, new PageTrack(track.mediaStreamTrack));
      return;
    }
    this.#cameras.set(identity, publication);
    this.#shown.delete(identity);
    this.#rebalance();
  }

  #cameraOut(identity: string): void {
    const wasShown = this.#shown.delete(identity);
    if (this.#cameras.delete(identity) || wasShown) this.parts.events.onTrackGone(identity, "camera");
    this.#rebalance();
  }

  #spoken(identities: readonly string[]): void {
    if (identities.length === 0) return;
    this.#recent = [...new Set([...identities, ...this.#recent])].slice(0, mostSpeakers);
    this.#rebalance();
  }

  /** The more cameras there are, the smaller the pictures that are asked for. */
  #rebalance(): void {
    if (this.#isClosed) return;
    const wanted = new Set(camerasWanted(this.#cameras.keys(), this.#recent));
    const quality =
      wanted.size <= 2 ? VideoQuality.HIGH : wanted.size <= 6 ? VideoQuality.MEDIUM : VideoQuality.LOW;
    for (const [identity, publication] of this.#cameras) {
      if (!wanted.has(identity)) {
        publication.setEnabled(false);
        if (this.#shown.delete(identity)) this.parts.events.onTrackGone(identity, "camera");
        continue;
      }
      const isShown = this.#shown.has(identity);
      if (!isShown || quality !== this.#lastQuality) publication.setVideoQuality(quality);
      if (isShown || !publication.track) continue;
      publication.setEnabled(true);
      this.#shown.add(identity);
      this.parts.events.onTrack(identity, "camera", new PageTrack(publication.track.mediaStreamTrack));
    }
    this.#lastQuality = quality;
  }

  /** The track is black until its frames are sealed, on the members' own connections too. */
  async #publishVideo(
    what: "camera" | "screen",
    given: RtcTrack,
    options: TrackPublishOptions,
  ): Promise<void> {
    const source = sourceOf(given);
    if (!source || this.#videos[what]) return;
    const track = new LocalVideoTrack(source, undefined, true);
    const wasEnabled = source.enabled;
    source.enabled = false;
    try {
      this.#videos[what] = track;
      await this.#room.localParticipant.publishTrack(track, options);
      await this.#sealed(track, what);
    } catch (error) {
      this.#videos[what] = undefined;
      await this.#room.localParticipant.unpublishTrack(track, false).catch(() => {});
      throw error;
    } finally {
      source.enabled = wasEnabled;
    }
  }

  async #unpublishVideo(what: "camera" | "screen"): Promise<void> {
    const track = this.#videos[what];
    this.#videos[what] = undefined;
    if (track) await this.#room.localParticipant.unpublishTrack(track, false);
  }

  /**
   * The client has no word for "sealed", and calls a track encrypted before there is a key. But without one it sends nothing, so
   * packets that have left are sealed ones.
   */
  async #sealed(track: LocalAudioTrack | LocalVideoTrack, what: NotSealed["what"]): Promise<void> {
    const deadline = performance.now() + sealedWithin;
    while (!this.#isClosed && performance.now() < deadline) {
      if (this.#room.isE2EEEnabled && this.#hasKey && (await this.#sumOf(track, "packetsSent")) > 0) return;
      await new Promise((resolve) => setTimeout(resolve, lookEvery));
    }
    throw new NotSealed(what);
  }

  async #sumOf(track: LocalAudioTrack | LocalVideoTrack | undefined, name: string): Promise<number> {
    let sum = 0;
    for (const report of await reportsOf(track)) {
      const value = Number(report[name] ?? 0);
      if (report.type === "outbound-rtp" && Number.isFinite(value)) sum += Math.trunc(value);
    }
    return sum;
  }
}

async function reportsOf(track: Track | undefined): Promise<RtcReport[]> {
  const reports: RtcReport[] = [];
  (await track?.getRTCStatsReport())?.forEach((report: RtcReport) => void reports.push(report));
  return reports;
}

function kindOf({ source, kind }: RemoteTrackPublication): ServerTrackKind {
  if (source === Track.Source.ScreenShare) return "screen";
  return kind === Track.Kind.Audio ? "audio" : "camera";
}
