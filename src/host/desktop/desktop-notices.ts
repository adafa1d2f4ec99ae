import type { BusObject } from "#platform/node/desktop/bus.ts";
import type { Machine } from "#platform/node/desktop/machine.ts";
import type { Notice } from "#platform/platform.ts";
import { HostNotices, type Ring } from "./host-notices.ts";
import { soundPath } from "./own-sounds.ts";
import { readPixels } from "./png-pixels.ts";

/** How long a notice is shown. */
const desktopsOwnTime = -1;
const untilWithdrawn = 0;
/** A desktop that is busy shows a notice late. It is waited for: only the number in its answer can withdraw it. */
const longestShowing = 30_000;
/** The action of a tap on the notice itself. */
const tap = "default";
/** A desktop leaves what is critical on the screen, and shows it even to whoever doesn't want to be disturbed. */
const normal = 1;
const critical = 2;

/** With the type of its value. */
type Hint = [name: string, value: [type: string, value: unknown]];

/** Notices by the service that Linux desktops have for them. */
export class DesktopNotices extends HostNotices {
  /** By our id. `number` is the desktop's. */
  readonly #shown = new Map<string, { number: number; notice: Notice }>();
  readonly #service: BusObject;
  readonly #patientService: BusObject;
  #followed: Promise<unknown> | undefined;

  constructor(machine: Machine, reveal: () => boolean, ring?: Ring) {
    super(reveal, ring);
    const place = ["session", "org.freedesktop.Notifications", "/org/freedesktop/Notifications"] as const;
    this.#service = machine.bus(...place);
    this.#patientService = machine.bus(...place, longestShowing);
  }

  isServed(): Promise<boolean> {
    return this.#call("GetCapabilities").then(
      () => true,
      () => false,
    );
  }

  show(notice: Notice): Promise<void> {
    const { id, title, body, stays, actions = [] } = notice;
    return this.turns.run(async () => {
      const [abilities] = await this.#call("GetCapabilities");
      const readsMarkup = Array.isArray(abilities) && abilities.includes("body-markup");
      const replaced = this.#shown.get(id)?.number ?? 0;
      const texts = [title, readsMarkup ? escaped(body) : body].map((text) => text.replaceAll("\0", ""));
      const buttons = [tap, "Velmura", ...actions.flatMap(({ id, title }) => [id, title])];
      const values = [
        "Velmura",
        replaced,
        "",
        ...texts,
        buttons,
        this.#hintsOf(notice),
        stays ? untilWithdrawn : desktopsOwnTime,
      ];
      const [number] = await this.#call("Notify", "susssasa{sv}i", ...values);
      this.#shown.set(id, { number: Number(number), notice });
      this.startRinging(notice);
    });
  }

  cancel(id: string): Promise<void> {
    return this.turns.run(() => this.#close(id));
  }

  cancelAll(): Promise<void> {
    return this.turns.run(async () => {
      await Promise.all([...this.#shown.keys()].map((id) => this.#close(id)));
    });
  }

  async isShown(id: string): Promise<boolean> {
    return this.#shown.has(id);
  }

  async #close(id: string): Promise<void> {
    const shown = this.#shown.get(id);
    this.#forget(id);
    // The desktop answers with an error when the notice has gone already.
    if (shown) await this.#call("CloseNotification", "u", shown.number).catch(() => {});
  }

  #tapped(number: unknown, chosen: unknown): void {
    const [id, shown] = this.#numbered(number);
    if (!id || !shown) return;
    void this.#close(id);
    this.choose(shown.notice, chosen === tap ? undefined : String(chosen));
  }

  #numbered(number: unknown) {
    return [...this.#shown].find(([, one]) => one.number === number) ?? [];
  }

  #forget(id: string): void {
    this.#shown.delete(id);
    this.stopRinging(id);
  }

  #forgetAll(): void {
    for (const id of this.#shown.keys()) this.#forget(id);
  }

  /** What the desktop may go by. */
  #hintsOf({ kind, picture, silent, sound }: Notice): Hint[] {
    const isCall = kind === "call";
    const hints: Hint[] = [["desktop-entry", ["s", "velmura"]]];
    if (kind) hints.push(["category", ["s", isCall ? "call.incoming" : "im.received"]]);
    if (isCall) hints.push(["urgency", ["y", silent ? normal : critical]]);
    if (silent || (isCall && sound && this.ring)) hints.push(["suppress-sound", ["b", true]]);
    else if (sound && "asset" in sound) hints.push(["sound-file", ["s", soundPath(sound.asset)]]);
    // Not as a file, which would lie on the disk for anybody to read.
    const pixels = picture && readPixels(picture);
    if (pixels) {
      const { bytes, channels, height, width } = pixels;
      const image = [width, height, width * channels, channels === 4, 8, channels, bytes];
      hints.push(["image-data", ["(iiibiiay)", image]]);
    }
    return hints;
  }

  async #call(member: string, signature?: string, ...values: unknown[]): Promise<unknown[]> {
    this.#followed ??= this.#follow().catch((error) => {
      this.#followed = undefined;
      throw error;
    });
    await this.#followed;
    const service = member === "Notify" ? this.#patientService : this.#service;
    return service.call(member, signature, ...values);
  }

  async #follow(): Promise<void> {
    // In turn, since a desktop may close a notice before `show` has noted its number.
    const inTurn = (heed: (...values: unknown[]) => void) => {
      return (...values: unknown[]) => void this.turns.run(() => heed(...values));
    };
    const closed = (number: unknown) => {
      const [id] = this.#numbered(number);
      if (id) this.#forget(id);
    };
    const ended = () => {
      this.#followed = undefined;
      this.#forgetAll();
    };
    await this.#service.follow("NotificationClosed", inTurn(closed), ended);
    await this.#service.follow(
      "ActionInvoked",
      inTurn((number, chosen) => this.#tapped(number, chosen)),
    );
  }
}

function escaped(text: string): string {
  return text.replaceAll("&", "&amp;").replaceAll("<", "&lt;").replaceAll(">", "&gt;");
}
