/*
 * Puts one call together around a shared `CallScope` and passes on what happens to it. Messages
 * from the peer enter through `read`, which picks a reader from a table merged from the parts'
 * own. The link calls back when the call becomes active, and the side, the devices' lane and the
 * consent are then told in turn. The parts work on one `CallState`, from which `shown` derives
 * what a view needs.
 */
import type { Conversation } from "#records/conversation.ts";
import { CallDevices } from "../live/devices.ts";
import { type LiveCall, type ShownCall, shownDevices } from "../live/live-call.ts";
import { callerName } from "../ringing/caller-name.ts";
import { callNetBanner } from "../screen/net-banner.ts";
import { ScreenShare } from "../screen-share.ts";
import { type CallHost, CallScope } from "./call-scope.ts";
import type { CallState } from "./call-session.ts";
import { Callee } from "./callee.ts";
import { Caller } from "./caller.ts";
import { CallLink } from "./connection/call-link.ts";
import { CallDeviceLane } from "./media/call-device-lane.ts";
import { CallScreenLane } from "./media/call-screen-lane.ts";
import { VideoUpgrade } from "./media/video-upgrade.ts";
import { RecordingConsent } from "./recording-consent.ts";
import type { CallMessage, Readers } from "./signalling/call-messages.ts";

/** One call, put together from its parts. They are made for it and thrown away with it, so the next inherits nothing. */
export class Call implements LiveCall {
  readonly scope: CallScope;
  readonly link: CallLink;
  readonly devices: CallDevices;
  readonly upgrade: VideoUpgrade;
  readonly screen: ScreenShare;
  readonly consent: RecordingConsent;
  readonly side: Caller | Callee;
  readonly #lane: CallDeviceLane;
  readonly #readers: Readers;

  constructor(
    host: CallHost,
    readonly state: CallState,
  ) {
    const scope = new CallScope(host, state);
    this.scope = scope;
    // The callback runs later, when the link connects, so it may name `side`, `#lane` and
    // `consent` before they are made. The parts below take earlier ones as arguments, so their
    // order matters.
    this.link = new CallLink(scope, () => this.#connected());
    this.#lane = new CallDeviceLane(scope, this.link);
    this.devices = new CallDevices(scope, this.#lane);
    this.upgrade = new VideoUpgrade(scope, this.link.negotiation, this.#lane, this.devices);
    const screenLane = new CallScreenLane(scope, this.link, this.#lane);
    this.screen = new ScreenShare(scope, screenLane);
    this.consent = new RecordingConsent(scope);
    this.side = new (state.incoming ? Callee : Caller)(scope, this.link, this.devices, this.#lane);
    // If two parts read the same kind of message, the later one in this list wins, because
    // `Object.assign` overwrites.
    const parts = [this.link, this.#lane, this.upgrade, screenLane, this.consent, this.side];
    this.#readers = Object.assign({}, ...parts.map((part) => part.readers));
  }

  /**
   * Worked out anew at each reading. The banner and the question are left out unless the call is
   * active, and `since` stays undefined until the clock has started.
   */
  get shown(): ShownCall {
    const { scope, state } = this;
    const { connectedAt, ownNet, peerNet, peerRecording, phase, reconnecting, recording, video } = state;
    const { lang } = scope.app.program;
    const name = callerName(scope.app, state);
    const banner = callNetBanner(ownNet, peerNet, name ?? lang.tx("The other person"));
    return {
      ...shownDevices(state),
      isGroup: false,
      title: name ?? lang.tx("Velmura call"),
      video,
      since: connectedAt,
      isPaused: reconnecting,
      banner: phase === "active" ? banner : undefined,
      question: phase === "active" ? questionIn(state) : undefined,
      isRecorded: recording || peerRecording,
    };
  }

  /**
   * An outgoing call counts as taken from the start, since its phase is never "incoming".
   */
  get isTaken(): boolean {
    return this.state.phase !== "incoming";
  }

  get chat(): Conversation | undefined {
    return this.scope.app.conversations.byAccount(this.state.peer);
  }

  get recordsKey(): string {
    return this.state.callId;
  }

  /**
   * The call ends at once; the promise then lasts until the host's signals have gone out.
   */
  async end(): Promise<void> {
    this.scope.end("hangup", { tell: "hangup", mine: true });
    await this.scope.host.signals.sent();
  }

  /**
   * Doesn't wait for the reader. The async wrapper turns a plain throw into a rejection, so
   * `attempt` meets both in the same form. A kind without a reader is dropped.
   */
  read(message: CallMessage): void {
    const { scope, side } = this;
    const reader = this.#readers[message.kind];
    // Once device "x" has answered, an `end` from device "y" is logged and goes no further, so it
    // can't end the call. An `answer` from "y" still reaches its reader.
    if (side instanceof Caller && side.isFromOtherDevice(message))
      scope.log("ctl_other_device", { kind: message.kind });
    else if (reader)
      void scope.attempt("call_ctl_fail", async () => Reflect.apply(reader, undefined, [message]));
  }

  #connected(): void {
    this.side.connected();
    this.#lane.connected();
    this.consent.connected();
  }
}

/**
 * One question at a time, and recording goes before video. If the peer has asked for both, the
 * video question appears once the recording one is settled.
 */
function questionIn({
  peerAsksRecording,
  peerAsksVideo,
  peerRecording,
  video,
}: CallState): string | undefined {
  if (peerAsksRecording && !peerRecording)
    return video ? "They want to record this video call" : "They want to record this call";
  return peerAsksVideo ? "Switch to video?" : undefined;
}
