/*
 * Tests pings against simulated phones whose clock, screen, disk and restarts are under the test's
 * control. They check what is stored, which reminders are shown and when, and what becomes of a
 * quote once its message goes. Several kill or restart the program between a change and its
 * reminder, since both have to hold across that.
 */
import { expect, test } from "vitest";
import { fromUtf8 } from "#crypto/primitives/encoding.ts";
import { minutes } from "#test/clock.ts";
import { chatOf, friends, say } from "#test/friends.ts";
import { chat, heard, person } from "#test/history.ts";
import { phones } from "#test/phone.ts";

test("a reminder is kept as it was written, and gone once it is deleted", async () => {
  const [phone] = await phones(1);
  const whole = { id: "p2", n: "Call", a: "", at: 2000, c: 1000, cid: "c1", wid: "w1", d: true };
  // The first lacks a creation time and a done mark: it takes its `at` of 1 as the former and
  // counts as not done. The second has no `cid` and is left out on loading.
  const stored = [{ id: "p1", at: 1, cid: "c1" }, { id: "p3", at: 1 }, whole];
  await phone.app.secureStore.pings.save(stored);
  await phone.restart();
  const { pings, secureStore } = phone.app;
  const [first] = pings.pings;
  expect(pings.pings.map(({ id, createdAt, done }) => [id, createdAt, done])).toEqual([
    ["p1", 1, false],
    ["p2", 1000, true],
  ]);
  // The second round deletes a ping that is already gone, which must do no harm.
  for (let time = 0; time < 2; time++) if (first) await pings.deletePing(first);
  expect(await secureStore.pings.read()).toEqual([whole]);
});

/**
 * A registered phone that may show notifications, with helpers to add pings due in ten minutes.
 * Their action is empty, and a reminder's body is then the name, so `reminded` lists names in the
 * order shown.
 */
async function withPings() {
  const [phone] = await phones(1, { registered: true });
  phone.screen.allowed = true;
  const inMinutes = (name: string, ahead: number) => ({
    name,
    action: "",
    at: phone.clock.now() + minutes(ahead),
  });
  const add = (name: string, message = heard("text", 1)) =>
    phone.app.pings.addPing(chat(person("c1")), message, inMinutes(name, 10));
  return { phone, add, inMinutes, reminded: () => phone.screen.all.map(({ body }) => body) };
}

test("one that fell due while the program was dead reminds once, and a view-once text is in no ping", async () => {
  const { add, phone, reminded } = await withPings();
  const viewOnce = heard("the secret", 1, { viewOnce: true });
  await phone.app.conversations.add(phone.app.conversations.create(person("c1")), viewOnce);
  await add("Rent", viewOnce);
  const { files } = phone.platform;
  // What the ping is called must not be readable in this file.
  expect(fromUtf8(await files.read(`${files.support}/tasks.json`))).not.toContain("Rent");
  await phone.kill();
  // The ping falls due after 10 minutes, while the program isn't running, and an hour has passed
  // at its next start.
  await phone.clock.jump(minutes(60));
  await phone.start();
  await phone.clock.skip(1000);
  expect(reminded()).toEqual(["Rent"]);
  expect(phone.app.pings.pings.map(({ preview }) => preview)).toEqual(["View once message"]);

  await phone.restart();
  await phone.clock.skip(minutes(60));
  // A further restart and another hour bring no second reminder.
  expect(reminded()).toEqual(["Rent"]);
});

test("one that a clock which started hours ahead has shown too early reminds again in time", async () => {
  const { add, phone, reminded } = await withPings();
  await add("Rent");
  // With the clock 300 minutes ahead, a ping due in 10 looks long overdue at the restart and is
  // shown at once.
  phone.clockLead = minutes(300);
  await phone.restart();
  await phone.clock.skip(minutes(1));
  phone.clockLead = 0;
  await phone.clock.skip(minutes(5));
  expect(reminded()).toEqual(["Rent"]);
  // By now 11 minutes have really passed, so the ping is due by the corrected clock as well and is
  // shown again.
  await phone.clock.skip(minutes(5));
  expect(reminded()).toEqual(["Rent", "Rent"]);
});

test("pings of one millisecond stay apart, and only those that are open and ahead remind", async () => {
  const { add, inMinutes, phone, reminded } = await withPings();
  const { pings } = phone.app;
  // Added together without the clock moving, so the ids can differ only by counting up: at 1000 ms
  // the first would be p1000000 and the next p1000001.
  const [done, undone, moved, past, deleted] = await Promise.all([
    add("done"),
    add("undone"),
    add("moved"),
    add("past"),
    add("deleted"),
  ]);
  for (const ping of [done, undone, moved, past]) await pings.setPingDone(ping, true);
  await pings.setPingDone(undone, false);
  // Moving a done ping ahead opens it again, while the next one is moved to a minute ago and stays
  // done.
  await pings.updatePing(moved, inMinutes("moved", 30));
  await pings.updatePing(past, inMinutes("past", -1));
  await pings.deletePing(deleted);
  await phone.clock.skip(minutes(10));
  expect(reminded()).toEqual(["undone"]);
  await phone.clock.skip(minutes(20));
  expect(reminded()).toEqual(["undone", "moved"]);
  expect(pings.pings.map((ping) => ping.done)).toEqual([true, false, false, true]);
});

test("a ping outlives its message, and its quote doesn't", async () => {
  const { a, b, atA, atB } = await friends();
  const unsent = await say(a, b, "unsent");
  const now = b.clock.now();
  await b.app.conversations.add(atB, heard("expires", now + 1, { expiresAt: now + minutes(5) }));
  await b.app.conversations.add(atB, heard("cleared", now + 2));
  // Four pings: three on messages in the chat and one on a message that was never added to it. The
  // quote of the last has to go as soon as the ping is set.
  for (const message of [...atB.messages, heard("went while the editor was open", now)])
    await b.app.pings.addPing(atB, message, { name: "Look", action: "", at: now + minutes(60) });
  // Checks the quotes both on the disk and in memory, since dropping one has to reach the two.
  async function expectQuotes(...left: string[]) {
    await b.clock.settle();
    const stored = async () => (await b.app.secureStore.pings.read()).flatMap(({ p }) => p ?? []);
    await expect.poll(stored).toEqual(left);
    expect(b.app.pings.pings.flatMap(({ preview }) => preview ?? [])).toEqual(left);
  }
  await expectQuotes("unsent", "expires", "cleared");
  await a.app.messages.unsend(atA, unsent);
  await expectQuotes("expires", "cleared");
  await b.restart();
  // Past the five minutes after which the message expires. The restart before it shows that the
  // watch on quoted messages is taken up again.
  await b.clock.skip(minutes(6));
  await expectQuotes("cleared");
  await b.app.conversations.clearChat(chatOf(b, a));
  await expectQuotes();
  expect(b.app.pings.pings).toHaveLength(4);
});

test("a ping that the disk doesn't take isn't shown as set, and one that it doesn't let go reminds", async () => {
  const { add, phone, reminded } = await withPings();
  const milk = await add("Milk");
  await phone.disk.fill();
  await expect(add("Rent")).rejects.toThrow();
  // The write fails before the list is changed or the reminder cancelled, so Milk stays listed and
  // still reminds.
  await expect(phone.app.pings.deletePing(milk)).rejects.toThrow();
  await phone.disk.free();
  expect(phone.app.pings.pings.map(({ id }) => id)).toEqual([milk.id]);
  await phone.clock.skip(minutes(11));
  expect(reminded()).toEqual(["Milk"]);
});

test("a ping that was deleted or done right before the end doesn't remind", async () => {
  const { add, phone, reminded } = await withPings();
  const rent = await add("Rent");
  const milk = await add("Milk");
  void phone.app.pings.deletePing(rent);
  void phone.app.pings.setPingDone(milk, true);
  // Saving comes before the change in memory, so once the list shows both changes the disk has
  // them too. The kill may still come before the reminders are cancelled, which leaves that to the
  // next start.
  await phone.app.until(() => phone.app.pings.pings.every(({ done }) => done));
  await phone.kill();
  await phone.start();
  await phone.clock.skip(minutes(11));
  expect(reminded()).toEqual([]);
});
