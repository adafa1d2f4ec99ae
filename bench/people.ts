import type { Browser, CDPSession, Page } from "playwright-core";
import type { Program } from "#app/program.ts";
import { Velmura } from "#test/velmura.ts";
import { growthDuring, pagesOf } from "./history/transfers.ts";
import { timeKeys } from "./keys.ts";
import { newcomerAtHome } from "./newcomer.ts";
import { median, report } from "./report.ts";

const count = 1000;
const rounds = 5;
const typed = "friend 12";

/**
 * Typing into the search above 1,000 chats with pictures while the relay answers 200 times a second who is online,
 * against the same chats without either: at most 2 times is fine. Scrolling through them should add less than 200 MB.
 */
export async function benchPeople(relay: string, browser: Browser): Promise<void> {
  const velmura = await Velmura.start(relay, browser);
  const page = await newcomerAtHome(velmura);
  const pictures = await page.evaluateHandle(sealPictures, count);
  await page.getByRole("searchbox", { name: "Search anything" }).click();

  const [busy, bare]: [number[], number[]] = [[], []];
  for (let round = 0; round < rounds; round++) {
    for (const keys of [busy, bare]) {
      const staged = await pictures.evaluateHandle(stage, keys === busy);
      const timing = await page.evaluateHandle(timeKeys);
      await page.keyboard.type(typed, { delay: 80 });
      for (const _ of typed) await page.keyboard.press("Backspace", { delay: 80 });
      keys.push(...(await timing.evaluate((end) => end())));
      await staged.evaluate((end) => end());
    }
  }
  report("a key in the search of 1,000", ["pictures and presence", median(busy)], ["neither", median(bare)]);

  await stopRecordingResponses(page);
  await pictures.evaluateHandle(stage, true);
  const [grown] = await growthDuring(() => page.evaluate(scrollThrough), [await pagesOf(browser)]);
  console.log(`  scrolling through all of them, the page grew by ${grown} MB`);
  await velmura.stop();
}

/**
 * Playwright has the page keep up to 200 MB of what it fetches, which a user's page doesn't. Only Playwright's own
 * session can turn that off, and there is no public way to it.
 */
async function stopRecordingResponses(page: Page): Promise<void> {
  type Inner = { delegate: { _mainFrameSession: { _client: CDPSession } } };
  const { _connection } = page as Page & { _connection: { toImpl(page: Page): Inner } };
  await _connection.toImpl(page).delegate._mainFrameSession._client.send("Network.disable");
}

type Sealed = { path: string; key?: string | undefined };

/** Runs in the page, as the next two do. As the cropper gives them, grainy like a photo, and no two alike. */
async function sealPictures(count: number): Promise<Sealed[]> {
  const { avatars } = (window.velmura as Program).app;
  const canvas = new OffscreenCanvas(512, 512);
  const pen = canvas.getContext("2d");
  if (!pen) throw new Error("there is no canvas");
  const grain = pen.createImageData(512, 512);
  grain.data.set(grain.data.map((_, at) => (at % 4 === 3 ? 255 : (at >> 13) + Math.random() * 16)));
  pen.putImageData(grain, 0, 0);
  const png = new Uint8Array(await (await canvas.convertToBlob()).arrayBuffer());
  const sealed: Sealed[] = [];
  for (let n = 0; n < count; n++) {
    // Decoders ignore what follows the picture, but the browser takes it for another one.
    const bytes = new Uint8Array(png.length + 2);
    bytes.set(png);
    bytes.set([n >> 8, n], png.length);
    sealed.push(await avatars.files.sealProfileImage("avatar", bytes));
  }
  return sealed;
}

/** Gives what ends it. */
function stage(pictures: Sealed[], isBusy: boolean): () => void {
  const { app } = window.velmura as Program;
  const [like] = app.conversations.all;
  if (!like) throw new Error("there is no chat to go by");
  const accountOf = (n: number) => `a${n % pictures.length}`;
  const chats = pictures.map((picture, n) => {
    app.rows.peerAvatars.set(accountOf(n), isBusy ? picture : undefined);
    const contact = {
      id: `c${n}`,
      nickname: `Friend ${n}`,
      handle: "",
      online: false,
      accountId: accountOf(n),
    };
    return { ...like, contact };
  });
  app.conversations.replaceAll([like, ...chats]);
  app.changed();

  const started = performance.now();
  let made = 0;
  const answering = setInterval(() => {
    for (; isBusy && made < (performance.now() - started) / 5; made++)
      app.presence.handlePresence({ account_id: accountOf(made * 7919), online: Math.random() < 0.5 });
  }, 5);
  return () => clearInterval(answering);
}

/** A screen at a time, each once its pictures show. */
async function scrollThrough(): Promise<void> {
  const list = document.querySelector("[data-testid=chats-list]");
  if (!list) throw new Error("there is no list");
  const frame = () => new Promise(requestAnimationFrame);
  const pending = () => list.querySelectorAll("[data-avatar]:not(:has(img:not([hidden])))").length;
  for (let top = 0; top < list.scrollHeight; top += list.clientHeight) {
    list.scrollTop = top;
    await frame();
    // The official chat has no picture.
    do await frame();
    while (pending() > 1);
  }
}
