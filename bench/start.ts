import type { Browser, Page } from "playwright-core";
import { Velmura } from "#test/velmura.ts";
import { writeHistory } from "./history/history.ts";
import { median, report } from "./report.ts";

const rounds = 7;

/**
 * From the start of the program until the chats can be used, and until what somebody wrote meanwhile is there: after
 * years of writing, and in a new account. At most 1.5 times is fine.
 */
export async function benchStart(relay: string, browser: Browser): Promise<void> {
  const years = await Person.join(relay, browser, { messages: 1_000_000, chats: 1000 });
  const fresh = await Person.join(relay, browser);
  await fresh.start(years);
  for (let round = 0; round < rounds; round++) {
    await years.start(fresh);
    await fresh.start(years);
  }
  const compare = (what: string, from: "chats" | "letter") =>
    report(
      `starting, until ${what}`,
      ["1,000,000 messages", median(years.times[from])],
      ["none", median(fresh.times[from])],
    );
  compare("the chats can be used", "chats");
  compare("a new message is there", "letter");
  await Promise.all([years.velmura.stop(), fresh.velmura.stop()]);
}

/** Starts one history with and without a full notebook. At most 1.2 times is fine. */
export async function benchNotebooks(relay: string, browser: Browser): Promise<void> {
  const history = { messages: 50_000, chats: 100 };
  const filed = await Person.join(relay, browser, { ...history, references: 10_000 });
  const plain = await Person.join(relay, browser, history);
  await plain.start(filed);
  for (let round = 0; round < rounds; round++) {
    await filed.start(plain);
    await plain.start(filed);
  }
  report(
    "starting, until the chats can be used",
    ["10,000 references", median(filed.times.chats)],
    ["none", median(plain.times.chats)],
  );
  await Promise.all([filed.velmura.stop(), plain.velmura.stop()]);
}

/** An account whose program isn't running. */
export class Person {
  readonly times = { chats: [] as number[], letter: [] as number[] };
  /** What was written to them while they were away. */
  #letter: string | undefined;

  private constructor(
    readonly velmura: Velmura,
    readonly account: string,
  ) {}

  static async join(
    relay: string,
    browser: Browser,
    history?: { messages: number; chats: number; references?: number },
  ): Promise<Person> {
    const velmura = await Velmura.start(relay, browser);
    const page = await velmura.open();
    await page.waitForFunction(() => window.velmura?.app.storeBoot.dataReady);
    const [folder = "", key = "", account = ""] = await page.evaluate(async () => {
      const { app, platform } = window.velmura ?? {};
      await app?.onboarding.quickStart();
      await app?.onboarding.markTourSeen();
      await app?.accountPin.setVelmuraPin("314159");
      const account = app?.relayAccountId ?? "";
      // Others can seal to an account once it has said how.
      while (!(await app?.relay.fetchBundle(account))?.caps.includes("sealed")) await app?.clock.sleep(100);
      return [platform?.files.support, await app?.storeBoot.dbKeyFor(), account];
    });
    await leave(velmura, page);
    if (history) writeHistory({ folder, key, slot: "", ...history });
    return new Person(velmura, account);
  }

  /** Takes the times, and writes to somebody who is away before it ends. */
  async start(other: Person): Promise<void> {
    const started = performance.now();
    await this.velmura.startHost();
    const page = await this.velmura.open();
    await page.waitForFunction(() => window.velmura?.app.storeBoot.dataReady);
    const chats = performance.now() - started;
    if (this.#letter) {
      await page.waitForFunction(
        ([from, text]) => window.velmura?.app.conversations.byAccount(from)?.messages.at(-1)?.text === text,
        [other.account, this.#letter] as const,
      );
      this.times.chats.push(chats);
      this.times.letter.push(performance.now() - started);
    }
    other.#letter = `written at ${started}`;
    await page.evaluate(write, [other.account, other.#letter] as const);
    await leave(this.velmura, page);
  }
}

/** Runs in the page, and is done once the relay has it. */
async function write([to, text]: readonly [string, string]): Promise<void> {
  const { app } = window.velmura ?? {};
  if (!app?.contacts.hasContact(to)) await app?.contacts.addContact("", "", to);
  const chat = app?.conversations.byAccount(to);
  if (!app || !chat) throw new Error("nobody to write to");
  app.outgoing.sendMessage(chat, text);
  await app.until(() => chat.messages.at(-1)?.status !== "sending");
  while (!app.relayChannel?.quiet) await app.clock.sleep(20);
}

async function leave(velmura: Velmura, page: Page): Promise<void> {
  await page.context().close();
  await velmura.signal("SIGTERM");
}
