import { ScreenShare } from "../screen-share.ts";
import { type CallHost, CallScope } from "./call-scope.ts";
import type { CallState } from "./call-session.ts";
import { Callee } from "./callee.ts";
import { Caller } from "./caller.ts";
import { CallLink } from "./connection/call-link.ts";
import { CallScreenLane } from "./media/call-screen-lane.ts";
import { LocalMedia } from "./media/local-media.ts";
import { VideoUpgrade } from "./media/video-upgrade.ts";
import { RecordingConsent } from "./recording-consent.ts";
import type { CallMessage, Readers } from "./signalling/call-messages.ts";

/** One call, put together from its parts. They are made for it and thrown away with it, so the next inherits nothing. */
export class Call {
  readonly scope: CallScope;
  readonly link: CallLink;
  readonly media: LocalMedia;
  readonly upgrade: VideoUpgrade;
  readonly screen: ScreenShare;
  readonly consent: RecordingConsent;
  readonly side: Caller | Callee;
  readonly #readers: Readers;

  constructor(
    host: CallHost,
    readonly state: CallState,
  ) {
    const scope = new CallScope(host, state);
    this.scope = scope;
    this.link = new CallLink(scope, () => this.#connected());
    this.media = new LocalMedia(scope, this.link);
    this.upgrade = new VideoUpgrade(scope, this.link.negotiation, this.media);
    const lane = new CallScreenLane(scope, this.link, this.media);
    this.screen = new ScreenShare(scope, lane);
    this.consent = new RecordingConsent(scope);
    this.side = new (state.incoming ? Callee : Caller)(scope, this.link, this.media);
    const parts = [this.link, this.media, this.upgrade, lane, this.consent, this.side];
    this.#readers = Object.assign({}, ...parts.map((part) => part.readers));
  }

  read(message: CallMessage): void {
    const { scope, side } = this;
    const reader = this.#readers[message.kind];
    if (side instanceof Caller && side.isFromOtherDevice(message))
      scope.log("ctl_other_device", { kind: message.kind });
    else if (reader)
      void scope.attempt("call_ctl_fail", async () => Reflect.apply(reader, undefined, [message]));
  }

  #connected(): void {
    this.side.connected();
    this.media.connected();
    this.consent.connected();
  }
}
