import type { Browser } from "playwright-core";
import type { Program } from "#app/program.ts";
import { goToSettings, settingsRow } from "#test/in-settings.ts";
import { Velmura } from "#test/velmura.ts";
import { median, report } from "../report.ts";
import { newcomerWindow } from "./newcomer-window.ts";

const rounds = 15;

/** Opening Security, which counts the protected chats, with 5,000 chats against 5. At most 1.5 times is fine. */
export async function benchSettings(relay: string, browser: Browser): Promise<void> {
  const velmura = await Velmura.start(relay, browser);
  const page = await newcomerWindow(velmura);
  await page.emulateMedia({ reducedMotion: "reduce" });
  await goToSettings(page);

  async function timeWith(chats: number): Promise<number> {
    await page.evaluate(stage, chats);
    const ms = await settingsRow(page, "Security").evaluate(timeTap);
    await page.keyboard.press("Escape");
    await page.getByText("Screenshot protection").waitFor({ state: "detached" });
    return ms;
  }

  const [many, few]: [number[], number[]] = [[], []];
  for (let round = 0; round < rounds; round++) {
    many.push(await timeWith(5000));
    few.push(await timeWith(5));
  }
  report("opening Security, until it is laid out", ["5,000 chats", median(many)], ["5", median(few)]);
  await velmura.stop();
}

/** Runs in the page. Settles once the list of chats below has taken them in. */
async function stage(count: number): Promise<void> {
  const { app } = window.velmura as Program;
  const [like] = app.conversations.all;
  if (!like) throw new Error("there is no chat to go by");
  const chats = Array.from({ length: count - 1 }, (_, n) => ({
    ...like,
    contact: { id: `c${n}`, nickname: `Friend ${n}`, handle: "", online: false, accountId: `a${n}` },
  }));
  app.conversations.replaceAll([like, ...chats]);
  app.changed();
  for (let frame = 0; frame < 5; frame++) await new Promise(requestAnimationFrame);
}

/** Runs in the page. Begins with a frame, so that the wait for the next one is the same each time. */
async function timeTap(row: HTMLElement): Promise<number> {
  await new Promise(requestAnimationFrame);
  const started = performance.now();
  const drawn = new Promise((resolve) => {
    const observer = new MutationObserver(() => {
      if (!document.querySelector("[role=switch]")) return;
      observer.disconnect();
      resolve(document.body.offsetHeight);
    });
    observer.observe(document.body, { childList: true, subtree: true });
  });
  row.click();
  await drawn;
  return performance.now() - started;
}
