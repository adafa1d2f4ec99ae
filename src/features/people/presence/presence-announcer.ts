import { minute } from "#core/durations.ts";
import { Family } from "#core/family.ts";
import { OncePer } from "#core/once-per.ts";
import { newItem } from "#features/messaging/sending/outbox/outbox-kinds.ts";
import type { Json } from "#records/message.ts";
import { mostToldOffline } from "#records/wire-names.ts";

/**
 * An ephemeral envelope steps the ratchet, and is lost for a device that is away. A session can't follow over a gap of
 * more than 1,000, which a day of asking would leave. So one in this many is sent to be kept, and bridges the gap.
 */
const keptEvery = 200;

/** What the user's device itself tells people of being online, and asks them. */
export class PresenceAnnouncer extends Family {
  /** Who was told "online", and is owed an "offline". */
  readonly #announced = this.untilLock(new Set<string>());
  readonly #asked = new OncePer(this.app.clock, minute);
  readonly #answered = new OncePer(this.app.clock, 20_000);

  /** The relay says it only to those who have the user in sight, and to nobody while they hide from somebody. */
  override hangUp(): Promise<void> {
    return this.announcePause();
  }

  announceOnline(account: string): void {
    const { connection, presence } = this.app;
    if (!presence.inForeground || !presence.sharing.sharesOnlineWith(account) || !this.#reaches(account))
      return;
    this.#announced.add(account);
    const ls = presence.sharing.sharesLastSeenWith(account);
    this.#sendEphemeral(account, { op: "pres", on: true, at: connection.sharedNow, ls });
  }

  /** Done once the relay has taken it, or won't. */
  async announceOffline(account: string): Promise<void> {
    const { connection, presence } = this.app;
    this.#announced.delete(account);
    const ls = presence.sharing.sharesLastSeenWith(account);
    if (this.#reaches(account))
      await this.#send(account, { op: "pres", on: false, ls, ...(ls && { at: connection.sharedNow }) });
  }

  /**
   * Tells these people that the user shares no presence with them any more. They mustn't see when the user was last there, so this waits
   * for a connection.
   */
  announceHidden(...accounts: readonly string[]): void {
    for (const account of accounts) this.#announced.delete(account);
    const items = accounts.map((to) => newItem("hiding", { chat: "", to }));
    this.app.aside("presence_fail", this.app.outbox.add(items));
  }

  /**
   * Tells all that the user is hidden now, also those who were told "online" in an earlier window, or by another device: they keep the last
   * seen until they hear of this.
   */
  hideFromAll(): void {
    const { conversations, outbox, presence, requests } = this.app;
    const isSpared = (account: string) =>
      requests.isRequest(account) ||
      presence.sharing.presenceHidden(account) ||
      outbox.hasWaiting("", account, "hiding");
    const accounts = conversations.all.flatMap(({ contact: { accountId } }) => accountId || []);
    this.announceHidden(...accounts.filter((one) => this.#announced.has(one) || !isSpared(one)));
  }

  /** The window is hidden. The user may have turned to another device, which then takes it back. */
  async announcePause(): Promise<void> {
    const { devices, log, relayAccountId } = this.app;
    const told = [...this.#announced];
    if (told.length === 0) return;
    const sent = Promise.all(told.map((account) => this.announceOffline(account)));
    log("presence", "paused_off", { n: told.length });
    await sent;
    if (!relayAccountId || devices.siblingDevices().length === 0) return;
    const word = { op: "pres", on: false, told: told.slice(0, mostToldOffline) };
    await this.#send(relayAccountId, word, true);
  }

  /** Tells these people how it is now, since another device of the user has told them "offline". */
  answerSibling(told: readonly (string | undefined)[]): void {
    for (const account of told) if (account !== undefined) this.announceOnline(account);
  }

  /** What is shared has changed: those who were told "online" learn what holds for them now. */
  announceAgain(): void {
    for (const account of [...this.#announced]) {
      if (this.app.presence.sharing.sharesOnlineWith(account)) this.announceOnline(account);
      else this.announceHidden(account);
    }
  }

  askPresence(account: string): void {
    const { presence } = this.app;
    const mayAsk = presence.sharing.sharesOnlineWith(account) && presence.knownOf(account).answersQuestions;
    if (mayAsk && this.#reaches(account) && this.#asked.take(account))
      this.#sendEphemeral(account, { op: "presq" });
  }

  answerPresq(account: string): void {
    if (this.app.presence.inForeground && this.#answered.take(account)) this.announceOnline(account);
  }

  /** Whether somebody can be told now. Without a connection nothing is said: it would be out of date when it left. */
  #reaches(account: string): boolean {
    const { connection, gate } = this.app;
    return connection.channelJoined && gate.admits(account);
  }

  #sendEphemeral(account: string, control: Json): void {
    const { presenceSent } = this.app.rows;
    const count = ((presenceSent.get(account) ?? 0) + 1) % keptEvery;
    presenceSent.set(account, count);
    void this.#send(account, control, count > 0);
  }

  async #send(account: string, control: Json, ephemeral = false): Promise<void> {
    const sent = this.app.controls.sendControl(account, control, { late: 0, ephemeral });
    await this.app.aside(
      "presence_fail",
      sent.then((posted) => posted?.answer),
    );
  }
}
