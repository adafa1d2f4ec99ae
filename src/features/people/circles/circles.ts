import { Family } from "#core/family.ts";
import type { CircleDef } from "#records/circle.ts";
import { type Conversation, isFocus, isSaved } from "#records/conversation.ts";
import { isReservedName } from "#records/zidure/reserved-names.ts";

/** The user's own groupings of chats. A chat is in one circle at most, and nobody else is ever told. */
export class Circles extends Family {
  circle(id: string | undefined): CircleDef | undefined {
    const stored = id === undefined ? undefined : this.app.rows.circles.get(id);
    return id === undefined || !stored ? undefined : { id, ...stored };
  }

  get circlesSorted(): CircleDef[] {
    return this.#all.sort((a, b) => byLowerCase(a.name, b.name));
  }

  circleNamed(name: string): CircleDef | undefined {
    const wanted = name.trim().toLowerCase();
    return this.#all.find((circle) => circle.name.trim().toLowerCase() === wanted);
  }

  circleForContact(chatId: string): CircleDef | undefined {
    return this.circle(this.app.rows.circleOf.get(chatId));
  }

  /** Whether a chat was put into a circle, also into one that no longer exists, which restored data can hold. */
  hasEntry(chatId: string): boolean {
    return this.app.rows.circleOf.has(chatId);
  }

  circleEligible({ contact, group }: Conversation): boolean {
    const isOwn = isSaved(contact) || isFocus(contact);
    return !isOwn && !group?.echo && !this.app.contacts.isOfficial(contact.accountId);
  }

  circleMembers(id: string, chats = this.app.conversations.chatConversations): Conversation[] {
    const { circles, circleOf } = this.app.rows;
    return circles.has(id) ? chats.filter(({ contact }) => circleOf.get(contact.id) === id) : [];
  }

  /** Gives nothing for a name that is empty, taken or reserved. */
  async createCircle(wanted: string): Promise<CircleDef | undefined> {
    const name = wanted.trim();
    if (!name || this.circleNamed(name) || isReservedName(name)) return undefined;
    let microseconds = this.app.clock.now() * 1000;
    while (this.app.rows.circles.has(`c${microseconds}`)) microseconds++;
    return this.upsertCircle({ id: `c${microseconds}`, name, ds: 0, pr: false, mu: false });
  }

  async upsertCircle(circle: CircleDef): Promise<CircleDef> {
    const { id, ...stored } = circle;
    this.app.rows.circles.set(id, stored);
    await this.#persistCircles("circle_upsert", { circles: this.app.rows.circles.all.size });
    return circle;
  }

  async renameCircle(id: string, wanted: string): Promise<void> {
    const { circles } = this.app.rows;
    const stored = circles.get(id);
    const name = wanted.trim();
    if (!stored || !name || isReservedName(name)) return;
    if (circles.set(id, { ...stored, name })) await this.#persistCircles("circle_rename");
  }

  /** Deletes a circle. Its chats stay as they are. */
  async deleteCircle(id: string): Promise<void> {
    const { circles } = this.app.rows;
    if (!circles.delete(id)) return;
    this.#empty(id);
    await this.#persistCircles("circle_delete", { circles: circles.all.size });
  }

  /** Without an id, the chat leaves its circle. */
  async assignCircle(conversation: Conversation, id: string | undefined): Promise<void> {
    const { conversations, rows } = this.app;
    // The chat may have been deleted while the user chose, and a later one can get its id.
    if (!conversations.has(conversation) || (id !== undefined && !rows.circles.has(id))) return;
    if (rows.circleOf.set(conversation.contact.id, id))
      await this.#persistCircles(id === undefined ? "circle_clear" : "circle_assign");
  }

  /** Has these chats, and no others, in the circle. */
  async setCircleMembers(id: string, chatIds: ReadonlySet<string>): Promise<void> {
    const { conversations, rows } = this.app;
    if (!rows.circles.has(id)) return;
    this.#empty(id, chatIds);
    for (const { contact } of conversations.all)
      if (chatIds.has(contact.id)) rows.circleOf.set(contact.id, id);
    await this.#persistCircles("circle_members", { n: chatIds.size });
  }

  get #all(): CircleDef[] {
    return Array.from(this.app.rows.circles.all, ([id, stored]) => ({ id, ...stored }));
  }

  #empty(id: string, but: ReadonlySet<string> = new Set()): void {
    const { circleOf } = this.app.rows;
    for (const [chatId, circle] of circleOf.all)
      if (circle === id && !but.has(chatId)) circleOf.delete(chatId);
  }

  async #persistCircles(event: string, fields?: Record<string, number>): Promise<void> {
    this.app.changed();
    // The change counts at once, and is written as soon as the disk has room.
    await this.app.aside("circles_unsaved", this.app.rows.saved());
    this.app.log("ui", event, fields);
  }
}

export function byLowerCase(a: string, b: string): number {
  const first = a.toLowerCase();
  const second = b.toLowerCase();
  return first < second ? -1 : Number(first > second);
}
