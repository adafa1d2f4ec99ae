/*
 * Tests the simulated phones themselves, on which other tests can then rely: storage, clock, wire,
 * disk and sudden death. Time is the test clock's, so minutes pass by `skip`, which also waits for
 * the work that falls due. Each test gets phones of its own, which are stopped when it ends.
 */
import { expect, test } from "vitest";
import { minutes, seconds } from "./clock.ts";
import { friends } from "./friends.ts";
import { phones } from "./phone.ts";

test("two phones start against one relay and keep what they stored", async () => {
  const [a, b] = await phones(2);
  expect([a.app.connection.relayAnswers, b.app.connection.relayAnswers]).toEqual([true, true]);

  await a.platform.secrets.write("velmura.locale", "en");
  await a.app.messageStore.open("key", 0);
  await a.app.messageStore.saveSession("peer|1", "{}");
  await a.restart();
  // The restart made a new store, which has to be opened with the same key before it can read.
  await a.app.messageStore.open("key", 0);
  expect(await a.app.messageStore.loadSession("peer|1")).toBe("{}");
  expect(await a.platform.secrets.read("velmura.locale")).toBe("en");
  // Each phone has a folder of its own, so the other one's secret doesn't show up here.
  expect(await b.platform.secrets.read("velmura.locale")).toBeUndefined();
});

test("the clock runs what falls due in order and waits for what comes of it", async () => {
  const [phone] = await phones(1);
  const { clock, files } = phone.platform;
  const seen: string[] = [];
  const path = `${files.support}/written`;
  clock.after(minutes(10), () => seen.push("ten"));
  clock.after(minutes(5), async () => {
    await files.write(path, new Uint8Array([1]));
    await clock.sleep(minutes(2));
    await files.write(path, new Uint8Array([1, 2]));
    seen.push("seven");
  });
  // At minute 6 the job of minute 5 has written once and sleeps until minute 7. The next skip ends
  // at minute 26, past both that and the timer of minute 10, so "seven" comes before "ten" though
  // it was set later.
  await phone.clock.skip(minutes(6));
  expect(await files.read(path)).toHaveLength(1);
  await phone.clock.skip(minutes(20));
  expect(seen).toEqual(["seven", "ten"]);
});

test("a wire that swallows loses what goes in and closes nothing; one that is cut stays so over a restart", async () => {
  const { a, b, atA, atB } = await friends();
  b.wire.swallow();
  a.app.outgoing.sendMessage(atA, "hello");
  await a.clock.skip(seconds(5));
  // Nothing was closed, so after five seconds b still believes in its connection, while the
  // message is already lost on the way.
  expect([b.app.connection.channelJoined, atB.messages.length]).toEqual([true, 0]);
  await a.clock.skip(minutes(3));
  // By now b has noticed the silence. The wire of a is another one and stays joined.
  expect([a.app.connection.channelJoined, b.app.connection.channelJoined]).toEqual([true, false]);
  b.wire.mend();
  await a.clock.skip(minutes(2));
  expect(atB.messages.map(({ text }) => text)).toEqual(["hello"]);

  b.wire.cut();
  // The wire belongs to the phone and not to its program, so starting again doesn't mend it.
  await b.restart();
  expect(b.app.connection.channelJoined).toBe(false);
});

test("a full disk refuses writes to files, keys, jobs and the history, and lets them be read", async () => {
  const [phone] = await phones(1);
  const { files, jobs, secrets } = phone.platform;
  const store = phone.platform.messageStore("other");
  const plain = `${files.support}/plain`;
  await store.open("key", 0);
  await store.saveSession("peer|1", "before");
  await files.write(plain, new Uint8Array(1));
  // Functions, so that nothing is written before the disk is full, and the same writes can be
  // tried again once it has room.
  const writes = [
    () => files.write(plain, new Uint8Array(2)),
    () => files.append(plain, new Uint8Array(2)),
    () => secrets.write("velmura.locale", "en"),
    () => jobs.sealFile({ plain, sealed: `${files.support}/sealed` }),
    () => store.saveSession("peer|1", "after"),
  ];

  phone.disk.fill();
  for (const write of writes) await expect(write()).rejects.toMatchObject({ code: "full" });
  // A refused write must leave what was there: the session from before, and one byte rather than
  // two.
  expect([await store.loadSession("peer|1"), (await files.read(plain)).length]).toEqual(["before", 1]);
  phone.disk.free();
  for (const write of writes) await write();
});

test("a killed phone writes nothing more, not even what it had begun, and starts again", async () => {
  const [phone] = await phones(1, { registered: true });
  const { clock, secrets } = phone.platform;
  const late: string[] = [];
  // Deliberately not awaited: the write is under way when the phone dies. An entry in `late` would
  // mean that its promise still settled.
  void secrets.write("begun", "yes").finally(() => late.push("answer"));
  clock.after(1, () => late.push("timer"));
  await phone.kill();
  await phone.start();
  // Long enough for the timer of the old life, due after a millisecond, to run if it had survived.
  await phone.clock.skip(minutes(1));
  expect([late, await phone.platform.secrets.read("begun")]).toEqual([[], undefined]);
  expect(phone.app.connection.channelJoined).toBe(true);
});
