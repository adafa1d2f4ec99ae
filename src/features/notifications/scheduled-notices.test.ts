/*
 * Checks that reminders for pings, calls and the PIN come once, at their time or as soon as they
 * can be shown, and with no more text than the state of the account allows. `withPing` sets one
 * ping ten minutes ahead, and the tests then move the clock past it while something stands in the
 * way: a lock, a closed window, a sleeping desktop, a full disk or a log-out. What the system
 * showed is read through `seen`. What it may not show is read from `notices.due`, which the window
 * offers until it is answered. One test runs in a real page and the last one without any.
 */
import { expect, test } from "vitest";
import { runAlone } from "#app/program.ts";
import { fromUtf8 } from "#crypto/primitives/encoding.ts";
import type { Ping } from "#records/cards/ping.ts";
import { atHome, inWindow } from "#test/at-home.ts";
import { hours, minutes } from "#test/clock.ts";
import { chat, person } from "#test/history.ts";
import { tapInWindow } from "#test/notices.ts";
import { type Phone, phones } from "#test/phone.ts";
import { armQuietSwitch, switchOver } from "#test/quiet.ts";
import { comes } from "#test/window.ts";
import { LangPack } from "#ui/language/lang-pack.ts";

/**
 * The name of a ping stands in the title after the dot and its action is the body. A ping without
 * a name has the bare title, as "Pinging you to act: Call Ben" below.
 */
const withText = "Pinging you to act · Rent: Pay Ada";
const withoutText = "Pinging you to act: Open Velmura to read it";

/**
 * The returned `at` is the ping's own time, so tests can place other reminders relative to it. The
 * lock is set up but not closed: that takes `lockNow`.
 */
async function withPing({ lock = false } = {}) {
  const [phone] = await phones(1, { registered: true });
  phone.screen.allowed = true;
  const at = phone.clock.now() + minutes(10);
  const { id } = await phone.app.pings.addPing(chat(person("c1")), undefined, {
    name: "Rent",
    action: "Pay Ada",
    at,
  });
  if (lock) {
    await phone.app.appLock.setAppPin("830571");
    await phone.app.appLock.setAppLockEnabled(true);
  }
  // Reads the record of all notices, not just those still on the screen, so a repeated one shows
  // up as a second entry.
  const seen = () => phone.screen.all.map(({ title, body }) => `${title}: ${body}`);
  return { phone, at, seen, id };
}

test("it shows once at its time, also after a kill and a sleep, and a cancelled one never", async () => {
  const { phone, at, seen } = await withPing();
  const { scheduled } = phone.app.notices;
  await scheduled.scheduleCallReminders([{ id: "s1", title: "Board", lead: 0, at, until: at }]);
  await scheduled.cancelScheduleReminder("s1");
  await scheduled.scheduleSecurity(at + minutes(60));
  const { files } = phone.platform;
  // The tasks lie in a plain file, so it may hold neither the name nor the action of the ping. The
  // cancelled call must have left it too.
  expect(fromUtf8(await files.read(`${files.support}/tasks.json`))).not.toMatch(/Rent|Ada|s1/);

  await phone.kill();
  await phone.start();
  await phone.clock.skip(minutes(9));
  expect(seen()).toEqual([]);
  await phone.clock.skip(minutes(1));
  expect(seen()).toEqual([withText]);
  // The PIN reminder was due 70 minutes after the start and is passed in one leap. It comes late,
  // and the ping, already shown, doesn't come again.
  await phone.clock.jump(minutes(600));
  await phone.restart();
  expect(seen()).toEqual([withText, expect.stringContaining("Choose your new Velmura PIN")]);
});

test("behind the lock it shows nothing that the user wrote", async () => {
  const { phone, seen } = await withPing({ lock: true });
  await phone.app.appLock.lockNow();
  await phone.clock.skip(minutes(10));
  expect(seen()).toEqual([withoutText]);
});

test("once the quiet session was open, a closed Velmura shows no text either, and the next opening brings it back", async () => {
  const { phone, seen } = await withPing();
  const at = phone.clock.now() + minutes(20);
  await phone.app.pings.addPing(chat(person("c1")), undefined, { name: "Rent", action: "Pay Ada", at });
  // No lock is on here, so the missing text in the first notice comes from the quiet session
  // alone.
  await armQuietSwitch(phone, []);
  await switchOver(phone);
  await phone.closeWindow();
  await phone.clock.skip(minutes(11));
  expect(seen()).toEqual([withoutText]);
  await phone.restart();
  // 11 and 10 minutes make 21, just past the second ping at 20. The window has been opened again
  // in between, so this one has its text.
  await phone.clock.skip(minutes(10));
  expect(seen()).toEqual([withoutText, withText]);
});

test.each([
  ["with", async () => {}],
  ["without", (phone: Phone) => phone.closeWindow()],
])(
  "%s a window it comes soon after the desktop can show it, and says when the call starts as of then",
  async (_, begin) => {
    const { phone, at, seen } = await withPing();
    // `at` is the time of the reminder, not of the call, which starts `lead` later: 10 + 5 =
    // minute 15.
    const call = { id: "s1", title: "Board", lead: minutes(5) };
    await phone.app.notices.scheduled.scheduleCallReminders([{ ...call, at, until: at + minutes(60) }]);
    await begin(phone);
    phone.screen.asleep = true;
    await phone.clock.skip(minutes(12));
    phone.screen.asleep = false;
    await phone.clock.skip(minutes(2));
    // Both were due at minute 10, while the desktop slept until 12. "2 minutes" is counted back
    // from the start at 15, so the text is made when the card is shown and not when it was
    // planned.
    expect(seen()).toEqual([withText, "Board: Starts in 2 minutes. Open Velmura to start or join it."]);
  },
);

test("what the system may not show, the window shows until it is answered, and after the unlock what was due behind the lock", async () => {
  const { phone, seen } = await withPing({ lock: true });
  phone.screen.allowed = false;
  const due = () => phone.app.notices.due?.body;
  const later = { name: "", action: "Call Ben", at: phone.clock.now() + minutes(20) };
  const gone = { name: "", action: "Call Cem", at: phone.clock.now() + minutes(5) };
  await phone.app.pings.addPing(chat(person("c1")), undefined, later);
  // Deleted before its fifth minute, so at minute 9 nothing may be due.
  await phone.app.pings.deletePing(await phone.app.pings.addPing(chat(person("c1")), undefined, gone));
  await phone.clock.skip(minutes(9));
  expect(due()).toBeUndefined();
  await phone.clock.skip(minutes(2));
  expect(due()).toBe("Pay Ada");
  await phone.app.appLock.lockNow();
  // The ping of minute 20 falls due behind the lock. Neither reminder may be seen until the
  // unlock, and then the older one comes first.
  await phone.clock.skip(minutes(10));
  expect(due()).toBeUndefined();
  await phone.app.appLock.unlock();
  await phone.clock.settle();
  expect(due()).toBe("Pay Ada");
  const first = phone.app.notices.due;
  if (first) await phone.app.notices.openDue(first);
  // Opening a reminder answers it: the ping's id, without its prefix, waits for the navigation,
  // and the next reminder moves up.
  expect([phone.app.pings.takeNavToPing(), due()]).toEqual([first?.id.slice("ping:".length), "Call Ben"]);
  await phone.restart();
  await phone.app.appLock.unlock();
  await phone.clock.settle();
  // An unanswered reminder outlasts the restart, while the one that was opened stays gone.
  expect(due()).toBe("Call Ben");
  // Marking the ping as done also answers its reminder. The empty list shows that the system was
  // never used for any of them.
  await phone.app.pings.setPingDone(phone.app.pings.pings.at(-1) as Ping, true);
  expect([due(), seen()]).toEqual([undefined, []]);
});

test("what falls due next doesn't take the place of the reminder that the user is about to open", async () => {
  const { phone } = await withPing();
  phone.screen.allowed = false;
  const sooner = { name: "", action: "Call Ben", at: phone.clock.now() + minutes(5) };
  await phone.app.pings.addPing(chat(person("c1")), undefined, sooner);
  // The checks fall at minutes 6 and 11. By the second, "Pay Ada" of minute 10 is due as well, but
  // mustn't slip under a tap meant for "Call Ben".
  for (const wait of [6, 5]) {
    await phone.clock.skip(minutes(wait));
    expect(phone.app.notices.due?.body).toBe("Call Ben");
  }
});

test("a call that nobody was reminded of outside the window is told of at its next time too", async () => {
  const [phone] = await phones(1, { registered: true });
  const at = phone.clock.now() + minutes(10);
  const call = { id: "s1", title: "Board", lead: minutes(5) };
  // `later` holds the further times of the same call, here one on the next day.
  const times = { at, until: at + minutes(60), later: [at + hours(24)] };
  await phone.app.notices.scheduled.scheduleCallReminders([{ ...call, ...times }]);
  await phone.clock.skip(minutes(11));
  expect(phone.app.notices.due?.body).toContain("Starts in 4 minutes.");
  await phone.clock.skip(minutes(4));
  // Minute 15 is the start itself, so the countdown, which stood at 4 in minute 11, is gone from
  // the text.
  expect(phone.app.notices.due?.body).toBe("Open Velmura to start or join it.");
  const inGerman = [["Open Velmura to start or join it.", "Öffne Velmura"]] as const;
  // The reminder is already due when the language changes, so its text has to be translated when
  // it is read.
  phone.program.lang.use(new LangPack("de", "Deutsch", "German", "1", inGerman));
  expect(phone.app.notices.due?.body).toBe("Öffne Velmura");
  await phone.clock.jump(hours(24));
  await phone.clock.skip(minutes(1));
  const { due } = phone.app.notices;
  expect(due?.title).toBe("Board");
  // Closing once is enough although two times have passed, and as no further time is left, nothing
  // remains in the store.
  if (due) await phone.app.notices.closeDue(due);
  expect([phone.app.notices.due, await phone.app.secureStore.scheduledNotices.read()]).toEqual([
    undefined,
    [],
  ]);
});

test("on a full disk it sounds once, and so does the next one", async () => {
  const { phone, at, seen } = await withPing();
  const second = { id: "p2", name: "", action: "Call Ben", at: at + minutes(1) };
  await phone.app.notices.scheduled.schedulePing(second);
  await phone.closeWindow();
  // From here nothing about a shown notice can be written down. Each must still come only once in
  // the hour, though a task that can't be marked as finished might seem due again.
  phone.disk.fill();
  await phone.clock.skip(minutes(60));
  expect(seen()).toEqual([withText, "Pinging you to act: Call Ben"]);
});

test("after a log-out it waits until its account is open again", async () => {
  const { phone, seen } = await withPing();
  await phone.app.accounts.logOut();
  await phone.clock.skip(minutes(40));
  expect(seen()).toEqual([]);
  await phone.app.accounts.switchToAccount("");
  await phone.clock.settle();
  // The ping was due at minute 10 of the 40, so it is shown late, once its account is open, and
  // with its text.
  expect(seen()).toEqual([withText]);
  expect(phone.log.join()).not.toContain("[error] task");
});

test("one of another account comes at its time without its text, and a tap leads there from behind the lock", {
  timeout: 120_000,
}, async () => {
  const { page } = await atHome({ width: 1280, height: 800 });
  await inWindow(page, async ({ accounts, appLock }) => {
    await appLock.setAppPin("739184");
    await accounts.addAccountFromSignedIn();
  });
  // `inWindow` is entered anew after each change of account, because the app that the earlier call
  // was given belongs to the account that was left.
  await inWindow(page, async ({ accountPin, appLock, conversations, onboarding, pings, program }) => {
    accountPin.deferPinSetup();
    await onboarding.quickStart();
    await onboarding.markTourSeen();
    await appLock.setAppPin("482917");
    const at = program.platform.clock.now() + 5000;
    const [chat] = conversations.all;
    if (chat) await pings.addPing(chat, undefined, { name: "Rent", action: "Pay Ada", at });
  });
  // Kept to check after the tap that this very account was opened.
  const other = await inWindow(page, ({ slot }) => slot);
  await inWindow(page, ({ accounts }) => accounts.switchFromSignedIn(""));
  await inWindow(page, async ({ appLock }) => {
    await appLock.setAppLockEnabled(true);
    await appLock.lockNow();
  });
  const shown = () =>
    page.evaluate(() => [...window.shownNotices.values()].map(({ title, body }) => `${title}: ${body}`));
  await expect.poll(shown, { timeout: 30_000 }).toEqual([withoutText]);
  // `takeResponse` sees a slot other than the open one and asks for the other account's PIN above
  // the closed lock. Once that is given, it handles the same tap again in the new app, which opens
  // the ping.
  await tapInWindow(page, await page.evaluate(() => [...window.shownNotices.values()][0]?.data));
  await page.getByText("Velmura PIN", { exact: true }).click();
  // Its own lock asks, since it isn't the only account here.
  for (const digit of "482917") await page.getByRole("button", { name: digit, exact: true }).click();
  await comes(page, () => window.velmura?.app.storeBoot.dataReady);
  await expect.poll(() => inWindow(page, ({ slot }) => slot)).toBe(other);
  await page.getByText("Pay Ada").waitFor();
});

test.each([
  ["is shown", {}, [withText]],
  ["has no text when there is a lock", { lock: true }, [withoutText]],
  ["isn't shown after a log-out", { logOut: true }, []],
])("without a page it %s, and no history is opened", async (_, how, expected) => {
  const { phone, at, seen, id } = await withPing({ lock: "lock" in how });
  if ("logOut" in how) await phone.app.accounts.logOut();
  const { build, platform } = phone.program;
  await phone.program.stop();
  // Takes away the planned tasks, so that the jump can't set one off and only the calls of
  // `runAlone` below can show something.
  await platform.tasks.cancelAll("");
  await phone.clock.jump(minutes(10));
  // Opening the history would throw here, which holds the run without a page to what it can learn
  // elsewhere.
  const messageStore = () => expect.unreachable("the history was opened");
  const task = { name: `notice:ping:${id}`, slot: "", at };
  // The same task is run twice, as when a host repeats it. The second run must add nothing to the
  // expected list.
  for (const _ of [1, 2])
    await runAlone({ ...platform, messageStore }, build, task, new AbortController().signal);
  expect(seen()).toEqual(expected);
});
