import { Serial } from "#core/serial.ts";
import { type Notice, type NoticeResponse, type Notices, PlatformError } from "#platform/platform.ts";
import { WaitingForWindow } from "../waiting-for-window.ts";
import { type BusMessage, SessionBus } from "./session-bus.ts";

const service = "org.freedesktop.Notifications";
/** How long a notice is shown. */
const [desktopsOwnTime, untilWithdrawn] = [-1, 0];
/** The action of a tap on the notice itself. */
const tap = "default";

/** Notices while no page is there, through the desktop's own service. What the user does with them waits for a page. */
export class DesktopNotices implements Notices {
  /** A desktop doesn't ask the user. Where it has no service, showing fails. */
  readonly allowed = true;
  readonly refused = false;
  readonly taps = new WaitingForWindow<NoticeResponse>();
  /** By our id. `number` is the desktop's. */
  readonly #shown = new Map<string, { number: number; notice: Notice }>();
  readonly #turns = new Serial();
  #bus: Promise<SessionBus> | undefined;

  constructor(
    private readonly busPath: string | undefined,
    /** Brings up a window for a tap. Gives whether there was none. */
    private readonly reveal: () => boolean,
  ) {}

  async ask(): Promise<boolean> {
    return true;
  }

  isServed(): Promise<boolean> {
    return this.#call("GetCapabilities").then(
      () => true,
      () => false,
    );
  }

  show(notice: Notice): Promise<void> {
    const { id, title, body, stays, actions = [] } = notice;
    return this.#turns.run(async () => {
      const abilities = await this.#call("GetCapabilities");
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
        [],
        stays ? untilWithdrawn : desktopsOwnTime,
      ];
      const number = Number(await this.#call("Notify", "susssasa{sv}i", values));
      this.#shown.set(id, { number, notice });
    });
  }

  cancel(id: string): Promise<void> {
    return this.#turns.run(() => this.#close(id));
  }

  cancelAll(): Promise<void> {
    return this.#turns.run(async () => {
      await Promise.all([...this.#shown.keys()].map((id) => this.#close(id)));
    });
  }

  async isShown(id: string): Promise<boolean> {
    return this.#shown.has(id);
  }

  follow(take: (response: NoticeResponse) => void): Promise<void> {
    return this.taps.follow(take);
  }

  /** Withdraws them all, since nobody would take a tap any more. */
  async stop(): Promise<void> {
    await this.cancelAll();
    (await this.#bus?.catch(() => undefined))?.close();
  }

  async #close(id: string): Promise<void> {
    const shown = this.#shown.get(id);
    this.#shown.delete(id);
    // The desktop answers with an error when the notice has gone already.
    if (shown) await this.#call("CloseNotification", "u", [shown.number]).catch(() => {});
  }

  #hear({ member, body: [number, chosen] = [] }: BusMessage): void {
    const [id, shown] = [...this.#shown].find(([, one]) => one.number === number) ?? [];
    if (!id || !shown) return;
    if (member === "NotificationClosed") this.#shown.delete(id);
    if (member !== "ActionInvoked") return;
    void this.#close(id);
    const { slot, payload, actions } = shown.notice;
    const button = actions?.find(({ id }) => id === chosen);
    const launched = (!button || button.opens === true) && this.reveal();
    this.taps.add({ slot, payload, launched, ...(button && { action: button.id, at: Date.now() }) });
  }

  async #call(member: string, signature?: string, body?: unknown[]): Promise<unknown> {
    this.#bus ??= this.#connect().catch((error) => {
      this.#bus = undefined;
      throw error;
    });
    const to = { destination: service, path: "/org/freedesktop/Notifications", interface: service };
    return (await this.#bus).call({ ...to, member, ...(signature && body && { signature, body }) });
  }

  async #connect(): Promise<SessionBus> {
    if (!this.busPath) throw new PlatformError("not-available", "this desktop has no notification service");
    const closed = () => {
      this.#bus = undefined;
      this.#shown.clear();
    };
    const heard = (message: BusMessage) => {
      // The service has ended or begun, so no earlier notice is left. At once: `show` itself may be starting it.
      if (message.member === "NameOwnerChanged") this.#shown.clear();
      // In turn, since a desktop may close a notice before `show` has noted its number.
      else void this.#turns.run(() => this.#hear(message));
    };
    const bus = await SessionBus.open(this.busPath, heard, closed);
    try {
      await bus.hear(`sender='${service}',interface='${service}'`);
      await bus.hear(`sender='org.freedesktop.DBus',member='NameOwnerChanged',arg0='${service}'`);
      return bus;
    } catch (error) {
      bus.close();
      throw error;
    }
  }
}

function escaped(text: string): string {
  return text.replaceAll("&", "&amp;").replaceAll("<", "&lt;").replaceAll(">", "&gt;");
}
