import { minute } from "#core/durations.ts";
import { Family } from "#core/family.ts";
import { Serial } from "#core/serial.ts";
import { preview } from "#features/messaging/kinds/message-kinds.ts";
import { type Ping, pingFromJson, pingToJson } from "#records/cards/ping.ts";
import type { Conversation } from "#records/conversation.ts";
import type { Message } from "#records/message.ts";
import type { MessagePlace } from "#storage/history/messages/watched.ts";

const longestPreview = 140;

/** What the user says of a ping. */
export type PingDetails = Pick<Ping, "action" | "at" | "name">;

/** The reminders that the user has set on messages. A change that can't be kept fails, and changes nothing. */
export class Pings extends Family {
  /** In the order of their making. A change replaces the list and the ping, so views can compare them. */
  pings: readonly Ping[] = [];
  /** The id of the ping that the Data tab is asked to show. */
  navToPing: string | undefined;
  #lastMicroseconds = 0;
  readonly #changes = new Serial();

  override async load(): Promise<void> {
    const stored = await this.app.secureStore.pings.read();
    this.pings = stored.map(pingFromJson).filter((ping) => ping !== undefined);
    const open = this.pings.filter(({ done }) => !done).map(({ id }) => id);
    this.app.aside("ping_fail", this.app.notices.scheduled.cancelPingsBut(open));
    this.remindOfThoseAhead();
    this.app.watchedMessages.follow((gone) => this.#dropQuotes(gone));
  }

  override storeOpened(): void {
    this.app.aside("ping_fail", this.#watch(this.pings));
  }

  /** Plans the reminders of pings that are still ahead. Those that fell due meanwhile are left alone: they still wait to be shown. */
  remindOfThoseAhead(): void {
    for (const ping of this.pings) if (this.#isAhead(ping)) this.app.aside("ping_fail", this.#arm(ping));
  }

  /** A reminder quotes its message, which is gone with the chat. */
  override async chatDeleted({ contact }: Conversation): Promise<void> {
    const ofChat = this.pings.filter(({ conversationId }) => conversationId === contact.id);
    this.pings = this.pings.filter((ping) => !ofChat.includes(ping));
    // The reminders are cancelled also on a full disk.
    await Promise.all(ofChat.map(({ id }) => this.app.notices.scheduled.cancelPing(id)));
    await Promise.all(ofChat.map((ping) => this.deletePing(ping)));
  }

  pingById(id: string): Ping | undefined {
    return this.pings.find((ping) => ping.id === id);
  }

  async addPing(
    { contact }: Conversation,
    message: Message | undefined,
    details: PingDetails,
  ): Promise<Ping> {
    const ping: Ping = {
      id: this.#newId(),
      ...trimmed(details),
      createdAt: this.app.clock.now(),
      conversationId: contact.id,
      ...(message && { messageId: message.id, wireId: message.wireId, preview: pingPreview(message) }),
      done: false,
    };
    await this.#change((pings) => [...pings, ping]);
    await this.#schedulePing(ping);
    await this.app.aside("ping_fail", this.#watch([ping]));
    this.app.log("ping", "add", { in_min: this.#minutesTo(ping) });
    return ping;
  }

  /** Changes a ping. One that is moved ahead is no longer done. Gives it as it is now; nothing when it was deleted meanwhile. */
  updatePing({ id }: Ping, details: PingDetails): Promise<Ping | undefined> {
    const isAhead = details.at > this.app.clock.now();
    return this.#edit(id, { ...trimmed(details), ...(isAhead && { done: false }) }, "edit");
  }

  async setPingDone({ id }: Ping, done: boolean): Promise<void> {
    await this.#edit(id, { done }, done ? "done" : "undone");
  }

  /** Deletes a ping. The message at which it was set stays. */
  async deletePing({ id }: Ping): Promise<void> {
    await this.#change((pings) => pings.filter((ping) => ping.id !== id));
    await this.app.notices.scheduled.cancelPing(id);
    this.app.log("ping", "delete");
  }

  /** Leads from its reminder to its card. */
  openPing(id: string): void {
    const { log, media, notices } = this.app;
    this.navToPing = id;
    // The reminder that was tapped may be an old one, of a ping that has been moved ahead since.
    const ping = this.pingById(id);
    if (!ping || !this.#isAhead(ping)) this.app.aside("ping_fail", notices.scheduled.cancelPing(id));
    log("ping", "open");
    media.lists.openAllData();
  }

  takeNavToPing(): string | undefined {
    const id = this.navToPing;
    this.navToPing = undefined;
    this.app.changed();
    return id;
  }

  /** The history tells when a quoted message goes, and at once when it is gone already. */
  async #watch(pings: readonly Ping[]): Promise<void> {
    const places = pings.flatMap(({ conversationId, messageId, preview }): MessagePlace[] =>
      messageId && preview ? [[conversationId, messageId]] : [],
    );
    await this.app.watchedMessages.watch(places);
  }

  /** The ping is the user's and stays. What the message said goes with the message, from memory also on a full disk. */
  async #dropQuotes(gone: readonly MessagePlace[]): Promise<void> {
    const quotesOne = ({ conversationId, messageId }: Ping) =>
      gone.some(([chat, id]) => chat === conversationId && id === messageId);
    const drop = (pings: readonly Ping[]) =>
      pings.map((ping) => (quotesOne(ping) ? { ...ping, preview: undefined } : ping));
    this.pings = drop(this.pings);
    this.app.changed();
    await this.#change(drop);
  }

  async #edit(id: string, changes: Partial<Ping>, event: string): Promise<Ping | undefined> {
    await this.#change((pings) => pings.map((ping) => (ping.id === id ? { ...ping, ...changes } : ping)));
    const ping = this.pingById(id);
    if (!ping) return undefined;
    await this.#schedulePing(ping);
    this.app.log("ping", event);
    return ping;
  }

  #change(change: (pings: readonly Ping[]) => readonly Ping[]): Promise<void> {
    return this.#changes.run(async () => {
      await this.app.secureStore.pings.save(change(this.pings).map(pingToJson));
      // Once more, since a deleted chat may have taken its pings out meanwhile.
      this.pings = change(this.pings);
      this.app.changed();
    });
  }

  async #schedulePing(ping: Ping): Promise<void> {
    await this.app.notices.scheduled.cancelPing(ping.id);
    if (this.#isAhead(ping)) await this.#arm(ping);
  }

  async #arm(ping: Ping): Promise<void> {
    const isArmed = await this.app.notices.scheduled.schedulePing(ping);
    this.app.log("ping", isArmed ? "scheduled" : "schedule_fail", { in_min: this.#minutesTo(ping) });
  }

  #isAhead({ at, done }: Ping): boolean {
    return !done && at > this.app.clock.now();
  }

  #minutesTo({ at }: Ping): number {
    return Math.trunc((at - this.app.clock.now()) / minute);
  }

  /** Ids count microseconds and the clock doesn't, so one that is taken gives way to the next. */
  #newId(): string {
    this.#lastMicroseconds = Math.max(this.app.clock.now() * 1000, this.#lastMicroseconds + 1);
    const id = `p${this.#lastMicroseconds}`;
    return this.pingById(id) ? this.#newId() : id;
  }
}

/** What a ping shows and keeps of its message. */
function pingPreview(message: Message): string {
  const line = message.viewOnce ? "View once message" : preview(message);
  if (line.length <= longestPreview) return line;
  // No half of an emoji.
  return `${line.slice(0, longestPreview).replace(/[\ud800-\udbff]$/, "")}…`;
}

function trimmed({ action, at, name }: PingDetails): PingDetails {
  return { name: name.trim(), action: action.trim(), at };
}
