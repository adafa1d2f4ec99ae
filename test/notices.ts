import type { Page } from "playwright-core";
import { type Notice, type NoticeResponse, type Notices, PlatformError } from "#platform/platform.ts";

/** The screen of a phone: the test sees its notices and taps them, once it has set `allowed`. */
export class ScreenNotices implements Notices {
  allowed = false;
  refused = false;
  /** As a desktop that has just started, and can't show anything yet. */
  asleep = false;
  /** The title of a notice that fails by itself, as one with a picture that the desktop can't read. */
  unfit: string | undefined;
  readonly shown = new Map<string, Notice>();
  /** Every notice that was ever shown. */
  readonly all: Notice[] = [];
  #take: ((response: NoticeResponse) => void) | undefined;

  /** What can be read on the screen now. */
  get texts(): string[] {
    return [...this.shown.values()].map(({ title, body }) => `${title}: ${body}`);
  }

  tap(notice = [...this.shown.values()][0], chosen: Pick<NoticeResponse, "action" | "input"> = {}): void {
    if (!notice) throw new Error("there is no notice");
    this.shown.delete(notice.id);
    if (chosen.action) notice.chosen?.(chosen.action);
    this.#take?.({ slot: notice.slot, payload: notice.payload, ...chosen });
  }

  async ask(): Promise<boolean> {
    return this.allowed;
  }

  async show(notice: Notice): Promise<void> {
    if (this.asleep || notice.title === this.unfit)
      throw new PlatformError("not-available", "the desktop shows no notices yet");
    this.shown.set(notice.id, notice);
    this.all.push(notice);
  }

  async cancel(id: string): Promise<void> {
    this.shown.delete(id);
  }

  async cancelAll(): Promise<void> {
    this.shown.clear();
  }

  async isShown(id: string): Promise<boolean> {
    return this.shown.has(id);
  }

  async follow(take: (response: NoticeResponse) => void): Promise<void> {
    this.#take = take;
  }
}

interface BrowserNotice extends NotificationOptions {
  title: string;
  actions: { action: string; title: string; type?: string }[];
}

declare global {
  interface Window {
    /** By their tags. */
    shownNotices: Map<string | undefined, BrowserNotice>;
  }
}

/** Runs in the page. A browser without a screen denies notices, so they are kept in `shownNotices` instead. */
export function allowNotices(): void {
  const shown: Window["shownNotices"] = new Map();
  window.shownNotices = shown;
  Object.defineProperty(Notification, "permission", { value: "granted", configurable: true });
  Object.assign(ServiceWorkerRegistration.prototype, {
    async showNotification(title: string, options: BrowserNotice) {
      shown.set(options.tag, { ...options, title });
    },
    async getNotifications({ tag }: GetNotificationOptions = {}) {
      const found = [...shown.values()].filter((notice) => !tag || notice.tag === tag);
      return found.map((notice) => ({ ...notice, close: () => shown.delete(notice.tag) }));
    },
  });
}

/** Hands a tap on the notice with this data to the page's service worker, as the browser would. */
export async function tapInWindow(
  page: Page,
  data: unknown,
  action = "",
  reply: string | null = null,
): Promise<void> {
  const worker = page.context().serviceWorkers()[0] ?? (await page.context().waitForEvent("serviceworker"));
  await worker.evaluate(`new Promise((done) => onnotificationclick({
    ...${JSON.stringify({ action, reply })},
    notification: { close() {}, data: ${JSON.stringify(data)} },
    waitUntil: (work) => work.then(done, done),
  }))`);
}
