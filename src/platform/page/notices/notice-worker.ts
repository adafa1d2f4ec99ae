import type { NoticeResponse } from "../../platform.ts";

// Only a service worker's notices can have buttons. This one hands what the user chose to the page, and does nothing else.

/** What a notice carries. `page` names the page that showed it, which alone may answer it. */
export interface NoticeData extends Pick<NoticeResponse, "payload" | "slot"> {
  page: string;
  /** The actions that take a text. */
  typed: string[];
  /** The actions that bring the window to the front. */
  opening: string[];
}

export type ChosenMessage = NoticeResponse & Pick<NoticeData, "page">;

/** Sent by a page that ends: nobody would answer its notices. */
export interface LeftMessage {
  left: string;
}

interface Lasting {
  waitUntil(work: Promise<unknown>): void;
}

interface Click extends Lasting {
  notification: Notification;
  action: string;
  reply?: string | null;
}

/** The project is compiled with the types of a page, which can't be mixed with those of a service worker. */
const worker = self as unknown as {
  registration: ServiceWorkerRegistration;
  skipWaiting(): Promise<void>;
  clients: {
    matchAll(
      which: object,
    ): Promise<{ postMessage(message: ChosenMessage): void; focus(): Promise<unknown> }[]>;
  };
  oninstall: (event: Lasting) => void;
  onnotificationclick: (event: Click) => void;
  onmessage: (event: Lasting & { data: LeftMessage }) => void;
};

worker.oninstall = (event) => event.waitUntil(worker.skipWaiting());
worker.onnotificationclick = (event) => event.waitUntil(handOver(event));
worker.onmessage = (event) => event.waitUntil(withdraw(event.data.left));

async function handOver({ action, notification, reply }: Click): Promise<void> {
  notification.close();
  const { typed, opening, ...about }: NoticeData = notification.data;
  // Where the system has no text field, the button that asks for a text does what a tap does.
  const isTap = !action || (typed.includes(action) && typeof reply !== "string");
  const message: ChosenMessage = isTap ? about : { ...about, action, input: reply ?? undefined };
  const windows = await worker.clients.matchAll({ type: "window", includeUncontrolled: true });
  for (const window of windows) window.postMessage(message);
  // The first is the one that was used last.
  if (isTap || opening.includes(action)) await windows[0]?.focus();
}

async function withdraw(page: string): Promise<void> {
  for (const notice of await worker.registration.getNotifications()) {
    if ((notice.data as NoticeData).page === page) notice.close();
  }
}
