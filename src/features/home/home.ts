import { Family } from "#core/family.ts";
import type { Page } from "#core/pages.ts";
import { type Tab, tabs } from "#core/tabs.ts";
import type { ChatDetailProps } from "#features/chat/chat-detail-screen.tsx";
import { Drafts } from "#features/chat/composer/drafts/drafts.ts";
import type { Transferred } from "#features/media/composing/transferred.ts";
import type { Conversation } from "#records/conversation.ts";
import type { Message } from "#records/message.ts";
import { WordRows } from "#storage/rows/word-rows.ts";
import { lazyView } from "#ui/lazy-view.tsx";
import { TypedAhead } from "./typed-ahead.tsx";

export const unfinished = "Send or discard what you have begun first";

export const loadChatPage = () => import("#features/chat/chat-detail-screen.tsx");
export const ChatPage = lazyView(loadChatPage, "ChatDetailScreen", TypedAhead);

export function isPageOf({ View, props }: Page, conversation: Conversation | undefined): boolean {
  return View === ChatPage && (props as ChatDetailProps).conversation === conversation;
}

/** The open chat. By its id, so that nothing of it stays here behind the lock. */
interface Pane {
  readonly id: string;
  readonly jumpToId?: string | undefined;
  readonly found?: readonly Message[] | undefined;
  readonly replyTo?: Message | undefined;
  readonly dropped?: Transferred | undefined;
}

/** Where the user was. */
export interface HomePlace extends Readonly<Pick<Home, "tab" | "pane">> {
  /** The next message may not be saved. */
  readonly noSave: boolean;
}

/** What the home shows. It outlives its screen, so that the user finds their place after the lock, and their drafts after any end. */
export class Home extends Family {
  tab: Tab = tabs.chats;
  pane: Pane | undefined;
  /** The window has no room for a chat beside the list: an open one lies over the tabs. */
  isNarrow = false;
  readonly drafts = new Drafts(new WordRows(this.app, ({ drafts }) => drafts));
  /** The relay has a shop, as it said when it last let this device in. */
  shopOn = false;
  #keepers = 0;

  override joined(): void {
    this.shopOn = this.app.relayChannel?.settings.shopOn ?? false;
    this.show(this.tab);
  }

  override accountForgotten(): void {
    this.drafts.clear();
  }

  get place(): HomePlace {
    const { pane, tab } = this;
    return { tab, pane, noSave: this.app.outgoing.armNoSave };
  }

  /** Goes on where an earlier application of this account was left. */
  resume({ noSave, pane, tab }: HomePlace): void {
    if (noSave) this.app.outgoing.armNoSave = true;
    this.pane = pane;
    this.show(tab);
  }

  get tabPages(): Tab[] {
    const { isWorkAccount } = this.app.orgs;
    return Object.values(tabs).filter((tab) => {
      if (tab === tabs.shop) return this.shopOn;
      return tab !== tabs.echoes || !isWorkAccount;
    });
  }

  /** Shows a tab, or the chats in place of one that isn't offered. */
  show(tab: Tab): void {
    const shown = this.tabPages.includes(tab) ? tab : tabs.chats;
    // The public side fills the window.
    if (shown === tabs.echoes && shown !== this.tab && !this.#mayLeavePane()) return;
    if (shown !== this.tab) this.app.media.playback.stopAll();
    if (shown === tabs.echoes && shown !== this.tab) this.app.zidure.front.entered();
    this.tab = shown;
    this.app.changed();
  }

  fitInto({ isNarrow }: Pick<Home, "isNarrow">): void {
    this.isNarrow = isNarrow;
  }

  /** The tab is of no use while its column is folded away. */
  showList(): void {
    this.app.aside("list_shown_fail", this.app.settings.set("desktopListHidden", false));
  }

  get paneConversation(): Conversation | undefined {
    return this.pane && this.app.conversations.byId(this.pane.id);
  }

  /** Whether an open chat is all that is seen of the home. */
  get isCovered(): boolean {
    return this.isNarrow && this.tab !== tabs.echoes && this.paneConversation !== undefined;
  }

  /** For whoever asks for a tab. */
  uncover(): void {
    if (this.isNarrow) this.closePane();
  }

  openPane({ contact }: Conversation, how: Omit<Pane, "id"> = {}): void {
    if (contact.id === this.pane?.id || this.#mayLeavePane()) this.#setPane({ id: contact.id, ...how });
  }

  /** For a voice note, which ends with its visit: no tap beside the open chat leads away. Returns a function that ends it. */
  keepPane(): () => void {
    this.#keepers++;
    return () => void this.#keepers--;
  }

  #mayLeavePane(): boolean {
    if (this.#keepers > 0) this.app.snacks.showVelmuraSnack(unfinished);
    return this.#keepers === 0;
  }

  /** Opens a chat above the page or the chat that is open, which stays as it is. */
  openAbove(conversation: Conversation): void {
    const { pages } = this.app;
    const top = pages.stack.at(-1);
    const isInPane = this.tab !== tabs.echoes && this.paneConversation === conversation;
    if (top ? isPageOf(top, conversation) : isInPane) return;
    pages.open<ChatDetailProps>(ChatPage, { conversation, drafts: this.drafts });
  }

  closePane(): void {
    this.#setPane(undefined);
  }

  /**
   * Gives whether the user is still where they are now, and has written to nobody since. Ask it before a chat opens by itself: it takes
   * the cursor, and with it the rest of what is being written to somebody else.
   */
  watchUser(): () => boolean {
    const { pages } = this.app;
    const topPage = () => pages.stack.at(-1) ?? pages.inArea(pages.area).at(-1);
    const pane = this.pane?.id;
    const page = topPage();
    const { changes } = this.drafts;
    return () => {
      const paneNow = this.pane?.id;
      const pageNow = topPage();
      const isElsewhere = (paneNow && paneNow !== pane) || (pageNow && pageNow !== page);
      return !isElsewhere && this.drafts.changes === changes;
    };
  }

  /** Drops the draft and the pane, so that a chat begun later under the same id doesn't inherit them. */
  override chatDeleted({ contact: { id } }: Conversation): void {
    this.drafts.delete(id);
    if (this.pane?.id === id) this.closePane();
  }

  /** Another chat has become part of this one. Whoever is in there, and what they have typed, goes along. */
  goOnIn(chat: Conversation, { contact: { id } }: Conversation): void {
    this.drafts.move(id, chat.contact.id);
    if (this.pane?.id === id) this.#setPane({ id: chat.contact.id });
  }

  /** The jump, the search, the reply or the drop that the pane was opened with is done, and a chat that is drawn anew doesn't repeat it. */
  settlePane(done: "jumpToId" | "found" | "replyTo" | "dropped"): void {
    if (this.pane?.[done]) this.#setPane({ ...this.pane, [done]: undefined });
  }

  #setPane(pane: Pane | undefined): void {
    this.pane = pane;
    this.app.changed();
  }
}
