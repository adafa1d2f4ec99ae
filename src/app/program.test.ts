/*
 * Runs whole programs on test phones, whose clock the tests move themselves. The tests check what
 * an account may still do once it was left, what becomes of a task that nobody knows, and how much
 * background work loads.
 */
import { expect, test } from "vitest";
import { fromUtf8 } from "#crypto/primitives/encoding.ts";
import { seconds } from "#test/clock.ts";
import { phones } from "#test/phone.ts";
import { Program, runAlone } from "./program.ts";

test("an account that is left does nothing more, and doesn't hold up the next", async () => {
  const [phone] = await phones(1);
  const { program } = phone;
  const left = program.app;
  await left.messageStore.open("key", 0);
  const late: string[] = [];
  left.clock.after(seconds(1), () => late.push("a timer"));
  const sleeper = left.clock.sleep(seconds(1)).catch((error) => error.code);
  const { answer } = left.pages.open(() => null, {});
  // Ends only with the account. A start that waits for it keeps its turn until then, so `restart`
  // has to close the application before it queues.
  left.connection.load = () =>
    new Promise<void>((resolve) => left.ended.addEventListener("abort", () => resolve()));
  const loading = program.start();

  await program.accountSlots.setActive("b", true);
  await program.restart();
  await loading;
  // Well past the one second of the timer and the sleep, so either would have shown itself by now.
  await phone.clock.skip(seconds(5));
  // The page's promise settles without an answer, the sleep rejects, and the timer never ran.
  expect([await answer, await sleeper, late]).toEqual([undefined, "aborted", []]);
  expect(program.app.slot).toBe("b");
  // Begun only after the switch, through objects that the old account handed out.
  const lateWrites = [
    left.messageStore.open("key", 0),
    left.secureStore.locale.save("de"),
    left.storage.sealAndWrite("media", "late.enc", new Uint8Array(9)),
  ];
  await Promise.all(lateWrites.map((write) => expect(write).rejects.toMatchObject({ code: "gone" })));
  // The same call works for the new account, so the refusals above come from having left, not from
  // the arguments.
  await program.app.messageStore.open("key", 0);
});

test("a task that only an older build knew is dropped, and opens no account", async () => {
  const [phone] = await phones(1, { registered: true });
  const { files, tasks } = phone.platform;
  const task = { name: "pin_reset_ready", slot: "another", at: 0 };
  await tasks.schedule(task);
  await phone.clock.skip(1000);
  // The saved list is read as well: a task that was merely skipped would still be in it.
  expect(fromUtf8(await files.read(`${files.support}/tasks.json`))).not.toContain(task.name);

  await phone.program.stop();
  // Takes the place of the phone's own, so that any attempt to open a history fails the test.
  const messageStore = () => expect.unreachable("the history was opened");
  const alone = { ...phone.platform, messageStore };
  await runAlone(alone, phone.program.build, { ...task, slot: "" }, new AbortController().signal);
});

test("background work has the chats, also behind the lock, and the relay doesn't learn of it", async () => {
  const [phone] = await phones(1, { registered: true });
  await phone.app.secureStore.appLock.save(true);
  // Closed first, so that the second program opens the same account from what the phone has kept.
  await phone.app.close();
  const alone = await Program.open(phone.platform, phone.program.build);
  // Loads the account and its store directly, without `start`, which is for a user at the window.
  await alone.app.start.loadAccount();
  await alone.app.storeBoot.initStore();
  // Lets pending work finish, so that a channel opened late would be noticed too.
  await phone.clock.settle();
  expect(alone.app.conversations.all).not.toEqual([]);
  expect(alone.app.relayChannel).toBeUndefined();
  await alone.stop();
});
