import { toBase64 } from "#crypto/primitives/encoding.ts";
import type { HostNotices } from "../../bridge/surface.ts";
import { type Notice, type NoticeResponse, type Notices, PlatformError } from "../../platform.ts";
import type { ChosenMessage, LeftMessage, NoticeData } from "./notice-worker.ts";
import workerAddress from "./notice-worker.ts?worker&url";

/** No file lies there, so the worker stands between no request and the host. */
const scope = new URL("notices/", new URL(workerAddress, location.href)).href;

/** Names this page, so that a window that has rested knows its notices as its own. */
const thisPage = crypto.randomUUID();

/** What was chosen on them while it rested or was coming back. */
const untaken: NoticeResponse[] = [];
/** The notices of the application that has ended so that its window can rest. */
let resting: PageNotices | undefined;

/** The browser's notices. Those that the host showed while no page was there are withdrawn and answered through them too. */
export class PageNotices implements Notices {
  static readonly possible = "Notification" in window && "serviceWorker" in navigator;
  readonly #page = thisPage;
  readonly #end = new AbortController();
  #take: ((response: NoticeResponse) => void) | undefined;
  #registering: Promise<ServiceWorkerRegistration> | undefined;
  #registration: ServiceWorkerRegistration | undefined;

  constructor(private readonly host: HostNotices) {
    if (!PageNotices.possible) return;
    if (resting) resting.#end.abort();
    resting = undefined;
    const { signal } = this.#end;
    const take = ({ data: { page, ...response } }: MessageEvent<ChosenMessage>) => {
      if (page !== this.#page) return;
      if (resting === this || !this.#take) untaken.push(response);
      else this.#take(response);
    };
    navigator.serviceWorker.addEventListener("message", take, { signal });
    navigator.serviceWorker.startMessages();
    window.addEventListener("pagehide", () => this.stop(), { signal });
    // A browser that keeps no workers, as in a private window, has no notices either.
    this.#withdrawEarlier().catch(() => {});
  }

  get allowed(): boolean {
    return PageNotices.possible && Notification.permission === "granted";
  }

  get refused(): boolean {
    return !PageNotices.possible || Notification.permission === "denied";
  }

  async ask(): Promise<boolean> {
    if (!this.allowed && !this.refused) await Notification.requestPermission();
    return this.allowed;
  }

  async show({
    id,
    slot,
    payload,
    title,
    body,
    picture,
    silent = false,
    stays = false,
    actions = [],
  }: Notice): Promise<void> {
    const registration = await this.#register();
    if (this.#end.signal.aborted) throw new PlatformError("gone", "this page has ended");
    const typed = actions.filter(({ input }) => input).map(({ id }) => id);
    const opening = actions.filter(({ opens }) => opens).map(({ id }) => id);
    const options = {
      // Without `renotify`, a notification that replaces another one makes no sound and shows no banner.
      tag: id,
      body,
      silent,
      renotify: !silent,
      requireInteraction: stays,
      ...(picture && { icon: `data:image/png;base64,${toBase64(picture)}` }),
      data: { page: this.#page, payload, slot, typed, opening } satisfies NoticeData,
      actions: actions.map(({ id, title, input }) => ({
        action: id,
        title,
        ...(input && { type: "text", placeholder: input }),
      })),
    };
    await registration.showNotification(title, options);
    if (this.#end.signal.aborted) this.#leave();
  }

  async cancel(id: string): Promise<void> {
    for (const notice of await this.#shown(id)) notice.close();
    await this.host.cancel(id);
  }

  async cancelAll(): Promise<void> {
    for (const notice of await this.#shown()) notice.close();
    await this.host.cancelAll();
  }

  async isShown(id: string): Promise<boolean> {
    return (await this.#shown(id)).length > 0 || this.host.isShown(id);
  }

  follow(take: (response: NoticeResponse) => void): Promise<void> {
    this.#take = take;
    for (const response of untaken.splice(0)) take(response);
    return this.host.follow(take);
  }

  /** The page is being closed, or has lost its account. */
  stop(): void {
    this.#end.abort();
    this.#leave();
  }

  /** The window rests. What it has shown stays, and the next application of this page answers it. */
  rest(): void {
    resting = this;
  }

  /** The worker does it, since a page that is being closed can't wait for anything. */
  #leave(): void {
    this.#registration?.active?.postMessage({ left: this.#page } satisfies LeftMessage);
  }

  async #shown(tag?: string): Promise<Notification[]> {
    const all = (await this.#registration?.getNotifications(tag ? { tag } : {})) ?? [];
    return all.filter((notice) => this.#isOwn(notice));
  }

  /** What a page left behind when it crashed. Those of a window that has rested stay, and can be withdrawn from now on. */
  async #withdrawEarlier(): Promise<void> {
    const registration = await navigator.serviceWorker.getRegistration(scope);
    this.#registration ??= registration;
    for (const notice of (await registration?.getNotifications()) ?? []) {
      if (!this.#isOwn(notice)) notice.close();
    }
  }

  #isOwn({ data }: Notification): boolean {
    return (data as NoticeData).page === this.#page;
  }

  /** With the first notice, so that a start doesn't pay for it. */
  async #register(): Promise<ServiceWorkerRegistration> {
    try {
      this.#registering ??= activeRegistration();
      this.#registration = await this.#registering;
      return this.#registration;
    } catch (error) {
      this.#registering = undefined;
      throw error;
    }
  }
}

async function activeRegistration(): Promise<ServiceWorkerRegistration> {
  const registration = await navigator.serviceWorker.register(workerAddress, { scope, type: "module" });
  const coming = registration.installing ?? registration.waiting;
  while (coming && !registration.active && coming.state !== "redundant") {
    await new Promise((resolve) => coming.addEventListener("statechange", resolve, { once: true }));
  }
  if (!registration.active) throw new Error("the worker for notices didn't start");
  return registration;
}
