import { day, hour } from "#core/durations.ts";
import { Family } from "#core/family.ts";
import { OncePer } from "#core/once-per.ts";
import { Rounds } from "#core/serial.ts";
import type { Conversation } from "#records/conversation.ts";
import { type Group, groupConversationId, membersExcept } from "#records/group.ts";
import type { DeviceSeen } from "#records/peer.ts";
import { retentionWindow } from "#records/relay-retention.ts";

/** Members who are there have said by then how a group stands. */
export const answersTake = 15_000;

/**
 * Was this device away for too long? Then the relay has dropped some of what was for it, or has lost that itself, and nobody says it again
 * unasked.
 */
export class Absence extends Family {
  /** When this device last had all that the relay had for it, by the relay's clock and to about a day; 0 before the first time. */
  #lastIn = 0;
  /** What the relay had said by then of when it was put back from a copy; 0 for never. */
  #putBackAt = 0;
  /** It is back from such an absence, and has yet to ask for what it has missed. */
  wasTooLong = false;
  /** After such an absence, nobody has said yet who is in the user's groups by now. */
  isAskingGroups = false;
  readonly #makingUp = new Rounds(() => this.#makeUp());
  /** A relay may name another time with each connection, and all friends would be asked each time. */
  readonly #asked = new OncePer(this.app.clock, day);

  override async load(): Promise<void> {
    const { clock, secureStore } = this.app;
    this.#lastIn = await secureStore.lastInAt();
    this.#putBackAt = await secureStore.lastPutBack.read();
    clock.every(day, () => this.#noteIfAllIsHere());
  }

  /** What it has begun to ask ends with that. The next connection begins anew. */
  override storeClosed(): void {
    this.wasTooLong = false;
    this.isAskingGroups = false;
  }

  /** The relay has let this device in. */
  noteBack(): void {
    const { clock, connection, conversations, disappearing, groups } = this.app;
    if (!this.wasTooLong && this.#isTooLong && this.#asked.isDue("")) {
      this.wasTooLong = true;
      this.isAskingGroups = true;
      this.app.aside("disappear_fail", disappearing.keepAsWritten(conversations.all));
      this.app.aside("group_ask_fail", groups.states.ask());
    }
    if (this.#lastIn === 0) this.app.aside("absence_fail", this.#noteIn());
    const { letInAt } = connection;
    clock.after(answersTake, () => {
      if (!connection.channelJoined || connection.letInAt !== letInAt) return;
      this.isAskingGroups = false;
      return this.#noteIfAllIsHere();
    });
  }

  /** Asks for what was missed, once the user's other devices are known. */
  makeUp(): Promise<void> {
    return this.#makingUp.run();
  }

  /**
   * The user is about to leave this group. Members who are away can't ask them afterwards, and may be back only when the relay has dropped
   * what they were told. It keeps this for another month: whoever has been gone for three isn't expected by then.
   */
  async tellBeforeLeaving(group: Group): Promise<void> {
    const { controls, outbox, relayAccountId: me } = this.app;
    const chat = groupConversationId(group.id);
    // Nobody says of posts that they came.
    if (group.echo) return;
    for (const member of membersExcept(group, me))
      if (!this.#isGoneFor(member, 90 * day) && (await outbox.missed.sendLast(group, member)))
        await controls.changes.tellLast(chat, member);
  }

  /** Each device has its certificate renewed once a month. Nobody there has done so for that time. */
  #isGoneFor(account: string, time: number): boolean {
    const { connection, peerDevices } = this.app;
    const certificates = [...(peerDevices.peerDevSeen.get(account)?.values() ?? [])];
    const isOld = ({ issuedAt }: DeviceSeen) => connection.toldByRelay - issuedAt * 1000 > time;
    return certificates.length > 0 && certificates.every(isOld);
  }

  get #isTooLong(): boolean {
    return this.#lastIn > 0 && (this.#hasOutlastedRelay || this.#wasPutBackSince);
  }

  /** The relay keeps nothing for so long. */
  get #hasOutlastedRelay(): boolean {
    return Math.abs(this.app.connection.toldByRelay - this.#lastIn) > retentionWindow;
  }

  /**
   * An older relay doesn't say when it was put back. Once it is updated it does, and this device may have been in many times since. Its clock
   * may have been some hours off then.
   */
  get #wasPutBackSince(): boolean {
    const { relayPutBackAt = this.#putBackAt } = this.app.connection;
    return relayPutBackAt !== this.#putBackAt && relayPutBackAt > this.#lastIn - day;
  }

  /**
   * Notes whether all is here that waited. A line may break before, and the relay then drops the rest during the next absence. And a
   * computer that sleeps may still seem connected: its next connection tells how long that was.
   */
  async #noteIfAllIsHere(): Promise<void> {
    const { connection, incoming } = this.app;
    if (connection.channelJoined && !incoming.isBehind && !this.#isTooLong) await this.#noteIn();
  }

  async #noteIn(): Promise<void> {
    const { connection, secureStore } = this.app;
    const { relayPutBackAt = this.#putBackAt, toldByRelay } = connection;
    if (relayPutBackAt !== this.#putBackAt) {
      this.#putBackAt = relayPutBackAt;
      await secureStore.lastPutBack.save(relayPutBackAt);
    }
    if (Math.abs(toldByRelay - this.#lastIn) < hour) return;
    this.#lastIn = toldByRelay;
    await secureStore.lastIn.save(toldByRelay);
  }

  async #makeUp(): Promise<void> {
    const { clock, conversations, devices, incoming, losses, profile, storeBoot } = this.app;
    if (!this.wasTooLong) return;
    if (devices.siblingDevices().length > 0) await losses.note("missed_chats");
    // What the relay still has comes first, or friends would send that again. And who has come into a group since is asked too.
    while (this.isAskingGroups || incoming.isBusy) await clock.sleep(500);
    // The account may be locked by now. The next connection goes on with this.
    if (!storeBoot.isOpen) return;
    const peopleOf = ({ contact, group }: Conversation) => group?.members ?? contact.accountId ?? [];
    const people = new Set(conversations.all.flatMap(peopleOf));
    people.delete(this.app.relayAccountId ?? "");
    await profile.ask(people);
    // Where the relay was put back, all others ask this device as well.
    if (this.#hasOutlastedRelay) await this.#answerLate(people);
    this.wasTooLong = false;
    this.#asked.note("");
    await this.#noteIn();
  }

  /** Tells people what they may have asked for while this device was away: the relay has dropped their questions. */
  async #answerLate(people: Iterable<string>): Promise<void> {
    const { controls, outbox, peerDevices, receipts } = this.app;
    for (const account of people) {
      const renewal = await peerDevices.lookUpAnew(account);
      // What this device knows of others may be as old as its absence. The relay may not answer, or say that the account is gone.
      const isUpToDate = renewal !== "none" || peerDevices.gonePeers.has(account);
      // Somebody whose certificates have run out has been away for longer, and asks once they are back.
      if (isUpToDate && this.#isGoneFor(account, 60 * day)) continue;
      await outbox.missed.send(account);
      for (const { id } of peerDevices.peerDevices.get(account) ?? [])
        await controls.changes.tellAgain(account, id, 0);
    }
    await receipts.tellAllAgain();
  }
}
