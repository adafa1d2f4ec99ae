import { Door } from "#core/family.ts";
import { SerialByName } from "#core/serial.ts";
import type { Conversation } from "#records/conversation.ts";
import { type Group, groupConversationId, isMember } from "#records/group.ts";
import { AdminSilence } from "./admin/admin-silence.ts";
import { GroupAdmin } from "./admin/group-admin.ts";
import { Remaking } from "./admin/remaking.ts";
import { ChainExchange } from "./chains/chain-exchange.ts";
import { OwnChains } from "./chains/own-chains.ts";
import { ReceivedChains } from "./chains/received-chains.ts";
import { Rekeying } from "./chains/rekeying.ts";
import { EarlyArrivals } from "./receiving/early-arrivals.ts";
import { GroupEnvelopes } from "./receiving/group-envelopes.ts";
import { GroupLetters } from "./receiving/group-letters.ts";
import { GroupWelcome } from "./receiving/group-welcome.ts";
import { GroupSending } from "./sending/group-sending.ts";
import { Adoption } from "./state/adoption.ts";
import { Courses } from "./state/courses.ts";
import { GroupPhotos } from "./state/group-photos.ts";
import { GroupStates } from "./state/group-states.ts";
import { KnownGroups } from "./state/known-groups.ts";

/** Chats of several people. No server knows a group: each member's device keeps its own record of it. */
export class Groups extends Door {
  readonly known = new KnownGroups(this.app);
  readonly courses = new Courses(this.app);
  readonly states = new GroupStates(this.app);
  readonly adoption = new Adoption(this.app);
  readonly admin = new GroupAdmin(this.app);
  readonly remaking = new Remaking(this.app);
  readonly silence = new AdminSilence(this.app);
  readonly photos = new GroupPhotos(this.app);
  readonly sending = new GroupSending(this.app);
  readonly ownChains = new OwnChains(this.app);
  readonly receivedChains = new ReceivedChains(this.app);
  readonly exchange = new ChainExchange(this.app);
  readonly rekeying = new Rekeying(this.app);
  readonly earlyArrivals = new EarlyArrivals(this.app);
  readonly envelopes = new GroupEnvelopes(this.app);
  readonly letters = new GroupLetters(this.app);
  readonly welcome = new GroupWelcome(this.app);
  readonly #turns = new SerialByName();

  /**
   * Runs one thing at a time for each group: adoptions, the user's changes, and sending. Look the group up inside `work`,
   * since it may have changed while that waited, and don't wait there for another turn of the same group.
   */
  inTurn<T>(groupId: string, work: () => T | Promise<T>): Promise<T> {
    return this.#turns.run(groupId, async () => {
      // While its chat is being deleted, a group can't be found.
      await this.app.conversations.deletionsDone();
      return work();
    });
  }

  /** With or without a chat. */
  get all(): Group[] {
    return [
      ...this.app.conversations.all.flatMap(({ group }) => group ?? []),
      ...this.known.withoutChat.values(),
    ];
  }

  /** The group with this id, also when the user has deleted its chat without leaving it. */
  groupOf(groupId: string): Group | undefined {
    return this.groupConvo(groupId)?.group ?? this.known.withoutChat.get(groupId);
  }

  groupConvo(groupId: string): Conversation | undefined {
    return this.app.conversations.byId(groupConversationId(groupId));
  }

  /** The groups in which the user and this account both are. */
  sharedWith(account: string): Group[] {
    const { relayAccountId: me } = this.app;
    return this.all.filter((group) => isMember(group, account) && isMember(group, me));
  }

  /** Since when what the user says there is for this member too. What was said while they were blocked never is. */
  hearsSince({ joined }: Group, member: string): number {
    return Math.max(joined?.[member] ?? Number.POSITIVE_INFINITY, this.app.book.lastTime("block", member));
  }

  /** The user and this account are both members of some group, whoever has made it. */
  isFellow(account: string): boolean {
    return this.sharedWith(account).length > 0;
  }

  /** Somebody whom the user has let in has put them there, or they have written there. */
  isWelcome(group: Group): boolean {
    return this.welcome.isWelcome(group);
  }

  /** For the lock: nothing of any group stays in memory. */
  forget(): void {
    this.known.forget();
    this.adoption.forget();
    this.photos.forget();
  }

  /** Goes on with what came too early. After the letters that were left, and before anything new is opened. */
  resume(): Promise<void> {
    this.letters.resume();
    return this.envelopes.resume();
  }
}
