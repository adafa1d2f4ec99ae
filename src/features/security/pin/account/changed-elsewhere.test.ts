import { expect, test } from "vitest";
import { layersOf } from "#app/window/layer-rules.ts";
import { hours, minutes, seconds } from "#test/clock.ts";
import { chatOf, friends, storedAt } from "#test/friends.ts";
import { linkedTo } from "#test/linked.ts";
import { PinSetup } from "./pin-setup.ts";

const [former, next] = ["314159", "271828"];

/** Somebody who has parted from the user still has a computer that is linked to the account, and knows its PIN. */
async function parted() {
  const { a: friend, atA, b: user } = await friends();
  await user.app.accountPin.setVelmuraPin(former);
  const left = await linkedTo(user);
  await left.app.onboarding.markTourSeen();
  await left.app.accountPin.refreshAccountControl("resume");
  expect(await left.app.accountPin.confirmVelmuraPin(former)).toBeUndefined();
  await left.clock.skip(seconds(30));
  left.screen.allowed = true;
  const write = async (text: string) => {
    await friend.app.outgoing.sendMessage(atA, text);
    await friend.clock.skip(seconds(20));
  };
  const texts = async () =>
    (await storedAt(left, friend)).flatMap(({ mine, system, text }) => (mine || system ? [] : text));
  const asks = () => layersOf(left.app).includes("pinSetUp");
  await write("Before");
  expect([(await texts()).at(-1), left.screen.texts.join()]).toEqual([
    "Before",
    expect.stringContaining("Before"),
  ]);
  return { asks, friend, left, texts, user, write };
}

test("a linked computer gets nothing more until the user's new PIN is typed there, with or without its window", async () => {
  const { asks, left, texts, user, write } = await parted();
  const tomorrow = left.clock.now() + hours(24);
  await left.app.notices.scheduled.schedulePing({ id: "p", name: "Lawyer", action: "Call", at: tomorrow });
  expect(await user.app.accountPin.setVelmuraPin(next)).toBeUndefined();
  await write("After");
  expect([asks(), await texts()]).toEqual([true, ["Before"]]);

  left.screen.all.length = 0;
  await left.closeWindow();
  await write("Without a window");
  await left.clock.jump(hours(24));
  await left.clock.skip(minutes(1));
  expect(JSON.stringify(left.screen.all)).not.toMatch(/Without|After|Lawyer|Call/);
  expect(left.screen.texts).toContain("Pinging you to act: Open Velmura to read it");

  await left.restart();
  await left.clock.skip(minutes(1));
  expect([asks(), await texts()]).toEqual([true, ["Before"]]);
  expect(await left.app.accountPin.confirmVelmuraPin(next)).toBeUndefined();
  await left.clock.skip(minutes(1));
  expect([asks(), await texts()]).toEqual([false, ["Before", "After", "Without a window"]]);
});

test("whoever takes the line away gets past the question for a changed PIN, but neither reads nor writes what is new", async () => {
  const { asks, friend, left, texts, user, write } = await parted();
  expect(await user.app.accountPin.setVelmuraPin(next)).toBeUndefined();
  await write("After");
  for (const _ of ["once", "again"]) {
    left.wire.refuse();
    const gate = new PinSetup(left.app);
    await gate.typed("161803");
    expect(gate.mayDefer).toBe(true);
    left.app.accountPin.deferPinSetup();
    expect([asks(), await texts()]).toEqual([false, ["Before"]]);
    void left.app.outgoing.sendMessage(chatOf(left, friend), "In the user's name");
    left.wire.mend();
    await left.clock.skip(minutes(2));
    expect([asks(), await texts()]).toEqual([true, expect.not.arrayContaining(["After"])]);
    await left.restart();
    await left.clock.skip(minutes(1));
    expect(asks()).toBe(true);
  }
  expect((await storedAt(friend, user)).filter(({ mine }) => !mine)).toEqual([]);

  const { accountPin } = user.app;
  expect(await accountPin.notMe(left.app.devices.deviceId ?? "", next, "161803")).toBeUndefined();
  await left.clock.skip(minutes(31));
  expect(left.program.lostRun.lostPhase).toBe("erased");
});
