/*
 * Wraps the browser's peer connection for one call, and passes its events on to a listener. Each
 * lane, whichever side made it, gets its frame transforms before a description is made, so that
 * encryption can be turned on later without negotiating again. One abort signal ties the event
 * handlers and the playing of remote sound to the life of the connection.
 */
import type {
  ChannelName,
  DataChannel,
  FrameKey,
  FrameReport,
  IceServer,
  RtcCandidate,
  RtcConnection,
  RtcDescription,
  RtcListener,
  RtcReport,
  RtcSender,
  TrackKind,
} from "../../rtc.ts";
import { FrameCryptors } from "./frame-cryptors.ts";
import { PageChannel } from "./page-channel.ts";
import { PageTrack, sourceOf } from "./page-track.ts";
import type { RemoteSound } from "./remote-sound.ts";
import { unquoted, unquoting } from "./unquoted.ts";
import { withoutStrays } from "./without-strays.ts";

export class PageConnection implements RtcConnection {
  readonly #peer: RTCPeerConnection;
  readonly #frames: FrameCryptors;
  /** All lanes name it, so that the other side keeps sound and picture in step. */
  readonly #stream = new MediaStream();
  /**
   * Lanes that already have a sender here, so that two senders of one kind don't share one.
   */
  readonly #sending = new Set<RTCRtpTransceiver>();
  readonly #closed = new AbortController();

  constructor(iceServers: readonly IceServer[], listener: RtcListener, sound: RemoteSound) {
    const peer = new RTCPeerConnection({ iceServers: serversOf(iceServers), ...FrameCryptors.configuration });
    this.#peer = peer;
    const { signal } = this.#closed;
    // When the worker breaks, the connection counts as failed, unless it was closed already.
    this.#frames = new FrameCryptors(() => signal.aborted || listener.state("failed"));
    const on = <Name extends keyof RTCPeerConnectionEventMap>(
      name: Name,
      hear: (event: RTCPeerConnectionEventMap[Name]) => void,
    ) => peer.addEventListener(name, hear, { signal });

    const noteClosing = ({ target }: Event) => {
      if (target instanceof RTCDtlsTransport && target.state === "closed") listener.state("closed");
    };
    // This may run for "connected" more than once. `noteClosing` is the same function each time,
    // so the transport keeps a single listener.
    on("connectionstatechange", () => {
      // Only the transport hears that the other side has closed. All lanes share that of the first once they are connected.
      if (peer.connectionState === "connected")
        (peer.getReceivers()[0] ?? peer.sctp)?.transport?.addEventListener("statechange", noteClosing, {
          signal,
        });
      listener.state(peer.connectionState);
    });
    on("icegatheringstatechange", () => listener.progress("gathering", peer.iceGatheringState));
    on("iceconnectionstatechange", () => listener.progress("checking", peer.iceConnectionState));
    on("icecandidate", ({ candidate: found }) => {
      // The browser also signals the end of gathering here, with no candidate or an empty one.
      // That isn't passed on.
      if (found?.candidate)
        listener.candidate({
          candidate: found.candidate,
          sdpMid: found.sdpMid,
          sdpMLineIndex: found.sdpMLineIndex,
        });
    });
    // For a listener without `channel`, no wrapper is made.
    on("datachannel", ({ channel }) => listener.channel?.(new PageChannel(channel)));
    on("track", ({ track, transceiver }) => {
      this.#frames.attach(transceiver);
      // `play` returns a function, which is called when the connection closes.
      if (track.kind === "audio") signal.addEventListener("abort", sound.play(track));
      listener.track(new PageTrack(track));
    });
  }

  addSender(kind: TrackKind): RtcSender {
    // Takes a lane that the other side's offer has made before adding one. When answering a call
    // with sound, the first audio sender thus uses the offered lane.
    const isFree = (lane: RTCRtpTransceiver) => lane.receiver.track.kind === kind && !this.#sending.has(lane);
    const lane = this.#peer.getTransceivers().find(isFree) ?? this.#peer.addTransceiver(kind);
    this.#sending.add(lane);
    // A lane made by a remote offer only receives at first, and the answer would say so.
    lane.direction = "sendrecv";
    lane.sender.setStreams(this.#stream);
    this.#frames.attach(lane);
    // Replacing the track needs no new offer, so it can be switched during a call.
    return { send: (track) => unquoting(() => lane.sender.replaceTrack(sourceOf(track))) };
  }

  openChannel({ label, protocol }: ChannelName): DataChannel {
    return new PageChannel(this.#peer.createDataChannel(label, { ordered: true, protocol }));
  }

  offer({ restartIce = false } = {}): Promise<RtcDescription> {
    return this.#describe("offer", () => this.#peer.createOffer({ iceRestart: restartIce }));
  }

  answer(): Promise<RtcDescription> {
    return this.#describe("answer", () => this.#peer.createAnswer());
  }

  applyRemote(description: RtcDescription): Promise<void> {
    return unquoting(() => this.#peer.setRemoteDescription(description));
  }

  addCandidate(candidate: RtcCandidate): Promise<void> {
    return unquoting(() => this.#peer.addIceCandidate(candidate));
  }

  setIceServers(iceServers: readonly IceServer[]): void {
    try {
      // `setConfiguration` replaces the whole configuration, so the other settings are handed back
      // along with the new servers.
      this.#peer.setConfiguration({ ...this.#peer.getConfiguration(), iceServers: serversOf(iceServers) });
    } catch (error) {
      throw unquoted(error);
    }
  }

  async stats(): Promise<RtcReport[]> {
    const reports: RtcReport[] = [];
    // The browser's report can be walked like a map, but isn't an array.
    (await this.#peer.getStats()).forEach((report: RtcReport) => void reports.push(report));
    return reports;
  }

  encryptFrames(key: FrameKey, report: (report: FrameReport) => void): Promise<number> {
    return this.#frames.encrypt(key, report);
  }

  stopEncryptingFrames(): void {
    this.#frames.stopEncrypting();
  }

  close(): void {
    // Comes first, so that closing the peer tells the listener nothing through these handlers.
    this.#closed.abort();
    this.#peer.close();
    this.#frames.close();
  }

  #describe(
    type: RtcDescription["type"],
    make: () => Promise<RTCSessionDescriptionInit>,
  ): Promise<RtcDescription> {
    return unquoting(async () => {
      // Attaching also narrows the codecs of video, which has to happen before the description
      // lists them. Lanes attached earlier are skipped.
      for (const lane of this.#peer.getTransceivers()) this.#frames.attach(lane);
      const made = await make();
      // The browser gets its description as it made it. Only the copy for the other side goes
      // through `withoutStrays`.
      await this.#peer.setLocalDescription(made);
      return { type, sdp: withoutStrays(made.sdp ?? "") };
    });
  }
}

function serversOf(servers: readonly IceServer[]): RTCIceServer[] {
  // `urls` may be one address or a list, and `flat` makes a list of either.
  return servers.map(({ urls, username = "", credential = "" }) => ({
    urls: [urls].flat(),
    username,
    credential,
  }));
}
