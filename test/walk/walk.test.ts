/*
 * Takes random walks through several small worlds and checks that nothing accepted is lost or
 * doubled. Each entry of `walks` builds a world and the subjects that act in it, which share its
 * dice. The test puts their steps into one list, lets random devices take random ones, then
 * releases what is held back, waits, and gathers the faults of the subjects along with what is
 * left in the queues.
 */
import { expect, test } from "vitest";
import { minutes } from "../clock.ts";
import { asking, payRequests, polls, textsForLater } from "./asking.ts";
import { chatting } from "./chatting.ts";
import { groupChatting, newGroupWorld } from "./group-chatting.ts";
import { mishaps } from "./mishaps.ts";
import { keepLogs, seeds } from "./seeds.ts";
import { sharing } from "./sharing.ts";
import { type Crowd, chatAt, type Device, newWorld, type Subject } from "./world.ts";

/** A feature adds a file with its steps, and its name to one of these. */
const walks: Record<string, (seed: number) => Promise<[Crowd, ...Subject[]]>> = {
  async "two accounts"(seed) {
    const world = await newWorld(seed);
    return [world, mishaps(world), chatting(world)];
  },
  async "a group"(seed) {
    const world = await newGroupWorld(seed);
    return [world, mishaps(world), groupChatting(world)];
  },
  async "files and questions between two accounts"(seed) {
    const world = await newWorld(seed);
    // Gives the tablet a chat with Bob from the start; `sharing` passes over a device for which
    // `chatAt` finds none.
    await world.tablet.phone.app.contacts.addContact("", "", world.tablet.peer);
    const questions = asking(world, chatAt, [payRequests, textsForLater]);
    return [world, mishaps(world), sharing(world, chatAt), questions];
  },
  async "files and polls in a group"(seed) {
    const world = await newGroupWorld(seed);
    const groupAt = ({ phone }: Device) => phone.app.groups.groupConvo(world.gid);
    return [world, mishaps(world), sharing(world, groupAt), asking(world, groupAt, [polls])];
  },
};

/**
 * Counts the steps that applied. A turn that gave undefined isn't noted and doesn't bring the end
 * nearer.
 */
const length = 70;

test.for(
  Object.entries(walks).flatMap(([name, begin]) => seeds("12-14").map((seed) => ({ name, begin, seed }))),
)(
  "whatever fails on the way, all that was accepted arrives once and every queue ends empty: $name, seed $seed",
  { timeout: minutes(5) },
  async ({ begin, seed }, { onTestFailed }) => {
    const [{ devices, dice }, ...all] = await begin(seed);
    const { clock } = (devices[0] as Device).phone;
    // A step stands in the list as often as its weight says, so one of weight 6 is drawn three
    // times as often as one of weight 2.
    const steps = all.flatMap((subject) =>
      subject.steps.flatMap((step) => Array.from({ length: step.weight }, () => step)),
    );
    const taken: string[] = [];
    const report = () => `seed ${seed}, after these steps:\n${taken.join("\n")}\n`;
    onTestFailed(() => keepLogs(`walk-${seed}`, devices));
    try {
      while (taken.length < length) {
        const device = dice.pick(devices) as Device;
        const done = await dice.pick(steps)?.take(device);
        if (done) taken.push(`${device.name} ${done}`);
        // Otherwise the next step falls into the middle of what this one began.
        if (dice.below(2) === 0) await clock.settle();
      }
      // One after the other, with `mishaps` first: wires and disks work again before a group lets
      // go of what it held.
      for (const { release } of all) await release?.();
      // Time for the devices to send and fetch what is still waiting, before anything is counted.
      await clock.skip(minutes(6));
    } catch (cause) {
      // Keeps the error as the cause and puts the steps in front, without which the seed alone
      // would have to tell the story.
      throw new Error(report(), { cause });
    }
    const faults = await Promise.all([
      ...all.map((subject) => subject.faults?.() ?? []),
      ...devices.map(leftOver),
    ]);
    expect(faults.flat(), report()).toEqual([]);
  },
);

/**
 * Looks at what the device still has to send and at what the relay still holds for it. An entry
 * left in either is a fault, even if the chats look right.
 */
async function leftOver({ name, account, phone: { app, relay } }: Device): Promise<string[]> {
  const queues = {
    outbox: await app.messageStore.loadOutbox(),
    letters: await app.messageStore.loadLetters(),
    "queue at the relay": relay.envelopes.waiting(account, app.devices.deviceId ?? "", 0, 100),
  };
  return Object.entries(queues).flatMap(([queue, { length }]) =>
    length > 0 ? `${name} has ${length} in its ${queue}` : [],
  );
}
