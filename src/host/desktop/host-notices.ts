import { Serial } from "#core/serial.ts";
import type { Notice, NoticeResponse, NoticeSound, Notices } from "#platform/platform.ts";
import { WaitingForWindow } from "../waiting-for-window.ts";

/** Plays a ringtone again and again, until it is stopped. */
export type Ring = (sound: NoticeSound, stop: AbortSignal) => Promise<void>;

/** Notices while no page is there. What the user does with them waits for a page. */
export abstract class HostNotices implements Notices {
  /** A desktop doesn't ask the user. Where it has no service, showing fails. */
  readonly allowed = true;
  readonly refused = false;
  readonly taps = new WaitingForWindow<NoticeResponse>();
  protected readonly turns = new Serial();
  readonly #ringing = new Map<string, AbortController>();

  constructor(
    /** Brings up a window for a tap. Gives whether there was none. */
    private readonly reveal: () => boolean,
    protected readonly ring?: Ring | undefined,
  ) {}

  abstract isServed(): Promise<boolean>;
  abstract show(notice: Notice): Promise<void>;
  abstract cancel(id: string): Promise<void>;
  abstract cancelAll(): Promise<void>;
  abstract isShown(id: string): Promise<boolean>;

  async ask(): Promise<boolean> {
    return true;
  }

  follow(take: (response: NoticeResponse) => void): Promise<void> {
    return this.taps.follow(take);
  }

  /** Withdraws them all, since nobody would take a tap any more. */
  async stop(): Promise<void> {
    await this.cancelAll();
  }

  /** A link that belongs to a notice is kept from the window. Gives whether this is one. */
  takesLink(_link: string): boolean {
    return false;
  }

  /** The user has asked for a window. Where a tap does no more than that, this may be one. */
  noteStart(): void {}

  /** The user has chosen this notice, or a button on it. */
  protected choose({ actions, chosen: heed, payload, slot }: Notice, chosen?: string): void {
    const button = actions?.find(({ id }) => id === chosen);
    const launched = (!button || button.opens === true) && this.reveal();
    if (button) heed?.(button.id);
    this.taps.add({ slot, payload, launched, ...(button && { action: button.id, at: Date.now() }) });
  }

  protected startRinging({ id, kind, sound }: Notice): void {
    this.stopRinging(id);
    if (kind !== "call" || !sound || !this.ring) return;
    const stop = new AbortController();
    this.#ringing.set(id, stop);
    void this.ring(sound, stop.signal);
  }

  /** To be called whenever a notice is gone, whoever took it away. */
  protected stopRinging(id: string): void {
    this.#ringing.get(id)?.abort();
    this.#ringing.delete(id);
  }
}
