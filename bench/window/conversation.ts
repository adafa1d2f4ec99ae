/*
 * Runs two measurements on accounts whose history holds a single chat. First the long and the
 * short chat are opened in turns, 31 times each. Then a second program, running outside the
 * browser, writes to the long account while keys are typed into its composer, once at rest and
 * once under load. Functions handed to evaluate run in the page, so they can use only their
 * arguments and what the page itself has.
 */
import type { Browser, Page } from "playwright-core";
import { Program } from "#app/program.ts";
import { build } from "#build";
import type { Platform } from "#platform/platform.ts";
import { timeKeys } from "../keys.ts";
import { median, report } from "../report.ts";
import { Person } from "../start.ts";

const frame = 1000 / 60;
/** The one chat of a history that was written for this. */
export const chatId = `c${"0".repeat(32)}`;

/**
 * Opening a chat of 1,000,000 messages against one of 100, where at most 1.25 times is fine; and typing below 4,800 loaded
 * messages while 50 a second arrive, where a key should take no longer than a frame.
 */
export async function benchConversation(relay: string, browser: Browser, machine: Platform): Promise<void> {
  const years = await Person.join(relay, browser, { messages: 1_000_000, chats: 1 });
  const young = await Person.join(relay, browser, { messages: 100, chats: 1 });
  const long = await homeOf(years);
  const short = await homeOf(young);
  const [longTimes, shortTimes]: [number[], number[]] = [[], []];
  for (let round = 0; round < 31; round++) {
    longTimes.push(await long.evaluate(open, chatId));
    shortTimes.push(await short.evaluate(open, chatId));
  }
  report("opening a chat", ["1,000,000 messages", median(longTimes)], ["100", median(shortTimes)]);
  await young.velmura.stop();

  const program = await Program.open(machine, { ...build, relay }, { slot: "conversation" });
  await program.start();
  const { contacts, conversations, onboarding, outgoing } = program.app;
  await onboarding.quickStart();
  await contacts.addContact("", "", years.account);
  const chat = conversations.byAccount(years.account);
  if (!chat) throw new Error("nobody to write to");
  // The long account must have the chat open, with its messages loaded, before the first one is
  // sent. Seeing that one in the list shows that messages get through before any key is timed.
  await long.evaluate(openWith, [program.app.relayAccountId ?? "", chatId] as const);
  outgoing.sendMessage(chat, "Here it comes");
  await long.getByTestId("message-list").getByText("Here it comes").waitFor();

  const calm = await type(long);
  const started = performance.now();
  let sent = 0;
  const writing = setInterval(() => {
    // One message for each 20 ms gone by makes 50 a second, even if the timer is late: after 1000
    // ms, Number 0 to Number 49 have been sent.
    for (; sent < (performance.now() - started) / 20; sent++) outgoing.sendMessage(chat, `Number ${sent}`);
  }, 5);
  const busy = await type(long);
  // Read while the writing still goes on, so it tells how far the arrivals had got. Numbers begin
  // at 0: with 500 sent, the newest possible is Number 499.
  const placed = await long.evaluate(
    (from) => window.velmura?.app.conversations.byAccount(from)?.messages.at(-1)?.text,
    program.app.relayAccountId ?? "",
  );
  clearInterval(writing);
  const key = "a key in the composer, until it is drawn";
  report(key, ["50 messages a second", median(busy)], ["at rest", median(calm)]);
  report(key, ["50 messages a second", median(busy)], ["one frame", frame]);
  const inTime = (keys: number[]) => keys.filter((ms) => ms <= frame).length;
  console.log(
    `within a frame: ${inTime(busy)} of ${busy.length} keys, and ${inTime(calm)} at rest; "${placed}" of ${sent} had come`,
  );
  await Promise.all([program.stop(), years.velmura.stop()]);
}

export async function homeOf({ velmura }: Person): Promise<Page> {
  await velmura.startHost();
  const page = await velmura.open();
  await page.setViewportSize({ width: 1200, height: 800 });
  await page.waitForFunction(() => window.velmura?.app.storeBoot.dataReady);
  await page.evaluate(async () => {
    window.velmura?.app.accountPin.deferPinSetup();
    await window.velmura?.app.onboarding.markTourSeen();
  });
  // A trial click makes the usual checks but doesn't click, so this waits until the chat's row can
  // be used.
  await page.getByTestId(`chat-${chatId}`).click({ trial: true });
  return page;
}

export async function type(page: Page): Promise<number[]> {
  // Clears what an earlier run left, so both begin with an empty composer. 37 characters three
  // times over make 111 keys, about ten seconds at 90 ms.
  await page.getByRole("textbox", { name: "Message" }).fill("");
  const timing = await page.evaluateHandle(timeKeys);
  await page.keyboard.type("See you at eight, or a little later? ".repeat(3), { delay: 90 });
  return timing.evaluate((end) => end());
}

/** Runs in the page: from the click until the messages are drawn, of which only the last one was loaded. */
export async function open(id: string): Promise<number> {
  const { app } = window.velmura as Program;
  const chat = app.conversations.byId(id);
  if (!chat) throw new Error("there is no such chat");
  // Earlier rounds have loaded messages into this chat. Going back to the newest one, with the
  // paging reset, makes each opening load them again.
  Object.assign(chat, { messages: chat.messages.slice(-1), pagedTo: undefined, historyComplete: false });
  const rows = () => document.querySelectorAll("[data-testid^=select-row-]").length;
  const started = performance.now();
  document.querySelector<HTMLElement>(`[data-testid=chat-${id}] button`)?.click();
  // One message is left in memory, so a second row means that older ones have been loaded.
  while (rows() < 2) {
    if (performance.now() - started > 30_000) throw new Error("the chat didn't open");
    await new Promise(requestAnimationFrame);
  }
  // A frame callback runs before the browser paints. Waiting for a timer after it lets the layout
  // and drawing of that frame count too.
  await new Promise((resolve) => setTimeout(resolve));
  const took = performance.now() - started;
  app.home.closePane();
  await app.clock.sleep(200);
  return took;
}

/** Runs in the page: opens a chat with this account, in which sixty pages of the other one are loaded. */
async function openWith([account, other]: readonly [string, string]): Promise<void> {
  const { chatHistory, contacts, conversations, navigation } = (window.velmura as Program).app;
  await contacts.addContact("", "", account);
  const chat = conversations.byAccount(account);
  const long = conversations.byId(other);
  if (!chat || !long) throw new Error("there is no such chat");
  // The other chat needs a history of at least 4800 messages, or this would not end.
  while (long.messages.length < 4800) await chatHistory.loadOlderMessages(long);
  // These are copies, so the mark doesn't touch the other chat's messages. They are in place
  // before the chat is opened.
  chat.messages = long.messages.map((message) => ({ ...message, readReceiptSent: true }));
  navigation.openChatAt(account);
}
