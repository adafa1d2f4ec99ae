/*
 * Makes weighted steps out of failures and out of waiting. A cut wire, a full disk or a lock stays
 * as it is after its step, so that later steps run into it, until something heals the device.
 * `release` heals each device at the end, without which the queues couldn't empty.
 */
import { usualLimits } from "#relay/server/limits.ts";
import { seconds } from "../clock.ts";
import type { Phone } from "../phone.ts";
import type { Crowd, Device, Step, Subject } from "./world.ts";

/** What happens to the wire, the relay, the disk, the lock and the program. */
export function mishaps({ devices, dice }: Crowd): Subject {
  const step = (weight: number, words: string, happen: (phone: Phone) => unknown): Step => ({
    weight,
    async take({ phone }: Device) {
      await happen(phone);
      return words;
    },
  });
  const wait: Step = {
    weight: 6,
    async take({ phone }) {
      const time = dice.pick([1, 3, 10, 45, 70]) ?? 0;
      await phone.clock.skip(seconds(time));
      return `waits for ${time} s`;
    },
  };
  return {
    steps: [
      wait,
      step(2, "has its wire cut", ({ wire }) => wire.cut()),
      step(2, "has its wire swallow", ({ wire }) => wire.swallow()),
      step(2, "has its disk run full", ({ disk }) => disk.fill()),
      step(2, "loses the relay's next answer", ({ relay }) => relay.test.withholdReply("sealed:send")),
      step(1, "finds the relay too busy", ({ relay }) =>
        Object.assign(relay.test.limits, { envelopesPerMinute: 2 }),
      ),
      step(1, "is locked", lock),
      step(7, "is well again", recover),
      step(1, "is restarted", async (phone) => {
        phone.disk.free();
        await phone.restart();
      }),
      step(2, "is killed", async (phone) => {
        // A full disk stays full until the program is dead, and has room again before it starts.
        await phone.kill();
        phone.disk.free();
        await phone.start();
      }),
    ],
    async release() {
      for (const { phone } of devices) await recover(phone);
    },
  };
}

/**
 * Locking and the clock run side by side: if the lock waits for the relay, only the moving clock
 * can end that wait.
 */
async function lock({ app: { appLock }, clock }: Phone): Promise<void> {
  appLock.appLockEnabled = true;
  // A relay that doesn't answer is given a second.
  await Promise.all([appLock.lockNow(), clock.skip(seconds(1))]);
}

/**
 * Unlocking comes last, when wire and disk work again.
 */
async function recover({ app, disk, relay, wire }: Phone): Promise<void> {
  relay.test.limits.envelopesPerMinute = usualLimits.envelopesPerMinute;
  wire.mend();
  disk.free();
  await app.appLock.unlock();
}
