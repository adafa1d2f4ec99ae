/*
 * Checks desktop notices from the call that shows one to the tap, dismissal or withdrawal that
 * ends it. A test desktop records the texts and hints it receives, and lets a test tap or dismiss
 * as a user would. The first four tests drive `DesktopNotices` directly, while the last goes
 * through a running program, a friend's message and a start at login. Effects that come back as
 * signals are polled for, because they are handled in a later turn than the call that caused them.
 */
import { existsSync } from "node:fs";
import { mkdir, readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { Desktop as UserDesktop } from "#platform/node/desktop/desktop.ts";
import type { NoticeResponse } from "#platform/platform.ts";
import { accessibilityFaults } from "#test/accessibility.ts";
import { atHome, friendOf, inWindow } from "#test/at-home.ts";
import { Desktop } from "#test/desktop.ts";
import { emptyFolder } from "#test/folder.ts";
import { goToSettings, settingsRow } from "#test/in-settings.ts";
import { webp } from "#test/pictures.ts";
import { gone, launched } from "#test/window.ts";
import { DesktopNotices } from "./desktop-notices.ts";
import { ringBy } from "./own-sounds.ts";

async function desktopIn(folder: string): Promise<Desktop> {
  const desktop = await Desktop.start(folder);
  // Registered as soon as the desktop runs, so that it is stopped even when an expectation fails
  // halfway.
  onTestFinished(() => desktop.stop());
  return desktop;
}

test("texts reach the desktop as data, and a notice that has gone isn't taken for shown", async () => {
  const folder = await emptyFolder();
  const { machine } = UserDesktop.within(join(folder, "home"));
  const notices = new DesktopNotices(machine, () => true);
  // Nothing serves notices yet. The failed subscription isn't kept, so the same object can
  // subscribe anew once the desktop has started.
  expect(await notices.isServed()).toBe(false);
  const desktop = await desktopIn(folder);
  const notice = { id: "ping:1", slot: "a", payload: "ping:1", title: "Rent", body: "first" };
  await notices.show(notice);
  // The same id replaces the first notice, hence a single text below. Markup characters are
  // escaped and the NUL is dropped, so `&\0` arrives as `&amp;`.
  await notices.show({ ...notice, body: '<img src="x"> &\0' });
  expect(desktop.texts).toEqual(['Rent: &lt;img src="x"&gt; &amp;']);
  desktop.dismiss();
  await expect.poll(() => notices.isShown("ping:1")).toBe(false);
  // The closing signal may arrive before `show` has stored the desktop's number. Its handler waits
  // for its turn behind `show`, finds the entry and removes it; run at once, it would find none,
  // and the notice would count as shown for good.
  desktop.onShown = () => queueMicrotask(() => desktop.dismiss());
  await notices.show(notice);
  await expect.poll(() => notices.isShown("ping:1"), { message: "closed at once" }).toBe(false);
  desktop.onShown = () => {};

  await notices.show(notice);
  desktop.tap();
  // Nobody follows at the time of the tap, so the response is kept and handed over here.
  const tap = await new Promise<NoticeResponse>((take) => notices.follow(take));
  expect(tap).toEqual({ slot: "a", payload: "ping:1", launched: true });
  await notices.show(notice);
  await notices.stop();
  expect(desktop.texts).toEqual([]);
});

test("a call's buttons wait for a window, and only the one that answers opens it", async () => {
  const desktop = await desktopIn(await emptyFolder());
  const notices = new DesktopNotices(desktop.machine, () => true);
  // Only a button with `opens: true` calls `reveal`. It returns true here for whoever asks, so the
  // `launched: false` of "decline" shows that it wasn't asked.
  const actions = [
    { id: "decline", title: "Decline" },
    { id: "answer", title: "Accept", opens: true },
  ];
  const told: string[] = [];
  const call = { id: "ring:1", slot: "a", payload: "ring:1", title: "Call", body: "Rings", actions };
  for (const { id } of actions) {
    // `chosen` is told during the tap itself, whereas the response waits for a follower. That is
    // why `told` is complete before `follow` is called.
    await notices.show({ ...call, chosen: (button) => told.push(button) });
    desktop.tap(id);
    await expect.poll(() => desktop.texts).toEqual([]);
  }
  expect(told, "at once").toEqual(["decline", "answer"]);
  const taps: NoticeResponse[] = [];
  await notices.follow((tap) => taps.push(tap));
  expect(taps).toMatchObject([
    { action: "decline", launched: false, at: expect.any(Number) },
    { action: "answer", launched: true },
  ]);
  await notices.stop();
});

test("a call rings until its notice is gone, by Velmura's own tune where the user's track doesn't play", async () => {
  const folder = await emptyFolder();
  const desktop = await desktopIn(folder);
  const played = () => readFile(join(folder, "played"), "utf8").catch(() => "");
  await mkdir(join(folder, "bin"));
  // Notes each track it is given, fails on an mp3 and otherwise lasts a minute, so the fallback
  // tune is still playing when the notice is dismissed.
  const player = `#!/bin/sh\necho "$1" >> "${folder}/played"\ncase "$1" in *.mp3) exit 1 ;; esac\nexec /bin/sleep 60\n`;
  await writeFile(join(folder, "bin/paplay"), player, { mode: 0o700 });
  await writeFile(join(folder, "own.mp3"), "ID3 ");
  const how = { desktop: UserDesktop.within(folder), folder, log: () => {} };
  let stopped: AbortSignal | undefined;
  const notices = new DesktopNotices(
    desktop.machine,
    () => true,
    (sound, stop) => {
      // Keeps the signal, which is otherwise out of reach, to see that the dismissal ends the
      // ringing.
      stopped = stop;
      return ringBy(how, sound, stop);
    },
  );
  const call = {
    id: "ring:1",
    slot: "a",
    payload: "ring:1",
    title: "Call",
    body: "Rings",
    kind: "call",
  } as const;
  await notices.show({ ...call, sound: { file: join(folder, "own.mp3") } });
  // The desktop's own sound is suppressed because the call has a sound and a `ring` to play it;
  // both together would be heard twice.
  expect(desktop.hints).toMatchObject({ urgency: 2, category: "call.incoming", "suppress-sound": true });
  await expect.poll(played).toMatch(/own\.mp3\n.*ringtone\.wav\n$/);
  desktop.dismiss();
  await expect.poll(() => stopped?.aborted).toBe(true);

  await notices.show({ ...call, silent: true });
  expect(desktop.hints, "a desktop shows what is critical to whoever wants quiet").toMatchObject({
    urgency: 1,
  });
  await notices.show({ ...call, id: "msg", kind: "message", sound: { asset: "audio/notify_buzz.wav" } });
  // Compared exactly, since a message must carry neither an urgency nor a suppressed sound: the
  // desktop plays the file itself.
  expect(desktop.hints).toEqual({
    "desktop-entry": "velmura",
    category: "im.received",
    "sound-file": expect.stringMatching(/notify_buzz\.wav$/),
  });
  expect(existsSync(String(desktop.hints["sound-file"]))).toBe(true);
  await notices.stop();
});

test("a notice that first has to start the desktop's service can be withdrawn all the same", async () => {
  const desktop = await desktopIn(await emptyFolder());
  const notices = new DesktopNotices(desktop.machine, () => true);
  // `stop` can withdraw the notice only by the number in the desktop's answer, so `show` has to
  // wait for that answer however late the service starts.
  desktop.asleep = true;
  await notices.show({ id: "ping:1", slot: "a", payload: "ping:1", title: "Rent", body: "Pay Ada" });
  await notices.stop();
  expect(desktop.texts).toEqual([]);
});

test("with background delivery allowed, a start at login shows who writes, and a tap opens a window in their chat", {
  timeout: 120_000,
}, async () => {
  const home = await atHome();
  const { page, velmura } = home;
  const desktop = await desktopIn(velmura.folder);
  const friend = await friendOf(home);
  const report = () => inWindow(page, ({ program }) => program.platform.eventLog.export());
  await goToSettings(page, "Notifications");
  await page.getByText("Tap to allow background delivery.").waitFor();
  await page.getByText("while Velmura is open, also behind other windows").waitFor();
  expect(await report()).toContain("bg RESTRICTED · ⚠ AT RISK\n");
  await settingsRow(page, "Background delivery").click();
  await page.getByRole("button", { name: "Allow" }).click();
  await page.getByText("Allowed. Messages and calls can wake Velmura").waitFor();
  await page.getByText("can show up while Velmura is closed").waitFor();
  await expect.poll(report).toMatch(/^wake: .* bg ok$/m);
  await gone(page.getByRole("dialog"));
  expect(await accessibilityFaults(page)).toEqual([]);

  await friend.app.avatars.setMyAvatar(webp(8, 8, [[200, 30, 60]]));
  friend.say("Hello");
  await page.waitForFunction(() => window.velmura?.app.rows.peerNpks.all.size);
  // The stored cards have to be written before the page goes, as the next start has no page to
  // ask.
  await expect
    .poll(() => inWindow(page, ({ secureStore }) => secureStore.nativeCards.read()))
    .toMatch(/"k".*"i"/);
  await page.goto("about:blank");
  await velmura.signal("SIGTERM");
  const windowAsked = await velmura.startAtLogin();
  friend.say("Are you there?");
  await expect.poll(() => desktop.texts, { timeout: 30_000 }).toEqual([":Bea: Are you there?"]);
  // The hint holds width, height, row length, alpha, bits, channels and then the bytes, so the
  // pixels are at index 6.
  const [width, height, , , , , pixels] = desktop.hints["image-data"] as [number, number, ...unknown[]];
  // Four bytes a pixel and no padding between rows: (48, 48) in a width of 96 starts at 4 * (48 *
  // 96 + 48) = 18624.
  const colourAt = (x: number, y: number) =>
    [...(pixels as Buffer).subarray(4 * (y * width + x))].slice(0, 4);
  // The centre has the avatar's colour and the corner is fully transparent, so the picture has
  // been cut to a shape.
  expect([width, height, colourAt(48, 48), colourAt(0, 0)]).toEqual([
    96,
    96,
    [200, 30, 60, 255],
    [0, 0, 0, 0],
  ]);
  desktop.tap();
  // The tap makes the program ask for a window, and the test's page goes to the address it asked
  // for.
  await page.goto(await windowAsked());
  await page.waitForFunction(() => window.velmura?.app.accountPin.deferPinSetup() ?? window.velmura);
  await launched(page);
  await page.waitForFunction((chat) => window.velmura?.app.navigation.openChatId === chat, friend.chatId);
});
