import { Family } from "#core/family.ts";
import { OncePer } from "#core/once-per.ts";
import type { Json } from "#records/message.ts";

/**
 * An ephemeral envelope steps the ratchet, and is lost for a device that is away. A session can't follow over a gap of
 * more than 1,000, which a day of asking would leave. So one in this many is sent to be kept, and bridges the gap.
 */
const keptEvery = 200;

/** What the user's device itself tells people of being online, and asks them. */
export class PresenceAnnouncer extends Family {
  /** Who was told "online", and is owed an "offline". */
  readonly #announced = new Set<string>();
  readonly #asked = new OncePer(this.app.clock, 60_000);
  readonly #answered = new OncePer(this.app.clock, 20_000);

  override storeClosed(): void {
    this.#announced.clear();
  }

  announceOnline(account: string): void {
    const { clock, presence } = this.app;
    if (!presence.inForeground || !presence.sharing.sharesOnlineWith(account) || !this.#reaches(account))
      return;
    this.#announced.add(account);
    const ls = presence.sharing.sharesLastSeenWith(account);
    this.#sendEphemeral(account, { op: "pres", on: true, at: clock.now(), ls });
  }

  announceOffline(account: string): void {
    const { clock, presence } = this.app;
    this.#announced.delete(account);
    const ls = presence.sharing.sharesLastSeenWith(account);
    if (this.#reaches(account))
      this.#send(account, { op: "pres", on: false, ls, ...(ls && { at: clock.now() }) });
  }

  /** The window is hidden. */
  announcePause(): void {
    const n = this.#announced.size;
    for (const account of this.#announced) this.announceOffline(account);
    if (n > 0) this.app.log("presence", "paused_off", { n });
  }

  /** What is shared has changed: those who were told "online" learn what holds for them now. */
  announceAgain(): void {
    for (const account of [...this.#announced]) {
      if (this.app.presence.sharing.sharesOnlineWith(account)) this.announceOnline(account);
      else this.announceOffline(account);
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

  /** Without a connection nothing is said: it would be out of date when it left. */
  #reaches(account: string): boolean {
    const { connection, contacts, gate } = this.app;
    return connection.channelJoined && gate.admits(account) && !contacts.isOfficial(account);
  }

  #sendEphemeral(account: string, control: Json): void {
    const { presenceSent } = this.app.rows;
    const count = ((presenceSent.get(account) ?? 0) + 1) % keptEvery;
    presenceSent.set(account, count);
    this.#send(account, control, count > 0);
  }

  #send(account: string, control: Json, ephemeral = false): void {
    this.app.aside("presence_fail", this.app.controls.sendControl(account, control, { late: 0, ephemeral }));
  }
}
