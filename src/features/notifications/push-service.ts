import { Serial } from "#core/serial.ts";
import { errorText } from "#platform/log-text.ts";
import type { Notice, Platform } from "#platform/platform.ts";
import type { Lang } from "#ui/language/lang.ts";
import { SoundChoice } from "./sound-choice.ts";

/** What a wake tells of. */
export type WakeKind = "unknown" | "message" | "call" | "missed" | "security" | "signedOut";

/** Wakes for whatever waits share one notice, and so does all that an open account tells of its security. */
export const wakeId = "wake";
export const securityId = "security";

const wakeCards: Record<WakeKind, Pick<Notice, "id" | "title" | "body" | "payload">> = {
  unknown: {
    id: wakeId,
    title: "Velmura",
    body: "Something new is waiting — open to view",
    payload: "wake",
  },
  message: { id: wakeId, title: "New message", body: "Open Velmura to read it", payload: "wake:msg" },
  call: {
    id: wakeId,
    title: "Velmura call",
    body: "Someone is calling — open to answer",
    payload: "wake:call",
  },
  missed: { id: "missed", title: "Missed call", body: "Open Velmura to see who called", payload: "missed" },
  security: {
    id: "wake:security",
    title: "Your Velmura account changed",
    body: "Open Velmura to see what happened",
    payload: "security",
  },
  signedOut: {
    id: "wake:signed_out",
    title: "Signed out of your account",
    body: "Open Velmura to get messages and calls here again",
    payload: "security",
  },
};

/** A ringing call's notice. Its payload begins with its id, so whatever is done on it applies to that call alone. */
const ringIdFor = (cid: string) => `ring:${cid}`;

export interface RingCard {
  /** The relay's name of the call. */
  readonly cid: string;
  /** The caller's name, where it may be shown. */
  readonly name?: string | undefined;
  readonly video?: boolean;
  /** A page plays the ringtone. */
  readonly silent?: boolean;
  /** The ringtone, as a `SoundChoice`, where no page can play it. */
  readonly tone?: string;
  /** Called at once, also where no window is there to take the response. */
  readonly declined?: () => void;
}

const kinds = new Map<string, Notice["kind"]>([
  ["message", "message"],
  ["ring", "call"],
]);

/** The kinds of notices that come with the user's notification sound. */
const buzzing = new Set(["message", "wake", "scheduled", "echo"]);

/** Others choose the names that stand in a title. One that breaks the line or turns it round could pass for Velmura's own words. */
const misleading = /[\p{Cc}\p{Zl}\p{Zp}\u202a-\u202e\u2066-\u2069]+/gu;

/** Each person has one notice of missed calls. */
export function missedIdFor(peer: string): string {
  return `missed:${peer}`;
}

/**
 * The one way to show something outside the window. It needs no open account, so the host uses it too. Its work is done in
 * the order of the calls, so that a notice which is still on its way can't outlive its withdrawal. Nothing here throws.
 */
export class PushService {
  readonly #turns = new Serial();
  #notifySound = "velmura";

  constructor(
    private readonly platform: Pick<Platform, "doNotDisturb" | "log" | "notices" | "speaker">,
    private readonly lang: Lang,
    /** Where no account is open, this finds the picture that belongs to a notice of this payload. */
    private readonly pictureOf?: (payload: string) => Promise<Uint8Array | undefined>,
  ) {}

  /** What the open account has chosen, as a `SoundChoice`. */
  soundLike(choice: string): void {
    this.#notifySound = choice;
  }

  /** `stillWanted` is asked at the last moment. */
  showNewMessage(notice: Omit<Notice, "actions">, stillWanted: () => boolean): Promise<boolean> {
    const reply = this.lang.tx("Reply");
    const actions = [
      { id: "msg_read", title: this.lang.tx("Mark read") },
      { id: "msg_reply", title: reply, input: reply },
    ];
    return this.showResilient("message", { ...notice, actions }, stillWanted);
  }

  showIncomingCall(
    slot: string,
    { cid, declined, name, video, silent = false, tone }: RingCard,
  ): Promise<boolean> {
    const { lang } = this;
    const id = ringIdFor(cid);
    return this.showResilient("ring", {
      id,
      slot,
      silent,
      stays: true,
      ...(tone && { sound: SoundChoice.source(tone) }),
      payload: video ? `${id}:video` : id,
      ...(declined && { chosen: (action) => action === "decline" && declined() }),
      title: name ?? lang.tx("Velmura call"),
      body: lang.tx(video ? "Incoming video call" : "Incoming call"),
      actions: [
        { id: "decline", title: lang.tx("Decline") },
        { id: "answer", title: lang.tx("Accept"), opens: true },
      ],
    });
  }

  cancelIncomingCall(cid: string): Promise<void> {
    return this.cancelById(ringIdFor(cid));
  }

  /** False once the user has done something with the notice of this call. */
  wakeRingActive(cid: string): Promise<boolean> {
    return this.#isShown(ringIdFor(cid));
  }

  showMissedCall(slot: string, title: string, peer: string, video: boolean): Promise<boolean> {
    const id = missedIdFor(peer);
    const body = this.lang.tx(video ? "Missed video call" : "Missed call");
    return this.showResilient("missed_call", { id, slot, payload: id, title, body });
  }

  showSecurityNotice(slot: string, title: string, body: string): Promise<boolean> {
    return this.showResilient("security", { id: securityId, slot, payload: "security", title, body });
  }

  /** Says that something waits or has happened, and nothing of who or what. */
  showGenericNotification(slot: string, kind: WakeKind = "unknown"): Promise<boolean> {
    const { title, body, ...card } = wakeCards[kind];
    const words = { title: this.lang.tx(title), body: this.lang.tx(body) };
    const isMessage = kind === "message" && ({ kind } as const);
    return this.showResilient("wake", { ...card, slot, ...words, ...isMessage });
  }

  wakeCardActive(kind: WakeKind): Promise<boolean> {
    return this.#isShown(wakeCards[kind].id);
  }

  /** The account is open, and tells by itself what they stood for. */
  async cancelWakes(): Promise<void> {
    const ids = new Set(Object.values(wakeCards).map(({ id }) => id));
    await Promise.all([...ids].map((id) => this.cancelById(id)));
  }

  /** Gives whether it was shown. `tag` names the kind of notice in the log. */
  showResilient(tag: string, notice: Notice, stillWanted = () => true): Promise<boolean> {
    const { doNotDisturb, log, notices, speaker } = this.platform;
    return this.#try(tag, async () => {
      if (!notices.allowed) return false;
      const isUnwelcome = (await doNotDisturb.read())?.on === true;
      // A browser's notice can't bring a sound of its own. Where the page can't play one either, the system's is heard.
      const buzzes = buzzing.has(tag) && !notice.silent && !isUnwelcome;
      const playsHere = buzzes && speaker.allowed && (await this.#canPlay());
      const picture = notice.picture ?? (await this.pictureOf?.(notice.payload).catch(() => undefined));
      if (!stillWanted()) {
        log("notif", "msg_stale_skip", { at: "post" });
        return false;
      }
      const sound = this.#sound;
      await notices.show({
        kind: kinds.get(tag),
        ...notice,
        ...(picture && { picture }),
        title: notice.title.replace(misleading, " "),
        ...(playsHere ? { silent: true } : buzzes && "asset" in sound && { sound }),
        // Browsers call one that stays urgent, and GNOME shows what is urgent to whoever wants quiet.
        ...(isUnwelcome && { silent: true, sound: undefined, stays: false }),
      });
      if (playsHere) speaker.play(sound).catch((error) => this.reportError("sound", error));
      return true;
    });
  }

  get #sound() {
    const choice = this.#notifySound;
    return SoundChoice.isOwn(choice)
      ? ({ own: SoundChoice.target(choice), use: "notification" } as const)
      : { asset: SoundChoice.buzz };
  }

  /** Whether the chosen sound can be played. One of the computer's may be gone, or of a kind that a browser doesn't play. */
  async #canPlay(): Promise<boolean> {
    const sound = this.#sound;
    if ("asset" in sound) return true;
    return this.platform.speaker.check(sound).then(
      () => true,
      () => false,
    );
  }

  async cancelById(id: string): Promise<void> {
    // A notice that can't be reached any more has gone with its browser or its desktop.
    await this.#turns.run(() => this.platform.notices.cancel(id)).catch(() => {});
  }

  /** For the lock, and for an account that is left. */
  async cancelAll(): Promise<void> {
    await this.#turns.run(() => this.platform.notices.cancelAll()).catch(() => {});
  }

  reportError(ctx: string, error: unknown): void {
    this.platform.log("error", "notif_fail", { ctx, err: errorText(error) });
  }

  #isShown(id: string): Promise<boolean> {
    return this.#turns.run(() => this.platform.notices.isShown(id)).catch(() => false);
  }

  #try(tag: string, work: () => Promise<boolean>): Promise<boolean> {
    return this.#turns.run(work).catch((error) => {
      this.reportError(tag, error);
      return false;
    });
  }
}
