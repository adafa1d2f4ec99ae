import { Door } from "#core/family.ts";
import { AudioRoutes } from "./audio-routes.ts";
import { CallEngine } from "./engine/call-engine.ts";
import { AddingPeople } from "./group/adding-people.ts";
import { GroupCallEngine } from "./group/group-call-engine.ts";
import { GroupJoining } from "./group/rings/group-joining.ts";
import { GroupRing } from "./group/rings/group-ring.ts";
import { GroupSurface } from "./group/rings/group-surface.ts";
import { IceServers } from "./ice-servers.ts";
import type { LiveCall } from "./live/live-call.ts";
import { Moving } from "./live/moving.ts";
import { CallLog } from "./log/call-log.ts";
import { CallAttachments } from "./notes/call-attachments.ts";
import { CallNotes } from "./notes/call-notes.ts";
import { CallPreferences } from "./preferences/call-preferences.ts";
import { RingQuestion } from "./preferences/ring-question.ts";
import { Recorder } from "./recordings/recorder.ts";
import { Recordings } from "./recordings/recordings.ts";
import { Answering } from "./ringing/answering.ts";
import { KeptEnd } from "./ringing/kept-end.ts";
import { KeptRing } from "./ringing/kept-ring.ts";
import { Keyguard } from "./ringing/keyguard.ts";
import { LateOffers } from "./ringing/late-offers.ts";
import { Ring } from "./ringing/ring.ts";
import { RingConnection } from "./ringing/ring-connection.ts";
import { CallScreen } from "./screen/call-screen.ts";
import { Transcripts } from "./transcripts/transcripts.ts";
import { VidovArs } from "./vidovars/vidovars.ts";

/** Calls by voice and video: the engine that runs one, and all that rings for it, shows it and keeps it. */
export class Calls extends Door {
  readonly engine = new CallEngine(this.app);
  readonly group = new GroupCallEngine(this.app);
  readonly iceServers = new IceServers(this.app);
  readonly moving = new Moving(this.app, this.engine);
  readonly routes = new AudioRoutes(this.app, this.engine, this.group);
  readonly log = new CallLog(this.app, this.engine, this.group);
  readonly preferences = new CallPreferences(this.app);
  readonly ringQuestion = new RingQuestion(this.app);
  readonly ring = new Ring(this.app, this.engine);
  readonly answering = new Answering(this.app, this.engine);
  readonly keptRing = new KeptRing(this.app, this.engine);
  readonly keptEnd = new KeptEnd(this.app, this.engine);
  readonly lateOffers = new LateOffers(this.app, this.engine);
  readonly connection = new RingConnection(this.app, this.engine);
  readonly keyguard = new Keyguard(this.app);
  readonly screen = new CallScreen(this.app, this.engine, this.group);
  readonly groupRing = new GroupRing(this.app, this.group, this.engine);
  readonly joining = new GroupJoining(this.app, this.engine);
  readonly groupSurface = new GroupSurface(this.app, this.group);
  readonly people = new AddingPeople(this.app);
  readonly recordings = new Recordings(this.app);
  readonly vidovArs = new VidovArs(this.app);
  readonly notes = new CallNotes(this.app);
  readonly attachments = new CallAttachments(this.app);
  readonly transcripts = new Transcripts(this.app);

  readonly recorder = new Recorder(this.app);

  /** What was said of cameras and screens while there was no relay may be lost, and the others go by that alone. */
  override joined(): void {
    this.live?.devices.tellAgain();
    this.live?.screen.tellAgain();
  }

  get live(): LiveCall | undefined {
    return this.engine.live ?? this.group.live;
  }

  /** The account has put this device out. What only rings here rings on at the others. */
  async leave(): Promise<void> {
    if (this.live?.isTaken) await this.live.end();
    else this.engine.endRing();
  }

  /** Whether the call goes on in a bar above the pages. */
  get isDocked(): boolean {
    return this.screen.isDocked || this.groupSurface.isDocked;
  }
}
