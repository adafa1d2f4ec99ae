import { Family } from "#core/family.ts";
import { type Conversation, groupContact, newConversation } from "#records/conversation.ts";
import { type Group, isMember, newGroup, peopleWithout } from "#records/group.ts";
import { beginningId } from "#records/message.ts";
import type { OutboxItem } from "#records/outbox-item.ts";
import { type Course, settledAt } from "./courses.ts";

/** What comes of a change besides the group itself. */
export interface WithChange {
  /** For its chat. */
  readonly notices?: readonly string[];
  /** Where they stand among the messages; at the end when this isn't given. */
  readonly at?: number | undefined;
  /** What tells others of it. */
  readonly items?: readonly OutboxItem[];
  /** How the group has come to that, where this has changed as well. */
  readonly course?: Course | undefined;
}

/** Owns the records of groups: nobody else changes one. Whatever writes is called within the group's turn. */
export class KnownGroups extends Family {
  readonly #withoutChat = new Map<string, Group>();
  /** The user has deleted their chats and is still a member. The next message brings the chat back. */
  readonly withoutChat: ReadonlyMap<string, Group> = this.#withoutChat;

  override async storeOpened(): Promise<void> {
    const { groups, messageStore, storeBoot } = this.app;
    const stored = await messageStore.loadGroups();
    if (!storeBoot.isOpen) return;
    for (const [id, group] of stored) if (!groups.groupOf(id)) this.#withoutChat.set(id, group);
  }

  /** The history drops a group together with its chat, so one that goes on is written again. */
  override chatDeleted({ group }: Conversation): Promise<void> | undefined {
    if (!group) return;
    const { groups, messageStore } = this.app;
    this.#withoutChat.set(group.id, group);
    return groups.inTurn(group.id, async () => {
      if (!this.#withoutChat.has(group.id) || groups.groupConvo(group.id)) return;
      if (!this.#goesOn(group)) return this.#drop(group.id);
      await messageStore.upsertGroup(group);
      await groups.courses.keep(group.id, groups.courses.of(group));
    });
  }

  forget(): void {
    this.#withoutChat.clear();
  }

  /**
   * Puts `changed` in the place of the group, or begins the group and its chat. It changes in memory only once it is on the
   * disk, and this fails when it can't be kept. Gives its chat; none for a group that the user has no use for any more.
   */
  async keep(
    changed: Group,
    { at, course, items = [], notices = [] }: WithChange = {},
  ): Promise<Conversation | undefined> {
    const { clock, connection, groups, messageStore, outbox, outgoing, storeBoot } = this.app;
    const group = groups.groupOf(changed.id);
    // Whoever was out in between has joined anew.
    const now = connection.sharedNow;
    const joinedAt = (member: string) => [member, group?.joined?.[member] ?? now];
    const next = { ...changed, joined: Object.fromEntries(changed.members.map(joinedAt)) };
    const hadChat = groups.groupConvo(next.id) !== undefined;
    if (group && !hadChat && !this.#goesOn(next)) return void (await this.#drop(next.id));
    const sortTs = hadChat ? undefined : clock.now();
    const { json, remember } = (course && groups.courses.next(next.id, course)) ?? {};
    await outbox.add(items, (entering) => messageStore.changeGroupAndQueue(entering, next, sortTs, json));
    if (!storeBoot.isOpen) return undefined;
    remember?.();
    const before = group && { ...group };
    const kept = Object.assign(group ?? next, next);
    // The chat may have been deleted during the write.
    const chat = groups.groupConvo(next.id) ?? (hadChat ? undefined : this.#list(kept, sortTs));
    if (chat) {
      Object.assign(chat, { contact: groupContact(kept), group: kept });
      for (const [place, notice] of notices.entries()) {
        const isBeginning = !hadChat && place === 0;
        outgoing.insertSystemNotice(chat, notice, { sentAt: at, ...(isBeginning && { id: beginningId }) });
      }
      this.app.changed(chat);
    }
    await this.app.announce("groupChanged", kept, before);
    return chat;
  }

  /**
   * Takes a group over from a backup, unless it is here as it was then or later. Its chat is read from the history. Who asks for the chains
   * also learns whether the user is still in it.
   */
  restore(stored: Group): Promise<void> {
    const { groups, messageStore, relayAccountId: me = "", rows } = this.app;
    const hasLeft = rows.groupExits.get(stored.id)?.hasLeft === true;
    const group = hasLeft ? { ...stored, ...peopleWithout(stored, me) } : stored;
    return groups.inTurn(group.id, async () => {
      const known = groups.groupOf(group.id);
      if (known) await this.#noteJoined(known, group.joined);
      if (known && known.epoch >= group.epoch) return;
      if (known) {
        await this.keep({ ...group, avatarPath: known.avatarPath }, { course: settledAt(group) });
      } else {
        await messageStore.upsertGroup(group);
        this.#withoutChat.set(group.id, group);
      }
      if (this.#goesOn(group)) groups.exchange.gkAsk(group.id);
    });
  }

  /** Takes over since when members are in the group, from another device of the user that has known it for longer. */
  noteJoined(id: string, joined: Group["joined"]): Promise<void> {
    const { groups } = this.app;
    return groups.inTurn(id, async () => {
      const group = groups.groupOf(id);
      if (group) await this.#noteJoined(group, joined);
    });
  }

  /**
   * Takes over an earlier time of joining, but only for members who were in the group when this device first heard of it. Whoever has come
   * since wasn't there for what was said before.
   */
  async #noteJoined(group: Group, before: Group["joined"] = {}): Promise<void> {
    const known = Object.entries(group.joined ?? {});
    const first = Math.min(...known.map(([, at]) => at));
    const joinedAt = (member: string, at: number) => (at === first ? Math.min(at, before[member] ?? at) : at);
    const joined = Object.fromEntries(known.map(([member, at]) => [member, joinedAt(member, at)]));
    await this.app.messageStore.upsertGroup({ ...group, joined });
    group.joined = joined;
  }

  /** The chats of these groups have been read from the history. Only from them it shows where the user has written, and so may ask. */
  async joinChats(): Promise<void> {
    const { groups } = this.app;
    for (const id of [...this.#withoutChat.keys()]) {
      const group = groups.groupConvo(id)?.group;
      if (!group) continue;
      this.#withoutChat.delete(id);
      await groups.inTurn(id, () => this.app.announce("groupChanged", group, undefined));
      if (this.#goesOn(group)) groups.exchange.gkAsk(id);
    }
  }

  /** The chat in which a message to a known group is placed. One that was deleted comes back. */
  async chatFor(group: Group): Promise<Conversation | undefined> {
    return this.app.groups.groupConvo(group.id) ?? this.keep(group);
  }

  /** For a group of which a text came before any state. It takes messages from anybody until one does. */
  beginProvisional(groupId: string, sender: string): Promise<Conversation | undefined> {
    const members = [...new Set([this.app.relayAccountId ?? sender, sender])];
    return this.keep(newGroup(groupId, "Group", members, [sender], 0, sender));
  }

  #goesOn(group: Group): boolean {
    return group.epoch > 0 && !group.ended && isMember(group, this.app.relayAccountId);
  }

  #list(group: Group, sortTs: number | undefined): Conversation {
    const chat = newConversation(groupContact(group), sortTs, [], { group });
    this.#withoutChat.delete(group.id);
    this.app.conversations.list(chat);
    return chat;
  }

  async #drop(groupId: string): Promise<void> {
    const { groups, messageStore } = this.app;
    await messageStore.deleteGroup(groupId);
    await groups.photos.deleteCopy(groups.groupOf(groupId)?.avatarPath);
    this.#withoutChat.delete(groupId);
    await this.app.announce("groupForgotten", groupId);
  }
}
