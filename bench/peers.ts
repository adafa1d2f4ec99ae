import type { Browser, Page } from "playwright-core";
import { median, report } from "./report.ts";
import { Person } from "./start.ts";

const rounds = 9;
const peers = 2000;

/** What knowing many people costs: a switch at most 1.5 times, and the start at most 1.2 times. */
export async function benchPeers(relay: string, browser: Browser): Promise<void> {
  const popular = await Person.join(relay, browser);
  const lonely = await Person.join(relay, browser);
  const takeTurns = async (count: number) => {
    for (let round = 0; round < count; round++) {
      await popular.start(lonely);
      await lonely.start(popular);
    }
  };
  // By then each knows all that there is to know of the other.
  await takeTurns(2);
  await inWindow(popular, (page) => page.evaluate(copyPeer, [lonely.account, peers] as const));
  for (const { times } of [popular, lonely]) Object.assign(times, { chats: [], letter: [] });
  await takeTurns(rounds);

  const compare = (what: string, many: number[], few: number[]) =>
    report(what, ["2,000 peers", median(many)], ["one", median(few)]);
  compare("starting, until the chats can be used", popular.times.chats, lonely.times.chats);
  compare("starting, until a new message is there", popular.times.letter, lonely.times.letter);
  const [many, few]: [number[], number[]] = [[], []];
  await inWindow(popular, (one) =>
    inWindow(lonely, async (other) => {
      for (let round = 0; round < 100; round++) {
        many.push(await one.evaluate(flipSwitch));
        few.push(await other.evaluate(flipSwitch));
      }
    }),
  );
  compare("a switch", many, few);
  await Promise.all([popular.velmura.stop(), lonely.velmura.stop()]);
}

async function inWindow({ velmura }: Person, work: (page: Page) => Promise<void>): Promise<void> {
  await velmura.startHost();
  const page = await velmura.open();
  await page.waitForFunction(() => window.velmura?.app.connection.channelJoined);
  await work(page);
  await page.context().close();
  await velmura.signal("SIGTERM");
}

/** Runs in the page: every row of one real peer, under so many other ids. */
async function copyPeer([peer, count]: readonly [string, number]): Promise<void> {
  const { rows } = window.velmura?.app ?? {};
  if (!rows?.peerDeviceLists.has(peer)) throw new Error("the peer's devices aren't known");
  const originals = [peer, ...(rows.peerDevices.get(peer) ?? []).map(({ id }) => `${peer}|${id}`)];
  const ids = Array.from({ length: count }, () => crypto.randomUUID());
  for (const table of Object.values(rows).filter((field) => field?.restore)) {
    for (const original of originals.filter((id) => table.has(id))) {
      const value = table.get?.(original) ?? (await table.read(original));
      for (const id of ids) table.set(original.replace(peer, id), value);
    }
  }
  await rows.saved();
}

/** Runs in the page, and gives the milliseconds until the change is on the disk. */
async function flipSwitch(): Promise<number> {
  const { settings } = window.velmura?.app ?? {};
  const started = performance.now();
  await settings?.set("confirmDeletes", !settings.confirmDeletes);
  return performance.now() - started;
}
