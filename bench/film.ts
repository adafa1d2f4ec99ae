/*
 * Sends a file of 500 MB from a page to a friend and measures both the time and the memory. The
 * friend runs in this process, while the host and the relay have processes of their own, whose
 * growth can be told apart. One untimed round watches the memory while sending and another while
 * forwarding; then three rounds of sending alternate with three of the bare work. Each round
 * clears away what arrived, because the next one waits for a file to appear.
 */
import { randomBytes } from "node:crypto";
import { once } from "node:events";
import { mkdir, rm, writeFile } from "node:fs/promises";
import type { Browser } from "playwright-core";
import type { Program } from "#app/program.ts";
import type { Platform } from "#platform/platform.ts";
import { startRelayProgram } from "#test/relay-program.ts";
import { Velmura } from "#test/velmura.ts";
import { growthDuring, pagesOf, serveBare, timed } from "./history/transfers.ts";
import { newcomerAtHome } from "./newcomer.ts";
import { chatWith, newPhone } from "./phone.ts";
import { median, report } from "./report.ts";

const size = 500_000_000;

/**
 * A large file from the window's file chooser to the disk of a friend, against sealing it and moving it twice over bare
 * HTTP. At most 3 times is fine, and neither page nor host may grow by 200 MB, also when it is forwarded.
 */
export async function benchFilm(browser: Browser, { files, jobs }: Platform): Promise<void> {
  const folder = `${files.documents}/film`;
  const plain = `${folder}/Holiday.zip`;
  const sealed = `${folder}/sealed`;
  const copy = `${folder}/copy`;
  await mkdir(folder, { recursive: true });
  // The same 1 MB is written 500 times, so this process never holds the whole file. The flush puts
  // it on the disk now, rather than during the first measurement.
  await writeFile(plain, Array(size / 1e6).fill(randomBytes(1e6)), { flush: true });
  const { url, relay } = await startRelayProgram(folder);
  const [server, friend, velmura] = await Promise.all([
    serveBare(sealed),
    newPhone(url),
    Velmura.start(url, browser),
  ]);
  try {
    const page = await newcomerAtHome(velmura);
    const account = friend.app.relayAccountId ?? "";
    const user = await page.evaluate(async (account) => {
      const { app } = window.velmura as Program;
      await app.contacts.addContact("", "", account);
      return app.relayAccountId;
    }, account);
    const chat = await chatWith(friend.app, { relayAccountId: user });
    // Must be in place before sendChosen opens a chooser. It stays for the rest of the run, so
    // each round gets the same file.
    page.on("filechooser", (chooser) => chooser.setFiles(plain));

    const ours = async () => {
      const time = await timed(async () => {
        await page.evaluate(sendChosen, account);
        // The transfer counts as done when a message in the friend's chat has a path to its media.
        await friend.app.until(() => chat.messages.some(({ mediaPath }) => mediaPath));
      });
      // Without this, the next round would find the old message and end at once. It's left out of
      // the time.
      await friend.app.conversations.clearChat(chat);
      return time;
    };
    const bare = async () => {
      const time = await timed(async () => {
        await jobs.sealFile({ plain, sealed });
        // The sealed file is copied one leg after the other, as it travels first to the relay and
        // then to the friend.
        for (const leg of ["up", "down"]) await server.copyTo(`${copy}-${leg}`);
      });
      // Removed after the clock has stopped, so that each round writes its files anew.
      await Promise.all([sealed, `${copy}-up`, `${copy}-down`].map((file) => rm(file)));
      return time;
    };

    // Watching the memory slows the friend down, who runs in this process. So that round isn't timed.
    const grown = await growthDuring(ours, [await pagesOf(browser), [velmura.pid], [relay.pid]]);
    // Takes the message from the page's own chat, so it needs a file sent before. The round of
    // ours above has seen to that.
    const forward = async () => {
      await page.evaluate(forwardLast, account);
      await friend.app.until(() => chat.messages.some(({ mediaPath }) => mediaPath));
    };
    const [pageGrown, hostGrown] = await growthDuring(forward, [await pagesOf(browser), [velmura.pid]]);
    await friend.app.conversations.clearChat(chat);
    const [times, bareTimes]: [number[], number[]] = [[], []];
    // Sending and bare work take turns, so that a change in the machine's load touches both, and
    // the median drops a single outlier.
    for (let round = 0; round < 3; round++) {
      times.push(await ours());
      bareTimes.push(await bare());
    }
    report("500 MB to a friend's disk", ["Velmura", median(times)], ["bare", median(bareTimes)]);
    console.log(
      `  meanwhile the page grew by ${grown[0]} MB, the host by ${grown[1]}, the relay by ${grown[2]}`,
    );
    console.log(`  forwarding it grew the page by ${pageGrown} MB, the host by ${hostGrown}`);
  } finally {
    // Whoever talks to the relay stops before it does. This runs after a failure too, so no
    // process is left behind.
    await Promise.all([velmura.stop(), friend.stop(), server.stop()]);
    relay.kill();
    await once(relay, "exit");
  }
}

/** Runs in the page. */
async function sendChosen(account: string): Promise<void> {
  const { app, platform } = window.velmura as Program;
  // Waits for the chooser, which the listener on the page answers with the file. Only the first
  // file counts.
  const [file] = await platform.desk.chooseFiles();
  const chat = app.conversations.byAccount(account);
  if (!file || !chat) throw new Error("nothing to send");
  const { handovers, sending } = app.media;
  await handovers.sendCopy(chat, file, (path) =>
    sending.sendLargeItem(chat, path, file.type, file.name, false),
  );
}

/** Runs in the page. */
async function forwardLast(account: string): Promise<void> {
  const { app } = window.velmura as Program;
  const conversation = app.conversations.byAccount(account);
  const message = conversation?.messages.findLast(({ mediaPath }) => mediaPath);
  // Throws if the message wasn't forwarded. Otherwise the friend would be waiting for a file that
  // was never sent.
  if (
    !conversation ||
    !message ||
    !(await app.sharing.forwarding.forwardMessage(conversation, { conversation, messages: [message] }))
  )
    throw new Error("nothing was forwarded");
}
