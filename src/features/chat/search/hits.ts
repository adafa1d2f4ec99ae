import type { Timer } from "#platform/clock.ts";
import type { Message } from "#records/message.ts";
import { compareMessages } from "#records/message-clock.ts";
import type { Visit } from "../visit.ts";

const blink = 550;

/** What a search in the chat has found, and at which of those the user stands. */
export class Hits {
  /** Oldest first. */
  all: readonly Message[] = [];
  hitIds: ReadonlySet<string> = new Set();
  hitIndex = 0;
  /** Incremented to ask the view for the cursor: Enter leads on through what was found, and sends nothing. */
  cursorAsked = 0;
  #blink: Timer | undefined;

  constructor(private readonly visit: Visit) {}

  get currentId(): string | undefined {
    return this.all[this.hitIndex]?.id;
  }

  /** What a search has found: marks them all, and leads to the newest. */
  async showHits(found: readonly Message[]): Promise<void> {
    this.cursorAsked++;
    await this.#show(found);
  }

  async #show(found: readonly Message[]): Promise<void> {
    if (found.length === 0) return;
    const { app, clock, list } = this.visit;
    this.#set(found.toSorted((a, b) => compareMessages(a, b, app.chatHistory.messageOrder)));
    this.#blink = clock.every(blink, () => list.highlight(list.highlightId ? undefined : this.currentId));
    await this.#goToHit();
  }

  /** Shows a message as the only one that was found, however far back it lies. */
  async jumpToMessageId(id: string): Promise<void> {
    const { list } = this.visit;
    if (!(await list.loadUntil(() => this.#isKnown(id)))) return;
    const message = this.#loaded(id);
    if (message && !message.deleted) await this.#show([message]);
    else list.showMissing(id);
  }

  /** -1 leads to an older one. */
  async stepHit(step: 1 | -1): Promise<void> {
    if (!this.all[this.hitIndex + step]) return;
    this.hitIndex += step;
    this.cursorAsked++;
    this.visit.changed();
    await this.#goToHit();
  }

  clearHits(): void {
    this.#set([]);
  }

  #set(all: readonly Message[]): void {
    this.#blink?.stop();
    this.all = all;
    this.hitIds = new Set(all.map(({ id }) => id));
    this.hitIndex = Math.max(0, all.length - 1);
    this.visit.list.highlight(undefined);
  }

  async #goToHit(): Promise<void> {
    const { list } = this.visit;
    const id = this.currentId;
    if (id === undefined) return;
    // The user may step to another hit while older pages are loading.
    const passed = () => id !== this.currentId;
    const here = await list.loadUntil(() => passed() || this.#isKnown(id));
    if (here && !passed()) await list.jumpToMessage(id);
  }

  /** Whether paging can stop: the message is loaded, or it was removed and no page will bring it back. */
  #isKnown(id: string): boolean {
    return this.visit.conversation.removed.has(id) || this.#loaded(id) !== undefined;
  }

  #loaded(id: string): Message | undefined {
    return this.visit.conversation.messages.findLast((message) => message.id === id);
  }
}
