import type { Browser, Page } from "playwright-core";
import type { Program } from "#app/program.ts";
import { tabs } from "#core/tabs.ts";
import { databasesIn } from "#platform/node/database.ts";
import { mediaKinds } from "#records/message.ts";
import { png } from "#test/pictures.ts";
import { heapOf } from "../calls/calls.ts";
import { median, report } from "../report.ts";
import { Person } from "../start.ts";
import { chatId, homeOf, type } from "../window/conversation.ts";

/**
 * The Data tab with 200,000 photos: its first screen in at most 2 times what 2,000 take, less than 150 MB more on the heap,
 * and once it is hidden, a key in a chat at most 1.1 times as slow as without any.
 */
export async function benchData(relay: string, browser: Browser): Promise<void> {
  const join = (messages: number) => Person.join(relay, browser, { messages, chats: 1 });
  const people = [await join(200_000), await join(2000), await join(2000)] as const;
  const many = await homeOf(people[0]);
  const few = await homeOf(people[1]);
  const none = await homeOf(people[2]);
  for (const page of [many, few]) await turnIntoPhotos(page);
  const heapBefore = await heapOf(many);

  const [manyTimes, fewTimes]: [number[], number[]] = [[], []];
  for (let round = 0; round < 5; round++) {
    manyTimes.push(await many.evaluate(showData, tabs));
    fewTimes.push(await few.evaluate(showData, tabs));
  }
  report("the Data tab's first screen", ["200,000 photos", median(manyTimes)], ["2,000", median(fewTimes)]);
  console.log(
    `the Data tab with 200,000 photos: ${(((await heapOf(many)) - heapBefore) / 1e6).toFixed(0)} MB more heap`,
  );

  const keys: number[] = [];
  for (const page of [many, none]) {
    await page.getByTestId(`chat-${chatId}`).click();
    keys.push(median(await type(page)));
  }
  report("a key in a chat", ["200,000 photos in the hidden tab", keys[0] ?? 0], ["none", keys[1] ?? 0]);
  await Promise.all(people.map(({ velmura }) => velmura.stop()));
}

/** In the history only, and all with the same file. */
async function turnIntoPhotos(page: Page): Promise<void> {
  const { dbKey, folder, key, path } = await page.evaluate(
    async (bytes) => {
      const { app, platform } = window.velmura as Program;
      const file = await app.storage.sealAndWrite("media", "photo.enc", new Uint8Array(bytes));
      return { ...file, folder: platform.files.support, dbKey: await app.storeBoot.dbKeyFor() };
    },
    [...png(400, 300)],
  );
  const db = databasesIn(folder).open("velmura_messages.db", dbKey ?? "");
  const photo = "media_kind = ?, media_path = ?, media_key = ?, media_name = 'photo.png'";
  db.run(`UPDATE messages SET ${photo}`, mediaKinds.indexOf("image"), path, key);
  db.close();
}

/** Runs in the page: from the tap until a tile is drawn, with nothing read yet. Then it lets the rest be read. */
async function showData({ chats, data }: typeof tabs): Promise<number> {
  const { app } = window.velmura as Program;
  app.media.data.storeClosed();
  app.changed();
  await app.clock.sleep(500);
  const started = performance.now();
  app.home.show(data);
  while (!document.querySelector("[data-testid^=media-]")) {
    if (performance.now() - started > 30_000) throw new Error("the tab didn't show");
    await new Promise(requestAnimationFrame);
  }
  const took = performance.now() - started;
  await app.until(() => app.media.data.isComplete);
  app.home.show(chats);
  return took;
}
