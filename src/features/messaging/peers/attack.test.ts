import { expect, test } from "vitest";
import { hours, minutes } from "#test/clock.ts";
import { chatOf, friends, say, storedAt } from "#test/friends.ts";
import { chainedTrio, sayIn, textsAt, noticesAt } from "#test/groups.ts";
import type { Phone } from "#test/phone.ts";

const pin = "246813";
async function ready({ app, clock }: Phone) {
  expect(await app.accountPin.setVelmuraPin(pin)).toBeUndefined();
  await clock.jump(hours(73));
  await app.devices.refreshDevices();
}
async function ask({ app }: Phone) {
  expect(await app.newWords.requestRotation(app.newWords.newWordsForRotation(), pin)).toBeUndefined();
}
const texts = async (p: Phone, o: Phone) => (await storedAt(p, o)).map(({ text, system }) => (system ? `* ${text}` : text));
const odd = (p: Phone, name: string) => {
  const l = p.log.filter((x) => x.includes("12-31T") || x.includes("-01-0"));
  console.log(name, l.slice(0,60).join("\n"));
};

test.skip("group", { timeout: 200_000 }, async () => {
  const { a, b, c, gid } = await chainedTrio();
  await ready(a);
  await ask(a);
  await sayIn(b, gid, "b waits");
  await a.clock.jump(hours(24.1));
  await a.clock.skip(minutes(2));
  await sayIn(b, gid, "b after");
  await sayIn(a, gid, "a after");
  await a.clock.skip(minutes(5));
  await sayIn(c, gid, "c after");
  await sayIn(a, gid, "a again");
  await a.clock.skip(minutes(10));
  odd(b, "b"); odd(a, "a");
  for (const p of [a, b, c]) expect.soft((await textsAt(p, gid)).toSorted()).toEqual(["a after", "a again", "b after", "b waits", "c after"]);
  console.log(await noticesAt(b, gid));
});

test.skip("offline", { timeout: 200_000 }, async () => {
  const { a, b } = await friends();
  const b2 = await b.another();
  await say(a, b, "one");
  await say(b, a, "two");
  await ready(a);
  await ask(a);
  const toB = chatOf(a, b);
  const toA = chatOf(b2, a);
  await b.stop();
  await a.app.outgoing.sendMessage(toB, "three");
  await a.clock.jump(hours(24.1));
  await a.clock.skip(minutes(5));
  await a.app.outgoing.sendMessage(toB, "four");
  await a.clock.settle();
  await b.start();
  const sent = b.app.outgoing.sendMessage(chatOf(b, a), "five");
  await sent;
  await a.clock.skip(minutes(10));
  await b2.app.outgoing.sendMessage(toA, "six");
  await a.clock.skip(minutes(10));
  odd(b, "b"); odd(b2, "b2"); odd(a, "a");
  const all = ["one", "two", "three", "four", "five", "six"].toSorted();
  for (const [p, o] of [[a, b], [b, a], [b2, a]] as const) {
    const t = await texts(p, o);
    console.log(t);
    expect.soft(t.filter((x) => !x.startsWith("*")).toSorted()).toEqual(all);
  }
});

test("commit", { timeout: 200_000 }, async () => {
  const { a, b } = await friends();
  await say(a, b, "one");
  await say(b, a, "two");
  await ready(a);
  await ask(a);
  await a.clock.jump(hours(23.98));
  const all = ["one", "two"];
  for (let i = 0; i < 12; i++) {
    all.push(`a${i}`, `b${i}`);
    void a.app.outgoing.sendMessage(chatOf(a, b), `a${i}`);
    void b.app.outgoing.sendMessage(chatOf(b, a), `b${i}`);
    await a.clock.skip(15_000);
  }
  await a.clock.skip(minutes(20));
  odd(b, "b"); odd(a, "a");
  for (const [p, o] of [[a, b], [b, a]] as const) {
    const t = await texts(p, o);
    console.log(t);
    expect.soft(t.filter((x) => !x.startsWith("*")).toSorted()).toEqual(all.toSorted());
  }
});

test.skip("kill", { timeout: 200_000 }, async () => {
  const { a, b } = await friends();
  await say(a, b, "one");
  await say(b, a, "two");
  await ready(a);
  await ask(a);
  const { rows } = b.app;
  const saved = rows.saved.bind(rows);
  let done = false;
  const toB = chatOf(a, b);
  const killed = new Promise<void>((resolve, reject) => {
    rows.saved = async () => {
      await saved();
      if (!done && rows.peerRotations.get(a.app.relayAccountId ?? "")) {
        done = true;
        b.kill().then(resolve, reject);
        await new Promise(() => {});
      }
    };
  });
  await a.clock.jump(hours(24.1));
  await Promise.all([killed, a.clock.skip(minutes(5))]);
  await a.app.outgoing.sendMessage(toB, "three");
  await a.clock.settle();
  await b.start();
  await say(b, a, "four");
  await a.clock.skip(minutes(10));
  await say(a, b, "five");
  await a.clock.skip(minutes(10));
  odd(b, "b"); odd(a, "a");
  for (const [p, o] of [[a, b], [b, a]] as const) {
    const t = await texts(p, o);
    console.log(t);
    expect.soft(t.filter((x) => !x.startsWith("*")).toSorted()).toEqual(["one", "two", "three", "four", "five"].toSorted());
  }
});
