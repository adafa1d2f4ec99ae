import type { Visit } from "../visit.ts";

export interface MentionItem {
  /** With its colons, as it stands in a text. */
  readonly text: string;
  /** None for the whole group. */
  readonly accountId?: string;
}

const none: readonly MentionItem[] = [];

/** Offers whom the word at the cursor may mean: people after one colon, the whole group after two. */
export class Mentions {
  items = none;
  /** Whom Enter takes: the first one, or where the arrow keys have led. None while Enter still sends. */
  marked: number | undefined;
  #start = 0;

  constructor(private readonly visit: Visit) {}

  /** After each change of the text or the cursor. */
  scan(): void {
    const { caret, text } = this.visit.draft;
    const before = text.slice(0, caret ?? 0);
    this.#start = Math.max(before.lastIndexOf(" "), before.lastIndexOf("\n")) + 1;
    const token = before.slice(this.#start);
    this.#offer(this.#itemsFor(token));
    // A ":D" is sent as it is, and so is a name that is written out.
    const isWhole = this.items[0]?.text.toLowerCase() === token.toLowerCase();
    if (this.items !== none && /^::?[^:]{2}/.test(token) && !isWhole) this.marked = 0;
  }

  #itemsFor(token: string): readonly MentionItem[] {
    const { app, conversation } = this.visit;
    if (token.startsWith("::")) {
      const text = conversation.group && `::${conversation.group.name}`;
      return text?.toLowerCase().startsWith(token.toLowerCase()) ? [{ text }] : none;
    }
    if (!token.startsWith(":")) return none;
    const candidates = app.contacts.mentionCandidates(conversation, token.slice(1));
    return candidates.map(({ account, handle }) => ({ text: `:${handle}`, accountId: account }));
  }

  /** One down or one up, and around at the ends. */
  step(by: 1 | -1): void {
    const { length } = this.items;
    const from = this.marked ?? (by > 0 ? -1 : 0);
    this.marked = (from + by + length) % length;
    this.visit.changed();
  }

  /** Puts it in the place of the word that was begun. */
  applyMention(index = this.marked ?? 0): void {
    const { draft } = this.visit;
    const item = this.items[index];
    if (!item) return;
    const before = `${draft.text.slice(0, this.#start)}${item.text} `;
    draft.type(before + draft.text.slice(draft.caret), before.length);
  }

  clearMentions(): void {
    this.#offer(none);
    this.visit.changed();
  }

  #offer(items: readonly MentionItem[]): void {
    this.items = items.length > 0 ? items : none;
    this.marked = undefined;
  }
}
