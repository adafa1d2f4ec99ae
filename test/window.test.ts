/*
 * Drives real windows in a browser against a host process that the tests freeze, kill, start again
 * or leave without disk space. Each test opens a window of its own, and many first wait in
 * `ready`, so that what follows doesn't race with the start. Functions given to `evaluate` run in
 * the page, where they reach the program through `window.velmura`. They see none of the test's
 * variables, so values go in as arguments and come back as results. Work that can't end before a
 * later step is started without awaiting it, or the test would wait for itself.
 */
import { execFileSync } from "node:child_process";
import { createServer } from "node:http";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { expect, onTestFinished, test, vi } from "vitest";
import { snackLasts } from "#ui/over/notices/snacks.ts";
import { atHome, friendOf, holdTimers, inWindow } from "./at-home.ts";
import { emptyFolder } from "./folder.ts";
import { startRelay } from "./relay.ts";
import { openWindow, openWindowAt } from "./window.ts";

// A busy machine takes its time to open windows.
vi.setConfig({ testTimeout: 120_000 });

/** A newcomer sees where they begin, and the relay answers. */
async function ready(page: Page): Promise<void> {
  await page.getByRole("heading", { name: "Before we begin" }).waitFor();
  // While the page is still starting, `window.velmura` may be missing. The chain then gives
  // undefined, and the wait goes on.
  await page.waitForFunction(() => window.velmura?.app.connection.relayAnswers);
}

test("a window is ready, and its ticket is used up", async () => {
  const { page } = await openWindow();
  await ready(page);
  // The window was opened at an address with a part after the #, which the page must have removed
  // by now.
  expect(new URL(page.url()).hash).toBe("");
});

test("a second window asks before it takes over, and the first one can have it back", async () => {
  const { velmura, page: first } = await openWindow();
  await first.getByRole("heading", { name: "Before we begin" }).waitFor();
  const second = await velmura.open(await velmura.startAgain());
  await second.getByRole("button", { name: "Use it here" }).click();
  await second.getByRole("heading", { name: "Before we begin" }).waitFor();
  // The first window shows this button once it has been displaced, so the click also waits for the
  // takeover to reach it.
  await first.getByRole("button", { name: "Use it here" }).click();
  await first.getByRole("heading", { name: "Before we begin" }).waitFor();
  await second.getByText("Velmura is open in another window").waitFor();
});

test("a second window says that photos would be lost with the first one, and leaves it until it is told again", async () => {
  const home = await atHome();
  const { page: first, velmura } = home;
  const { chat, chatId } = await friendOf(home);
  const sendSlowly = () =>
    inWindow(
      first,
      ({ conversations, media, program }, chatId) => {
        const chat = conversations.byId(chatId);
        const bytes = program.platform.pictures.painted({ width: 40, height: 30, ground: ["#123456"] });
        // Settles at a "read" event, which the test dispatches when it wants the second photo to
        // become readable.
        const slowly = new Promise<void>((read) => addEventListener("read", () => read(), { once: true }));
        const photo = { isVideo: false, name: "a.png", contentType: "image/png", size: 99 };
        const items = [
          { ...photo, readBytes: () => bytes },
          { ...photo, readBytes: () => slowly.then(() => bytes) },
        ];
        // Not awaited, since the batch can't end before the "read" event, and that comes several
        // steps later.
        if (chat) void media.albums.sendMediaBatch(chat, items as never, "");
      },
      chatId,
    );
  // Counted on the friend's side, where the photos from the window are the messages that aren't
  // the friend's own.
  const arrived = () => chat.messages.filter(({ mine }) => !mine).length;
  const second = await velmura.open(await velmura.startAgain());
  const useIt = second.getByRole("button", { name: "Use it here" });
  const warning = second.getByText("Something there isn't sent yet. It is lost if you go on here now.");
  await useIt.waitFor();
  // Nothing is being sent yet, so the question stands there without the warning.
  expect(await warning.count()).toBe(0);

  // The draft is written in the first window and looked for in the second at the end, so it has to
  // survive the takeover.
  await inWindow(first, ({ home }, chatId) => home.drafts.set(chatId, { text: "half a thought" }), chatId);
  await sendSlowly();
  // This click brings up the warning and takes nothing over: the first window must still be able
  // to send both photos afterwards.
  await useIt.click();
  await warning.waitFor();
  await first.evaluate(() => dispatchEvent(new Event("read")));
  await expect.poll(arrived).toBe(2);

  // The second click is the one that takes over. It waits until both photos have arrived, so none
  // is lost here.
  await useIt.click();
  await second.getByTestId("home-screen").waitFor();
  await first.getByText("Velmura is open in another window").waitFor();
  await inWindow(second, ({ accountPin }) => accountPin.deferPinSetup());
  await second.getByTestId(`chat-${chatId}`).click();
  const field = second.getByRole("textbox", { name: "Message" });
  await expect.poll(() => field.inputValue()).toBe("half a thought");
});

test.runIf(process.platform !== "win32")(
  "a drive that has vanished doesn't keep the host from ending",
  async () => {
    const { page, velmura } = await openWindow();
    // Opening a pipe into which nobody writes hangs as well.
    execFileSync("mkfifo", [join(velmura.folder, "documents/drive")]);
    await page.evaluate(async () => {
      const { exports, files, secrets } = window.velmura?.platform ?? {};
      // Not awaited, as it hangs on the pipe. The empty catch keeps a failure, such as when the
      // host goes away, from becoming an unhandled rejection.
      exports?.save(`${files?.documents}/drive`, "downloads", "a").catch(() => {});
      // The host has to answer this one although the save before it hangs.
      await secrets?.readAll();
    });
    // There is no expectation after this: the test fails if the host's end is never reported and
    // the time runs out.
    await velmura.signal("SIGTERM");
  },
);

test("a window outlives a reload, a frozen host and the end of its host", async () => {
  const { velmura, page } = await openWindow();
  await ready(page);
  // The ticket is gone from the address by now, so the reload has to get in without it.
  await page.reload();
  await ready(page);

  await velmura.signal("SIGSTOP");
  // Asked while the host is frozen, so it is awaited only after SIGCONT. Awaiting it here would
  // block the step that lets the host answer.
  const written = page.evaluate(() => window.velmura?.platform.secrets.write("velmura.locale", "en"));
  await velmura.signal("SIGCONT");
  await written;

  // A process can't catch SIGKILL, so the host gets no chance to save anything or to say goodbye.
  await velmura.signal("SIGKILL");
  await page.getByText("Velmura isn't running").waitFor();
  await velmura.startHost();
  await ready(page);
  // The value was written before the kill, so the new host can only know it from what the old one
  // had stored.
  expect(await page.evaluate(() => window.velmura?.platform.secrets.read("velmura.locale"))).toBe("en");
});

test("a window that waits for its host tells its secret to no other program on that port", async () => {
  const { page, velmura } = await openWindow();
  await ready(page);
  await velmura.signal("SIGKILL");
  await page.getByText("Velmura isn't running").waitFor();
  const heard: string[] = [];
  const other = createServer(async (request, response) => {
    // The body is awaited before anything is pushed, so each request adds its headers and its body
    // together. A length above 2 therefore means at least two requests, with 4 entries.
    heard.push(JSON.stringify(request.headers), (await request.toArray()).join(""));
    response.writeHead(401).end();
  }).listen(Number(new URL(page.url()).port), "127.0.0.1");
  await expect.poll(() => heard.length).toBeGreaterThan(2);
  const secret = await page.evaluate(() => sessionStorage.getItem("secret"));
  // Without a secret in the storage, the next expectation would prove nothing.
  expect(secret).toBeTruthy();
  expect(heard.join()).not.toContain(secret);
  other.close();
  // `close` alone leaves connections that are still in use open. They are ended too, before the
  // host comes back to the port on which the window waits for it.
  other.closeAllConnections();
  await velmura.startHost();
  await ready(page);
});

test("whoever has taken the port of a crashed start can't come in with its secret", async () => {
  const { page, velmura } = await openWindow();
  const ticket = await page.evaluate(() => sessionStorage.getItem("secret"));
  await velmura.signal("SIGKILL");
  // It has no request handler, so it holds the port and never answers.
  const other = createServer().listen(Number(new URL(page.url()).port), "127.0.0.1");
  onTestFinished(() => void other.close());
  await velmura.startHost();
  // Read after the new start, because the old port is still taken.
  const { origin } = new URL(velmura.address);
  const body = JSON.stringify({ ticket });
  // The old window's secret is offered as a ticket. Since the other server stays silent, a 401 can
  // only come from the new host.
  expect(await fetch(`${origin}/enter`, { method: "POST", headers: { origin }, body })).toHaveProperty(
    "status",
    401,
  );
});

test("a window that loses its host while it starts says so, and goes on", async () => {
  const { page } = await openWindow();
  await ready(page);
  // Runs at every later load before the page's own scripts, so the program meets the replaced
  // functions from its first call on.
  await page.addInitScript(() => {
    const { fetch } = window;
    const { send } = WebSocket.prototype;
    // A plain function rather than an arrow, as it needs the socket as `this`. The message that
    // contains the word in "last" is dropped and the socket closed instead. "last" is removed
    // first, so this happens once in each round.
    WebSocket.prototype.send = function (data) {
      const last = sessionStorage.getItem("last");
      if (!last || !new TextDecoder().decode(data as Uint8Array).includes(last)) return send.call(this, data);
      sessionStorage.removeItem("last");
      sessionStorage.setItem("away", "yes");
      this.close();
    };
    // The window would be back within a second, before a busy machine has seen what it says.
    window.fetch = (...asked) => {
      const isAway = asked[0] === "/lease" && sessionStorage.getItem("away");
      // A rejection with a TypeError is how `fetch` reports a failed connection. Other requests go
      // through as usual.
      return isAway ? Promise.reject(new TypeError("the host is away")) : fetch(...asked);
    };
  });
  // Two rounds, which lose the host at different calls of the start. Session storage outlives the
  // reload, so the word set before it is found after it.
  for (const call of ["messageStores", "attend"]) {
    await page.evaluate((call) => sessionStorage.setItem("last", call), call);
    await page.reload();
    await page.getByText("Velmura isn't running").waitFor();
    // From here on the lease is asked for in earnest, as if the host were back.
    await page.evaluate(() => sessionStorage.removeItem("away"));
    await ready(page);
  }
});

test("the browser's way back leads from page to page, and each opener is answered once", async () => {
  const { page } = await openWindow();
  await page.waitForFunction(() => window.velmura);
  // Kept as a promise, because the answers come only when the pages close further down.
  const answers = page.evaluate(() => {
    const pages = window.velmura?.app.pages;
    const words = ({ text }: { text: string; close: (answer?: string) => void }) => text;
    const open = (text: string, how = {}) => pages?.open(words, { text }, how).answer;
    return Promise.all([open("One"), open("Two"), open("Three", { holds: true, over: true })]);
  });
  const sees = async (text: string) => {
    await page.getByText(text, { exact: true }).waitFor();
    // The position is also the number of open pages: 0 for the first screen, 3 for "Three". As
    // many elements must be inert, and the browser's history must be as deep.
    const pages = ["Before we begin", "One", "Two", "Three"].indexOf(text);
    // A question leaves what lies below in sight, so the text alone doesn't tell that it is gone.
    await expect.poll(() => page.locator("[inert]").count()).toBe(pages);
    await expect.poll(() => page.evaluate(() => history.state?.depth ?? 0)).toBe(pages);
  };
  await sees("Three");
  await page.goBack();
  // "Three" was opened with `holds`, so the way back doesn't close it, and the depth has to be 3
  // again.
  await sees("Three");
  // Who goes back right after a page has closed leaves the one below it.
  await page.evaluate(() => {
    // Both happen in one go, before the history can have followed the closing. "Three" and "Two"
    // must both be gone afterwards.
    window.velmura?.app.pages.close(3, "chosen");
    history.back();
  });
  await sees("One");
  // The way forward leads nowhere, also for whoever holds its key.
  await page.evaluate(() => {
    history.forward();
    window.addEventListener("popstate", () => history.forward(), { once: true });
  });
  // That nothing happens can't be waited for, so the window gets half a second in which it could
  // go wrong.
  await page.waitForTimeout(500);
  await sees("One");
  await page.evaluate(() => window.velmura?.app.pages.closeAll());
  // "One" and "Two" were left without a choice and give undefined. Only "Three" was closed with an
  // answer.
  expect(await answers).toEqual([undefined, undefined, "chosen"]);
  await sees("Before we begin");

  await page.evaluate(() => void window.velmura?.app.pages.open(() => "Four", {}));
  await page.getByText("Four", { exact: true }).waitFor();
  // Holds the reload back for 300 ms, so that a step back set off by `closeAll` would have time to
  // get in its way.
  await page.route(page.url(), async (route) => {
    await page.waitForTimeout(300);
    await route.continue();
  });
  await page.evaluate(() => window.velmura?.app.pages.closeAll());
  // It fails if the page goes back meanwhile.
  await page.reload();
});

test("while an account is being deleted, the window shows nothing of it", async () => {
  const { page } = await openWindow();
  const home = page.getByTestId("home-screen");
  await page.evaluate(() => window.velmura?.app.onboarding.quickStart());
  await home.waitFor();
  await page.evaluate(() => {
    const { app, platform } = window.velmura ?? {};
    // A removal that never settles keeps the deletion from finishing, so the home screen has to go
    // before the files do.
    if (platform) platform.files.remove = () => new Promise(() => {});
    app?.accounts.deleteIdentity();
  });
  await home.waitFor({ state: "detached" });
});

test("a page that can't be drawn leaves the window as it was", async () => {
  const { page } = await openWindow();
  await holdTimers(page, snackLasts);
  const answer = await page.evaluate(() => {
    const faulty = () => {
      throw new Error("there is no such chat");
    };
    // `String` tells a page that was answered with undefined from a chain that found no program:
    // the first gives the text "undefined", the second undefined itself.
    return window.velmura?.app.pages.open(faulty, {}).answer.then(String);
  });
  expect(answer).toBe("undefined");
  await page.getByRole("alert").getByText("Something went wrong. Try again.").waitFor();
  // No page may stay inert beneath the one that failed, or the user couldn't go on.
  await expect.poll(() => page.locator("[inert]").count()).toBe(0);
  await page.getByRole("heading", { name: "Velmura" }).waitFor();
});

test("a window's disk can run full", async () => {
  const { page, velmura } = await openWindow();
  // Gives the error's code if the write fails, and undefined if it succeeds.
  const write = () =>
    page.evaluate(() => window.velmura?.platform.secrets.write("any", "thing").catch(({ code }) => code));
  velmura.disk.fill();
  expect(await write()).toBe("full");
  velmura.disk.free();
  expect(await write()).toBeUndefined();
});

test("the program starts and ends on a full disk too, and is found by other starts once there is room", async () => {
  // `openWindow` takes no entry, so the relay is started here and "launcher" is handed on
  // directly.
  const { velmura } = await openWindowAt(
    await startRelay({ folder: await emptyFolder() }),
    "/",
    {},
    "launcher",
  );
  // Filled before the host ends, so both the ending and the next start have to cope without room.
  velmura.disk.fill();
  await velmura.signal("SIGINT");
  await velmura.startHost();
  velmura.disk.free();
  // Comes after the disk has room again. The test fails if this start rejects or hangs.
  await velmura.startAgain();
});
