import { Door } from "#core/family.ts";
import { SerialByName } from "#core/serial.ts";
import type { Letter } from "#features/messaging/receiving/letter.ts";
import type { Conversation } from "#records/conversation.ts";
import { type Group, groupConversationId, isMember } from "#records/group.ts";
import type { Json } from "#records/message.ts";
import { AdminSilence } from "./admin/admin-silence.ts";
import { GroupAdmin } from "./admin/group-admin.ts";
import { takeGroupCopy, takeGroupLetter } from "./group-letters.ts";
import { Adoption } from "./state/adoption.ts";
import { GroupPhotos } from "./state/group-photos.ts";
import { GroupStates } from "./state/group-states.ts";
import { KnownGroups } from "./state/known-groups.ts";

/** Chats of several people. No server knows a group: each member's device keeps its own record of it. */
export class Groups extends Door {
  readonly known = new KnownGroups(this.app);
  readonly states = new GroupStates(this.app);
  readonly adoption = new Adoption(this.app);
  readonly admin = new GroupAdmin(this.app);
  readonly silence = new AdminSilence(this.app);
  readonly photos = new GroupPhotos(this.app);
  readonly #turns = new SerialByName();

  /**
   * Runs one thing at a time for each group: adoptions, the user's changes, and sending. Look the group up inside `work`,
   * since it may have changed while that waited, and don't wait there for another turn of the same group.
   */
  inTurn<T>(groupId: string, work: () => T | Promise<T>): Promise<T> {
    return this.#turns.run(groupId, work);
  }

  /** Also one whose chat the user has deleted without leaving it. */
  groupOf(groupId: string): Group | undefined {
    return this.groupConvo(groupId)?.group ?? this.known.withoutChat.get(groupId);
  }

  groupConvo(groupId: string): Conversation | undefined {
    return this.app.conversations.byId(groupConversationId(groupId));
  }

  /** The user and this account are both members of some group. */
  isFellow(account: string): boolean {
    const { conversations, relayAccountId } = this.app;
    const hasBoth = (group: Group | undefined) => isMember(group, account) && isMember(group, relayAccountId);
    return (
      conversations.all.some(({ group }) => hasBoth(group)) ||
      [...this.known.withoutChat.values()].some(hasBoth)
    );
  }

  /** For the lock: nothing of any group stays in memory. */
  forget(): void {
    this.known.forget();
    this.adoption.forget();
    this.photos.forget();
  }

  /** Takes a letter that names a group. Done once what it says is kept. */
  handleGroupIncoming(letter: Letter): Promise<void> {
    return takeGroupLetter(this.app, letter);
  }

  /** Does here what another device of the user did in a group. */
  handleGroupSelfSync(copy: Json, relayAt: number | undefined): Promise<void> {
    return takeGroupCopy(this.app, copy, relayAt);
  }
}
