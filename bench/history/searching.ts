/*
 * Measures how much a running search holds up the sending of a text in a large history. One person
 * with 1,000,000 messages writes to a friend from a page, in turns at rest and while searches run
 * back to back. The page collects the times, and this process reports their medians and prints the
 * longest.
 */
import type { Browser } from "playwright-core";
import type { Program } from "#app/program.ts";
import { median, report } from "../report.ts";
import { Person } from "../start.ts";

/** Keeping a text while 1,000,000 messages are searched, against the same at rest. At most 4 times is fine. */
export async function benchSearching(relay: string, browser: Browser): Promise<void> {
  const years = await Person.join(relay, browser, { messages: 1_000_000, chats: 1000 });
  const friend = await Person.join(relay, browser);
  await years.velmura.startHost();
  const page = await years.velmura.open();
  await page.waitForFunction(() => window.velmura?.app.storeBoot.dataReady);
  const { calm, busy, searches } = await page.evaluate(write, friend.account);
  report("a text, until it is on the disk", ["during a search", median(busy)], ["at rest", median(calm)]);
  const longest = (times: number[]) => Math.max(...times).toFixed(0);
  console.log(
    `the longest took ${longest(busy)} ms, and ${longest(calm)} ms at rest; a search took ${median(searches).toFixed(0)} ms`,
  );
  await Promise.all([years.velmura.stop(), friend.velmura.stop()]);
}

/** Runs in the page. */
async function write(account: string) {
  const { app } = window.velmura as Program;
  await app.contacts.addContact("", "", account);
  const chat = app.conversations.byAccount(account);
  if (!chat) throw new Error("nobody to write to");
  const [calm, busy, searches]: [number[], number[], number[]] = [[], [], []];
  const time = async (times: number[], work: () => Promise<unknown>) => {
    const started = performance.now();
    await work();
    times.push(performance.now() - started);
  };
  const writeSome = async (times: number[]) => {
    for (let text = 0; text < 5; text++) {
      await time(times, () => app.outgoing.sendMessage(chat, `Number ${times.length}`));
      await app.clock.sleep(100);
    }
  };
  // These five go to a list that nobody reads, so what only the first texts to a new contact cost
  // stays out of the figures.
  await writeSome([]);
  for (let round = 0; round < 10; round++) {
    await writeSome(calm);
    let isWriting = true;
    const searching = (async () => {
      // Starts the next search as soon as one ends, so that a text nearly always meets one. Words
      // that nobody wrote give no hit to stop at early.
      while (isWriting) await time(searches, () => app.chatHistory.searchAllChats("nobody wrote this"));
    })();
    await writeSome(busy);
    isWriting = false;
    // The last search may outlast the last text. Without waiting for it, it would run into the
    // next round's texts at rest.
    await searching;
  }
  return { calm, busy, searches };
}
