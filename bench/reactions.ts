import { mkdir, writeFile } from "node:fs/promises";
import { join } from "node:path";
import type { Browser, Page } from "playwright-core";
import type { Program } from "#app/program.ts";
import { webp } from "#test/pictures.ts";
import { growthDuring } from "./history/transfers.ts";
import { median, report } from "./report.ts";
import { Person } from "./start.ts";
import { chatId, homeOf, type } from "./window/conversation.ts";

const templates = 30;
const frames = 24;

/**
 * Typing in a chat of 500 reactions from 30 templates against one of 500 texts, where at most 1.5 times is fine, and by how
 * much the page grows while the user scrolls through all of them, where less than 250 MB are.
 */
export async function benchReactions(relay: string, browser: Browser): Promise<void> {
  const join = () => Person.join(relay, browser, { messages: 500, chats: 1 });
  const people = [await join(), await join()] as const;
  const moving = await homeOf(people[0]);
  const texts = await homeOf(people[1]);
  await putPack(await moving.evaluate(() => window.velmura?.app.storage.root ?? ""));
  await moving.evaluate(turnIntoReactions, [chatId, templates] as const);
  for (const page of [moving, texts]) await page.getByTestId(`chat-${chatId}`).click();
  await moving.locator("[data-moves=true]").first().waitFor();

  const [amongReactions, amongTexts]: [number[], number[]] = [[], []];
  for (let round = 0; round < 3; round++) {
    amongReactions.push(...(await type(moving)));
    amongTexts.push(...(await type(texts)));
  }
  const key = "a key in the composer, until it is drawn";
  report(key, ["500 reactions", median(amongReactions)], ["500 texts", median(amongTexts)]);

  // Decoded pictures lie beside the page's heap, and in part outside its process.
  const { processInfo } = await (await browser.newBrowserCDPSession()).send("SystemInfo.getProcessInfo");
  for (const [name, page] of [
    ["texts", texts],
    ["reactions", moving],
  ] as const) {
    let seen = 0;
    const scroll = async () => {
      seen = await scrollThrough(page, page === moving ? 2 : 0);
    };
    const [growth] = await growthDuring(scroll, [processInfo.map(({ id }) => id)]);
    console.log(`scrolling through ${seen} of 500 ${name}: the browser grew by ${growth} MB at most`);
  }
  await Promise.all(people.map(({ velmura }) => velmura.stop()));
}

/** Plain colours take as much memory as any picture once they are decoded. */
async function putPack(root: string): Promise<void> {
  const folder = join(root, "stickers/bench");
  await mkdir(folder, { recursive: true });
  const file = webp(
    512,
    512,
    Array.from({ length: frames }, (_, frame) => [frame * 10, 120, 200] as const),
  );
  const track = Array.from({ length: frames }, (_, frame) => [256, 200 + frame, 90, 110, frame]);
  const shared = { kind: "loop", character: "velmu", n: frames, fps: 12, w: 512, h: 512, track };
  const manifest = {
    v: 2,
    kind: "doridezede",
    id: "bench",
    name: "Bench",
    characters: [{ id: "velmu", name: "Velmu", face: "velmu.webp" }],
    templates: Array.from({ length: templates }, (_, n) => ({ ...shared, id: `t${n}`, file: `t${n}.webp` })),
  };
  await writeFile(join(folder, "manifest.json"), JSON.stringify(manifest));
  await writeFile(join(folder, "velmu.webp"), webp(320, 320, [[240, 200, 60]]));
  for (const template of manifest.templates) await writeFile(join(folder, template.file), file);
}

/** Runs in the page. The packs on the disk are read as at a start. */
async function turnIntoReactions([id, count]: readonly [string, number]): Promise<void> {
  const { conversations, faces, messageStore } = (window.velmura as Program).app;
  faces.packs.load();
  while (!faces.packs.mmPack("bench")) await new Promise(requestAnimationFrame);
  let n = 0;
  for (const message of await messageStore.loadAllMessages(id)) {
    const text = JSON.stringify({ p: "bench", t: `t${n++ % count}`, i: "velmu" });
    const reaction = { text, mediaKind: "expression" } as const;
    await messageStore.insertMessage(id, { ...message, ...reaction });
    Object.assign(conversations.byId(id)?.messages.find((one) => one.id === message.id) ?? {}, reaction);
  }
}

/** Page by page to the oldest message, each time until so many reactions move. */
async function scrollThrough(page: Page, movers: number): Promise<number> {
  const seen = new Set<string>();
  await page.getByTestId("message-list").hover();
  for (let still = 0; still < 8; ) {
    const before = seen.size;
    const rows = page.locator("[data-testid^=select-row-]");
    for (const id of await rows.evaluateAll((all) => all.map((one) => one.dataset.testid ?? "")))
      seen.add(id);
    still = seen.size > before ? 0 : still + 1;
    await page.mouse.wheel(0, -600);
    await page.waitForTimeout(250);
    if (movers > 0)
      await page
        .locator("[data-moves=true]")
        .nth(movers - 1)
        .waitFor();
  }
  return seen.size;
}
