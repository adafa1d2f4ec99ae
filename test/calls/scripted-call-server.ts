import { PlatformError } from "#platform/platform.ts";
import type { RtcReport, RtcTrack } from "#platform/rtc.ts";
import {
  NotSealed,
  type ServerLink,
  type ServerLinkEvents,
  type ServerTrackKind,
} from "#platform/server-link.ts";
import { ScriptedTrack } from "./rtc.ts";

/** One room of a call server, for phones: `phone.rtc.callServer = server`. Who is in it is told at once. */
export class ScriptedCallServer {
  isUp = true;
  readonly links = new Set<ScriptedLink>();
  #count = 0;

  enter(events: ServerLinkEvents): ScriptedLink {
    if (!this.isUp) throw new PlatformError("refused", "no call server");
    const link = new ScriptedLink(this, `guest${++this.#count}`, events);
    for (const other of this.links) {
      other.events.onPeerIn(link.identity);
      events.onPeerIn(other.identity);
      for (const [kind, track] of other.published) events.onTrack(other.identity, kind, track);
    }
    this.links.add(link);
    return link;
  }

  /** It is killed and begins anew, so nobody hears who else has gone. */
  restart(): void {
    const lost = [...this.links];
    this.links.clear();
    for (const link of lost) link.lose();
  }

  /** All connections are lost. */
  goDown(): void {
    this.isUp = false;
    for (const link of [...this.links]) link.lose();
  }
}

export class ScriptedLink implements ServerLink {
  readonly published = new Map<ServerTrackKind, RtcTrack>();
  /** As the places of the key ring have them. */
  readonly keys = new Map<number, string>();
  current: { place: number; key: string } | undefined;
  reports: [string, RtcReport[]][] = [];
  /** Of which a copy is sent. */
  microphone: RtcTrack | undefined;

  constructor(
    private readonly server: ScriptedCallServer,
    readonly identity: string,
    readonly events: ServerLinkEvents,
  ) {}

  /** Whether this one's frames can be opened by another. */
  isReadBy(other: ScriptedLink): boolean {
    return this.current !== undefined && other.keys.get(this.current.place) === this.current.key;
  }

  async publishMic(track: RtcTrack): Promise<void> {
    if (!this.current) throw new NotSealed("mic");
    this.microphone = track;
    this.#publish("audio", new ScriptedTrack("microphone"));
  }

  async replaceMic(track: RtcTrack): Promise<void> {
    this.microphone = track;
  }

  async setMicMuted(): Promise<void> {}

  async publishCamera(track: RtcTrack): Promise<void> {
    this.#publish("camera", track);
  }

  async publishScreen(track: RtcTrack): Promise<void> {
    this.#publish("screen", track);
  }

  async unpublishCamera(): Promise<void> {
    this.#withdraw("camera");
  }

  async unpublishScreen(): Promise<void> {
    this.#withdraw("screen");
  }

  async setKey(key: Uint8Array, generation: number): Promise<void> {
    this.current = { place: generation % 16, key: String(key) };
    this.keys.set(this.current.place, this.current.key);
  }

  async stats(): Promise<[string, RtcReport[]][]> {
    return this.reports;
  }

  async videoFramesEncoded(): Promise<number> {
    return this.published.has("screen") ? 100 : 0;
  }

  async close(): Promise<void> {
    if (!this.server.links.has(this)) return;
    for (const kind of [...this.published.keys()]) this.#withdraw(kind);
    this.server.links.delete(this);
    for (const other of this.server.links) other.events.onPeerOut(this.identity);
  }

  /** Like a real client's, it first has everybody's tracks go. */
  lose(): void {
    for (const { identity, published } of this.server.links)
      if (identity !== this.identity)
        for (const kind of published.keys()) this.events.onTrackGone(identity, kind);
    void this.close();
    this.events.onLost("scripted");
  }

  /** Its computer sleeps, and the others hear that it has gone. The function that this gives brings it back under its old name. */
  sleep(): () => void {
    const published = [...this.published];
    void this.close();
    return () => {
      this.events.onCut(true);
      this.server.links.add(this);
      this.#tell((events) => events.onPeerIn(this.identity));
      for (const [kind, track] of published) this.#publish(kind, track);
      this.events.onCut(false);
    };
  }

  #publish(kind: ServerTrackKind, track: RtcTrack): void {
    this.published.set(kind, track);
    this.#tell((events) => events.onTrack(this.identity, kind, track));
  }

  #withdraw(kind: ServerTrackKind): void {
    if (this.published.delete(kind)) this.#tell((events) => events.onTrackGone(this.identity, kind));
  }

  #tell(say: (events: ServerLinkEvents) => void): void {
    for (const other of this.server.links) if (other !== this) say(other.events);
  }
}
