import { hour } from "#core/durations.ts";
import { Family } from "#core/family.ts";
import { tabs } from "#core/tabs.ts";
import type { Timer } from "#platform/clock.ts";
import type { V4Form } from "#records/zidure/form-limits.ts";
import { WordRows } from "#storage/rows/word-rows.ts";
import { UnpostedWords } from "./unposted.ts";

/** The tabs of the public side, by the order in which they were made. */
export const publicTabs = {
  clips: 0,
  chapters: 1,
  search: 2,
  notifications: 3,
  profile: 4,
  communities: 5,
} as const;
export type PublicTab = (typeof publicTabs)[keyof typeof publicTabs];

/** The name by which pages cover one tab and leave the others alone. */
export function areaOf(tab: PublicTab): string {
  return `zidure-${tab}`;
}

/**
 * Where the user is on the public side, and what they are writing. It outlives its screen, so that they find both after the
 * lock, and their words also after a restart.
 */
export class ZidureFront extends Family {
  tab: PublicTab = publicTabs.clips;
  /** The emblem is still to be shown, once in each run. */
  echoesLoaderDue = true;
  /**
   * By "flash", the echo that it is for, or the post that is answered after "reply/", or "vazad/" in its
   * viewer, or after "request/" the profile that is asked and the echo whose name asks.
   */
  readonly unposted = new UnpostedWords(new WordRows(this.app, ({ unposted }) => unposted));
  #looks: Timer | undefined;

  override storeClosed(): void {
    this.#looks?.stop();
    this.#looks = undefined;
  }

  /** The next account writes as somebody else. */
  override accountForgotten(): void {
    this.unposted.clear();
  }

  /** The public side is all that is on the screen, and the window has its colours. */
  get echoesFront(): boolean {
    return this.app.home.tab === tabs.echoes && this.app.pages.isPublicOnly;
  }

  /** The user writes or makes something in this tab. Nothing else is created there meanwhile. */
  writesIn(tab: PublicTab): boolean {
    return this.app.pages.inArea(areaOf(tab)).some(({ isForm }) => isForm);
  }

  /**
   * The area in which a notice opens its page, after those that were open there: the tab that the user has in front. Nothing
   * while they haven't come as far as the tabs.
   */
  areaForNotice(): string | undefined {
    const { pages, zidure } = this.app;
    const { access, v4 } = zidure;
    if (!access.echoConsented || !access.echoOpen || !v4.onboarded) return undefined;
    const area = areaOf(this.tab);
    // A notice asks nothing: its page opens above a form.
    if (!pages.hasChanges(area)) void pages.backToStart(area);
    return area;
  }

  /** Looks after the user's own profile and wallet, once they are past the gates. */
  start(): void {
    if (this.#looks) return;
    const look = () => this.app.aside("zidure_start_fail", this.#lookAfterOwn());
    // A window may stay open for months, and what was paid for ends meanwhile.
    this.#looks = this.app.clock.every(hour, look);
    look();
  }

  select(tab: PublicTab): void {
    const { pages } = this.app;
    if (tab === this.tab) return;
    // At once, so that a quick Escape closes nothing in the tab that the user has left.
    if (pages.area !== undefined) pages.bringToFront(areaOf(tab));
    this.tab = tab;
    this.app.changed();
  }

  /** The user comes from their chats, where a dot may have told them of something new. That is what they see first. */
  entered(): void {
    const { activity, follows, home, posts } = this.app.zidure;
    if (!activity.hasEchoActivity || this.writesIn(this.tab)) return;
    const news = [...follows.attuned.keys()].flatMap((echo) => posts.newPosts(echo));
    const withNews = new Set<PublicTab>(
      news.flatMap(({ form, parent }) =>
        parent ? [] : publicTabs[form === "chapter" ? "chapters" : "clips"],
      ),
    );
    if (activity.bellDot) withNews.add(publicTabs.notifications);
    const [first = publicTabs.clips] = withNews;
    if (!withNews.has(this.tab)) this.select(first);
    if (this.tab === publicTabs.clips) home.feed("clip").showNew();
    if (this.tab === publicTabs.chapters) home.feed("chapter").showNew();
  }

  /** Shows what is found for these words. */
  async searchFor(text: string, { form }: { form?: V4Form } = {}): Promise<void> {
    if (!(await this.app.pages.backToStart(areaOf(publicTabs.search)))) return;
    this.select(publicTabs.search);
    this.app.aside("zidure_search_fail", this.app.zidure.search.searchAs(text, form));
  }

  loaderEnded(): void {
    this.echoesLoaderDue = false;
    this.app.changed();
  }

  async #lookAfterOwn(): Promise<void> {
    const { communities, profile, wallet } = this.app.zidure;
    // The profile may have been made on another device, or the relay have lost it for a while.
    await profile.loadMyVoice({ force: true });
    await wallet.loadVelmInfo();
    await wallet.refreshBalance();
    await communities.payments.renewDue();
  }
}
