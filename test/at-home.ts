import type { Page } from "playwright-core";
import { onTestFinished, vi } from "vitest";
import type { AppState } from "#app/app-state.ts";
import { Program } from "#app/program.ts";
import { type Build, build } from "#build";
import { openEventLog } from "#platform/node/event-log.ts";
import { NodePlatform } from "#platform/node/node-platform.ts";
import type { Conversation } from "#records/conversation.ts";
import { emptyFolder } from "./folder.ts";
import { allowNotices } from "./notices.ts";
import { startRelay } from "./relay.ts";
import type { TestRelay } from "./relay-switches.ts";
import type { Velmura } from "./velmura.ts";
import { comes, launched, startWindow } from "./window.ts";

/** Somebody else, without a window and in real time. */
export interface Friend {
  app: AppState;
  /** Their chat with the window's user. */
  chat: Conversation;
  /** The id of the chat that the window has with them. */
  chatId: string;
  say(text: string): void;
}

interface Home {
  velmura: Velmura;
  page: Page;
  relay: TestRelay;
}

/** A window whose user has an account, has seen the tour, allows notifications, and isn't asked for a PIN. */
export async function atHome(
  size?: { width: number; height: number },
  relay?: TestRelay,
  build?: Partial<Build>,
): Promise<Home> {
  const home = await startWindow(relay ?? (await startRelay({ folder: await emptyFolder() })), "/", build);
  if (size) await home.page.setViewportSize(size);
  // The account is made behind the launch picture, so that the test doesn't wait for one after the other.
  await comes(home.page, () => window.velmura?.app.storeBoot.dataReady);
  // A card above the chats would say that they are denied.
  await home.page.evaluate(allowNotices);
  await home.page.evaluate(trustPostQuantum);
  await inWindow(home.page, async ({ accountPin, notices, onboarding }) => {
    await notices.health.refreshDeliveryHealth();
    accountPin.deferPinSetup();
    await onboarding.quickStart();
    await onboarding.markTourSeen();
  });
  await launched(home.page);
  return home;
}

/**
 * Until it is loaded anew, the page takes it as proven that its post-quantum keys are made well, which is a seventh of all that
 * a window's start computes. Those that a newcomer opens by clicks have no such trust, as in `first-message.test.ts`.
 */
function trustPostQuantum(): void {
  const proven = {
    onmessage: (_: { data: unknown }) => {},
    postMessage: () =>
      queueMicrotask(() => proven.onmessage({ data: { value: { ok: true, code: "kat_ok" } } })),
    terminate() {},
  };
  window.Worker = new Proxy(Worker, {
    construct: (Real, [address, how]) =>
      String(address).includes("/pq-worker") ? proven : new Real(address, how),
  });
}

/** Somebody whom the window's user has added under this name, and who has added them. */
export async function friendOf({ page, relay }: Home, name = "Bea"): Promise<Friend> {
  const app = await somebody(relay);
  const [chatId, user] = await inWindow(
    page,
    async ({ contacts, conversations, relayAccountId = "" }, [name, account]) => {
      await contacts.addContact(name, "", account);
      return [conversations.byAccount(account)?.contact.id, relayAccountId] as const;
    },
    [name, app.relayAccountId ?? ""] as const,
  );
  await app.contacts.addContact("", "", user);
  const chat = app.conversations.byAccount(user);
  if (!chat || !chatId) throw new Error("there is no such chat");
  return { app, chat, chatId, say: (text) => app.outgoing.sendMessage(chat, text, { perms: "armed" }) };
}

/** A window that shows its chat with a friend. */
export async function inChat(
  size?: { width: number; height: number },
  build?: Partial<Build>,
): Promise<Home & { friend: Friend }> {
  const home = await atHome(size, undefined, build);
  const friend = await friendOf(home);
  await home.page.getByTestId(`chat-${friend.chatId}`).click();
  await home.page.getByRole("textbox", { name: "Message" }).waitFor();
  return { ...home, friend };
}

/** An account at this relay that knows nobody yet, unless `comeIn` has this device take another way in. */
export async function somebody(relay: TestRelay, comeIn = register): Promise<AppState> {
  const folder = await emptyFolder();
  const machine = await NodePlatform.open({ folder, eventLog: await openEventLog(folder, build) });
  const program = await Program.open(machine, { ...build, relay: relay.url });
  onTestFinished(async () => {
    await program.stop();
    await machine.stop();
    await machine.eventLog.flush();
  });
  await program.start();
  await comeIn(program.app);
  return program.app;
}

async function register({ connection, onboarding }: AppState): Promise<void> {
  await onboarding.quickStart();
  await vi.waitUntil(() => connection.channelJoined, { timeout: 30_000 });
}

/** The window's user has typed their words on a new computer, and is asked for a backup. */
export function comeBack(page: Page, words: readonly string[]): Promise<void> {
  return inWindow(
    page,
    async ({ accountPin, onboarding, recovery }, phrase) => {
      await recovery.restoreFromPhrase(phrase);
      accountPin.deferPinSetup();
      onboarding.completeOnboarding();
      await onboarding.markTourSeen();
    },
    words.join(" "),
  );
}

/** From now on, no timer of one of these lengths runs out in the window: a busy machine has all the time it needs. */
export function holdTimers(page: Page, ...lengths: number[]): Promise<void> {
  return inWindow(
    page,
    ({ clock }, held) => {
      const after = clock.after.bind(clock);
      clock.after = (ms, run) => (held.includes(ms) ? { stop() {} } : after(ms, run));
    },
    lengths,
  );
}

/**
 * From now on, no Vazad gives way to the next by itself. Its time stands too: a page that was covered meanwhile would otherwise go
 * on with the rest of a second, which is no timer that is held.
 */
export async function holdFlashes(page: Page): Promise<void> {
  await holdTimers(page, 1000);
  await inWindow(page, ({ clock }) => {
    const now = clock.steady();
    clock.steady = () => now;
  });
}

/** Runs in the page, so `work` knows nothing but what it is given. */
export function inWindow<Result, Given = undefined>(
  page: Page,
  work: (app: AppState, given: Given) => Result,
  given?: Given,
): Promise<Awaited<Result>> {
  return page.evaluate(`(${work})(window.velmura.app, ${JSON.stringify(given)})`);
}
