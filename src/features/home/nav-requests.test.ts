/*
 * Tests how `followNavRequests` carries out what `navigation` is asked for, on simulated phones
 * without a drawn window. A test typically leaves a request with `openChatAt`, `openCalls` or the
 * like, lets the follower take it, sometimes pushed by `app.changed()`, and then reads `home`,
 * `pages` and the snack for the result. The cases cover late chats, tabs and pages that are in the
 * way, kept pages, the app lock and messages that aren't loaded.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import { tabs } from "#core/tabs.ts";
import { newGroup } from "#records/group.ts";
import { seconds } from "#test/clock.ts";
import { heard, person } from "#test/history.ts";
import { phoneWith } from "#test/one-chat.ts";
import { phones } from "#test/phone.ts";
import { profileOf, publicPhones } from "#test/zidure/public-phones.ts";
import { followNavRequests } from "./nav-requests.ts";

/**
 * Draws nothing. It only stands for a page that lies over the home, and is what `pages.isOpen`
 * looks for.
 */
const Settings = () => null;

test("a chat that is asked for opens exactly once, also when it comes a little later, but not long after", async () => {
  const [{ app, clock, log }] = await phones(1);
  const { conversations, home, navigation } = app;
  // The spy counts the openings and still carries them out.
  const opened = vi.spyOn(home, "openPane");
  const conversation = conversations.create(person("c1"));
  conversations.place(conversation, heard("hello", 1));
  navigation.openChatAt("acc-c1", { jumpWire: "w-hello" });
  // As a home does that is drawn twice.
  followNavRequests(app)();
  // Finds nothing left to do, since the first follower took the request before it was stopped. So
  // one opening is expected in all.
  followNavRequests(app);
  app.changed();
  app.changed();
  expect(opened.mock.calls).toEqual([[conversation, { jumpToId: "hello" }]]);

  // A request for a chat that doesn't exist yet waits for it. After exactly 60 seconds c2 still
  // opens, which makes two openings. One step of the clock later c3 is too late, so the count
  // stays at two and one expiry is logged.
  for (const [id, waited, times] of [
    ["c2", seconds(60), 2],
    ["c3", seconds(60) + 1, 2],
  ] as const) {
    navigation.openChatAt(id);
    await clock.skip(waited);
    conversations.create(person(id));
    app.changed();
    expect(opened).toHaveBeenCalledTimes(times);
  }
  await expect.poll(() => log.filter((line) => line.includes("open_target_expired"))).toHaveLength(1);
});

test("whatever is asked for comes into sight, from any tab and from below any page", async () => {
  const [{ app }] = await phones(1);
  const { conversations, home, navigation, pages, settings } = app;
  conversations.place(conversations.create(person("c1")), heard("hello", 1));
  const group = newGroup("v", "Varo", [], [], 1, "", { echo: { hd: "varo", k: "", tp: [] } });
  conversations.create(person("g:v"), { group });
  await settings.set("desktopListHidden", true);
  followNavRequests(app);
  // Starts each request from the same place: no pane, the Calls tab, and a page on top. What it
  // returns is therefore the work of the request. It doesn't hide the list again, so the request
  // that brings the list back has to come last.
  const after = (ask: () => void) => {
    home.closePane();
    home.show(tabs.calls);
    pages.open(Settings, {});
    ask();
    app.changed();
    expect(pages.isOpen(Settings)).toBe(false);
    return [home.tab, home.pane, settings.desktopListHidden];
  };
  const pane = { id: "c1", jumpToId: "hello" };
  expect(after(() => navigation.openChatAt("c1", { jumpWire: "w-hello" }))).toEqual([tabs.chats, pane, true]);
  expect(after(() => navigation.openChatAt("g:v"))).toEqual([tabs.echoes, undefined, true]);
  // The group has an `echo`, so it opens as a page and not as a pane. The stack has this one page
  // alone, because Settings was closed first.
  expect(pages.stack).toMatchObject([{ isPublic: true, props: { chat: "g:v" } }]);
  expect(after(() => navigation.goHome())).toEqual([tabs.chats, undefined, true]);
  // Sets the field directly; the `app.changed()` in `after` lets the follower see it.
  expect(after(() => Object.assign(navigation, { navToData: true }))).toEqual([tabs.data, undefined, false]);

  home.fitInto({ isNarrow: true });
  // In a narrow window an open chat covers the home, so showing a tab isn't enough: the follower
  // must uncover it too. The chat is opened anew for both requests.
  for (const ask of [() => navigation.goHome(), () => navigation.openCalls()]) {
    navigation.openChatAt("c1");
    expect([home.pane?.id, home.isCovered]).toEqual(["c1", true]);
    ask();
    expect(home.pane).toBeUndefined();
  }
});

test("nothing leads away from a page with something that can't be had again, such as a film, and the user is told why", async () => {
  const [{ app }] = await phones(1);
  const { conversations, home, navigation, pages, snacks } = app;
  conversations.place(conversations.create(person("c1")), heard("hello", 1));
  followNavRequests(app);
  pages.open(Settings, {});
  const release = pages.keep();
  navigation.openChatAt("c1");
  expect(snacks.shown?.message).toBe("Send or discard what you have begun first");
  // Taken and dropped like the one before. After the release nothing happens by itself, and only a
  // new request leaves the page.
  navigation.openCalls();
  release();
  app.changed();
  expect([pages.isOpen(Settings), home.tab, home.pane]).toEqual([true, tabs.chats, undefined]);
  navigation.openChatAt("c1");
  expect([pages.isOpen(Settings), home.pane?.id]).toEqual([false, "c1"]);
});

test("a notice of the public side opens its page in the tab that is in front, also when it is tapped before the lock is opened", async () => {
  const [a, { app }] = await publicPhones("ana", "");
  const { appLock, navigation, pages, zidure } = app;
  zidure.v4.finishOnboarding("private", []);
  expect(await zidure.follows.attunePublic(profileOf(a))).toBeUndefined();
  await appLock.setAppPin("482917");
  await appLock.setAppLockEnabled(true);
  await appLock.lockNow();
  navigation.openEcho(profileOf(a).id);
  // Not awaited yet, so that the follower starts as soon as the lock is open, while the unlocking
  // may still be going on. The request has to wait until `zidure.home` is open.
  const unlocked = appLock.unlock();
  await app.until(() => !appLock.locked);
  followNavRequests(app);
  await unlocked;
  await app.until(() => zidure.home.isOpen);
  expect([pages.stack.length, pages.inArea("zidure-0").length]).toEqual([0, 1]);
});

test("a notice leads to its message, however much came after that", async () => {
  const old = heard("old", 1);
  // With 100 newer messages the old one isn't among those loaded. The chat opens without a jump at
  // first, then again with one, once the store has found the message by its wire id.
  const later = Array.from({ length: 100 }, (_, n) => heard(`later${n}`, 10 + n));
  const [{ app, clock }, chat] = await phoneWith([old, ...later]);
  onTestFinished(followNavRequests(app));
  app.navigation.openChatAt(chat.contact.id, { jumpWire: old.wireId });
  await clock.settle();
  expect(app.home.pane?.jumpToId).toBe("old");
});
