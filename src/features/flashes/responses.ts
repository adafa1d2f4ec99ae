import * as v from "valibot";
import { Family } from "#core/family.ts";
import { cutTo, upTo } from "#features/messaging/kinds/wire-fields.ts";
import { shortId } from "#platform/log-text.ts";
import type { Contact } from "#records/conversation.ts";
import type { Json } from "#records/message.ts";
import {
  namesText,
  newStory,
  reactionsText,
  recordedName,
  type StoryItem,
  storyLasts,
  storySnip,
  storyWire,
} from "./story-item.ts";

/** So many live ones are kept of one person, and of all people without a chat together. */
const mostOfOne = 100;
const mostOfStrangers = 200;

const time = v.pipe(v.number(), v.safeInteger());

/** What travels under "story". */
const storyBody = v.object({
  id: v.pipe(upTo(64), v.nonEmpty()),
  kind: upTo(16),
  text: v.optional(cutTo(10_000)),
  blobId: v.optional(upTo(512)),
  key: v.optional(upTo(1024)),
  ct: v.optional(upTo(128)),
  ts: v.optional(time),
  exp: v.optional(time),
});

/** What people tell each other about their Flashes: that there is one, that it was seen, and what was answered. */
export class Responses extends Family {
  /** By Vazad and account. Somebody who answers again under another name must not count as another person. */
  readonly #names = this.untilLock(new Map<string, string>());

  /** Done once it is on the disk. Its media are fetched when it is shown. */
  async handleIncomingStory(from: string, story: unknown): Promise<void> {
    const { connection, endings, flashes, log, relayAccountId } = this.app;
    const read = v.safeParse(storyBody, story);
    if (!read.success) return log("story", "malformed", { from: shortId(from) });
    const { id, kind, text: body, blobId, key: blobKey, ct: contentType, ...times } = read.output;
    await endings.learnTime();
    const now = connection.sharedNow;
    // A sender's clock may be wrong, and nobody stays longer than a day.
    const expires = Math.min(times.exp ?? Infinity, now + storyLasts);
    if (from === relayAccountId || expires < now || flashes.list.byId(id) || this.#isFull(from)) return;
    const ts = Math.min(times.ts ?? Infinity, now);
    await flashes.list.insert(
      newStory({ id, author: from, mine: false, kind, body, blobId, blobKey, contentType, ts, expires }),
    );
    log("story", "recv", { from: shortId(from), kind });
  }

  /** The author has taken it down. */
  async handleRetracted(from: string, target: string): Promise<void> {
    const isMeant = ({ author, id, mine }: StoryItem) => id === target && author === from && !mine;
    if (await this.app.flashes.list.drop(isMeant))
      this.app.log("story", "retracted_in", { from: shortId(from) });
  }

  /** The user has seen it, and its author learns of that, if the user has let them in. */
  async markStoryViewed(id: string): Promise<void> {
    const { flashes, messageStore } = this.app;
    const item = flashes.list.byId(id);
    if (!item || item.mine || item.viewed) return;
    flashes.list.change(id, { viewed: true });
    await messageStore.markStoryViewed(id);
    await this.#tell(item, { op: "story_view", target: id });
  }

  /** Fails when the message with it can't be kept. */
  async reactToStory(item: StoryItem, emoji: string): Promise<void> {
    if (!emoji || !(await this.#answer(item, emoji))) return;
    await this.#tell(item, { op: "story_react", target: item.id, emoji });
    this.app.log("story", "react_sent", { emoji });
  }

  /** Gives whether there was something to send. Fails when it can't be kept. */
  async replyToStory(item: StoryItem, text: string): Promise<boolean> {
    if (!(await this.#answer(item, text.trim()))) return false;
    this.app.log("story", "reply_sent");
    await this.#tell(item, { op: "story_reply", target: item.id });
    return true;
  }

  /** Whether the user can answer a Flash. Blocked people can't be answered. */
  canAnswer({ author, mine }: StoryItem): boolean {
    return !mine && author !== "" && !this.app.blocks.isBlocked(author);
  }

  async noteViewed(contact: Contact, target: string): Promise<void> {
    const item = this.#own(target);
    if (!item) return;
    // A viewer who is known already is written again: what comes twice may not have been kept, as on a full disk.
    const viewers = [...new Set(item.viewers).add(this.#nameOf(contact, target))];
    this.app.flashes.list.change(target, { viewers });
    await this.app.messageStore.setStoryViewers(target, namesText(viewers));
    this.app.log("story", "view_receipt", { from: shortId(contact.accountId) });
  }

  async noteReaction(contact: Contact, target: string, emoji: string): Promise<void> {
    const item = this.#own(target);
    if (!item) return;
    const reactions = new Map(item.reactions).set(this.#nameOf(contact, target), emoji);
    this.app.flashes.list.change(target, { reactions });
    await this.app.messageStore.setStoryReactions(target, reactionsText(reactions));
    this.app.log("story", "react_recv", { from: shortId(contact.accountId) });
  }

  async noteReplied(contact: Contact, target: string): Promise<void> {
    const item = this.#own(target);
    if (!item) return;
    const repliers = [...new Set(item.repliers).add(this.#nameOf(contact, target))];
    this.app.flashes.list.change(target, { repliers });
    await this.app.messageStore.setStoryRepliers(target, namesText(repliers));
    this.app.log("story", "reply_recv", { from: shortId(contact.accountId) });
  }

  #own(id: string): StoryItem | undefined {
    const item = this.app.flashes.list.byId(id);
    return item?.mine ? item : undefined;
  }

  #nameOf(contact: Contact, target: string): string {
    const key = `${target} ${contact.accountId}`;
    const name = this.#names.get(key) ?? recordedName(this.app.contacts.contactDisplay(contact));
    this.#names.set(key, name);
    return name;
  }

  /** Writes to the author, which also lets a stranger in. */
  async #answer(item: StoryItem, text: string): Promise<boolean> {
    const { incoming, outgoing } = this.app;
    if (!text || !this.canAnswer(item)) return false;
    const quote = { replyToText: `Vazad · ${storySnip(item)}`, replyToWire: storyWire(item) };
    return outgoing.sendMessage(incoming.connectedConversationFor(item.author), text, quote);
  }

  /** Tells the author through the outbox, since what the user has done isn't told again. */
  async #tell({ author }: StoryItem, ctl: Json): Promise<void> {
    const { controls, gate } = this.app;
    if (!gate.admits(author)) return;
    await this.app.aside("story_tell_fail", controls.queueAll([{ to: author, ctl }]));
  }

  #isFull(from: string): boolean {
    const { conversations, flashes } = this.app;
    if (flashes.list.count(({ author }) => author === from) >= mostOfOne) return true;
    const isStranger = (author: string) => conversations.byAccount(author) === undefined;
    return (
      isStranger(from) &&
      flashes.list.count(({ author, mine }) => !mine && isStranger(author)) >= mostOfStrangers
    );
  }
}
