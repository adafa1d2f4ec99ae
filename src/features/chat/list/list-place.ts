import { storyIdOf } from "#features/flashes/story-item.ts";
import { openStoryViewer } from "#features/flashes/viewer/open-viewer.ts";
import type { Timer } from "#platform/clock.ts";
import { logError } from "#platform/log-error.ts";
import { contains, type DisplayRow, MediaAlbum } from "#records/media/media-album.ts";
import type { Message } from "#records/message.ts";
import type { Visit } from "../visit.ts";
import { floatingDateLabelFor } from "./date-label.ts";

/** What draws the rows. */
export interface ListView {
  /** Scrolls to a row. False if it didn't get there, because the row went or another jump began. */
  reveal(row: DisplayRow): Promise<boolean>;
  toNewest(): void;
  turnPage(by: 1 | -1): void;
}

/** Where the view stands, in pixels. */
export interface Position {
  fromNewest: number;
  fromOldest: number;
  topmost: DisplayRow | undefined;
}

/** These keys turn the pages of the chat, also while the cursor is in the message field or on the results of a search. */
export const pageKeys: Partial<Record<string, 1 | -1>> = { PageDown: 1, PageUp: -1 };

const farAway = 300;
const nearOldest = 600;
const highlightLasts = 1400;
/** How many pages are read for one jump, and how many messages in each: every page is sorted in among all that came before it. */
const mostPages = 60;
const pageOfJump = 1000;

/** The rows of the conversation, and where among them the user is led. */
export class ListPlace {
  view: ListView | undefined;
  /** The user is far from the newest message. */
  showJump = false;
  floatingDate: string | undefined;
  highlightId: string | undefined;
  #highlightEnd: Timer | undefined;
  #rows: { rev: number; all: readonly DisplayRow[] } | undefined;
  #paging = false;
  #toldOfFailure = false;

  constructor(private readonly visit: Visit) {}

  /** Oldest first; the same list for as long as the conversation hasn't changed. */
  get rows(): readonly DisplayRow[] {
    const { albumsGone, messages, rev } = this.visit.conversation;
    if (this.#rows?.rev !== rev) this.#rows = { rev, all: MediaAlbum.rows(messages, albumsGone) };
    return this.#rows.all;
  }

  /** Also called after each render, so that older pages are loaded until the rows fill the view. */
  onScroll({ fromNewest, fromOldest, topmost }: Position): void {
    const { chatHistory, clock } = this.visit.app;
    const far = fromNewest > farAway;
    const time = far && topmost ? chatHistory.orderTime(topmost.message) : undefined;
    const date = time === undefined ? undefined : floatingDateLabelFor(time, clock.now());
    if (far !== this.showJump || date !== this.floatingDate) {
      this.showJump = far;
      this.floatingDate = date;
      this.visit.changed();
    }
    if (fromOldest <= nearOldest) this.#loadPage();
  }

  async #loadPage(): Promise<void> {
    const { app, conversation } = this.visit;
    if (this.#paging || conversation.historyComplete) return;
    this.#paging = true;
    await app.chatHistory.loadOlderMessages(conversation).catch((error) => {
      logError(app.log, "older_page_fail", error);
      if (!this.#toldOfFailure) this.visit.snack("Some messages of this chat couldn’t be read.");
      this.#toldOfFailure = true;
    });
    this.#paging = false;
  }

  /** Pages older messages in until there are enough, or no more. Gives whether the user is still here. */
  async loadUntil(enough: () => boolean): Promise<boolean> {
    const { app, conversation, ended } = this.visit;
    await app.chatHistory.loadWindow(conversation);
    for (let page = 0; page < mostPages; page++) {
      if (ended.aborted || conversation.historyComplete || enough()) break;
      await app.chatHistory.loadOlderMessages(conversation, pageOfJump);
    }
    return !ended.aborted;
  }

  scrollToBottom(): void {
    this.view?.toNewest();
  }

  turnPage(by: 1 | -1): void {
    this.view?.turnPage(by);
  }

  /** Leads to a loaded message, by its id or its wire id, or to whatever else a quote may stand for. */
  async jumpToMessage(id: string | undefined): Promise<void> {
    if (!id) return;
    const story = storyIdOf(id);
    if (story !== undefined) return this.#openQuotedFlash(story);
    const row = this.rows.find((one) => contains(one, id));
    if (!row) return this.showMissing(id);
    if (await this.view?.reveal(row)) this.#flash(row.message.id);
  }

  async #openQuotedFlash(id: string): Promise<void> {
    const { app, here } = this.visit;
    const item = app.flashes.list.liveById(id);
    if (!item) this.visit.snack("That Vazad has ended.");
    else if (here) await openStoryViewer(here, item.author, id);
  }

  /** For a message that can't be shown. */
  showMissing(id: string): void {
    const { historyComplete, messages, removed } = this.visit.conversation;
    const gone = historyComplete || removed.has(id) || messages.some((one) => one.id === id && one.deleted);
    this.visit.snack(
      gone
        ? "That message is no longer in this chat."
        : "That message is further back than what is loaded here.",
    );
  }

  /** Leads to the message that is nearest to this time; of two, the older. */
  async scrollToDate(time: number): Promise<void> {
    const { app, conversation } = this.visit;
    // Go by `pagedTo`, not by the first loaded message: that may be a late arrival from long ago, with a gap after
    // it.
    const isLoaded = () => (conversation.pagedTo?.at ?? Infinity) <= time;
    if (!(await this.loadUntil(isLoaded))) return;
    if (conversation.messages.length === 0) return this.visit.snack("No messages in this chat yet.");
    if (!isLoaded() && !conversation.historyComplete)
      this.visit.snack("That day is further back than what is loaded here.");
    const distance = (message: Message) => Math.abs(app.chatHistory.orderTime(message) - time);
    const nearest = conversation.messages.reduce((best, one) =>
      distance(one) < distance(best) ? one : best,
    );
    await this.jumpToMessage(nearest.id);
  }

  highlight(id: string | undefined): void {
    this.#highlightEnd?.stop();
    this.highlightId = id;
    this.visit.changed();
  }

  #flash(id: string): void {
    this.highlight(id);
    this.#highlightEnd = this.visit.clock.after(highlightLasts, () => this.highlight(undefined));
  }
}
