/*
 * Plays a theft on a clock that the test moves itself. A laptop registers and sets a PIN, a second
 * computer comes in with the same words, and the laptop is stopped for good. The computer then
 * reports the loss, asks for new words and chooses a new PIN, in four different orders, and is
 * switched off for a while. In the end it must have both the new words and the new PIN, and a
 * third device must get into the same account with them.
 */
import { expect, test } from "vitest";
import { hours, minutes } from "#test/clock.ts";
import { phones } from "#test/phone.ts";

const [known, chosen] = ["246813", "161803"] as const;

/** Between its 4th and 7th day, a new computer may change the PIN, and the move from there still waits. */
const isOnInBetween = [4, 4];
/**
 * Eight days in a single stretch, so the computer misses the time in between. With [4, 4] it is on
 * once after 4 days and again after 8.
 */
const isOffUntilTheEnd = [8];

test.each([
  ["reports the laptop, asks for new words and chooses a new PIN", isOnInBetween],
  ["chooses a new PIN, asks for new words and reports the laptop", isOnInBetween],
  ["asks for new words, chooses a new PIN and reports the laptop", isOffUntilTheEnd],
  ["reports the laptop, chooses a new PIN and asks for new words", isOffUntilTheEnd],
])(
  "after a theft, whoever %s on a new computer gets both, also when it is off for %j days",
  {
    timeout: 120_000,
  },
  async (order, daysOff) => {
    const [laptop] = await phones(1, { registered: true });
    const { clock } = laptop;
    expect(await laptop.app.accountPin.setVelmuraPin(known)).toBeUndefined();
    await clock.jump(hours(100));
    const computer = await laptop.beside();
    // Has to be in place before the phrase is restored, since a sign-in with typed words asks for
    // the PIN.
    computer.app.accountPin.pinAsker = async () => ({ pin: known });
    const stolen = laptop.app.onboarding.recoveryPhrase.join(" ");
    expect(await computer.app.recovery.restoreFromPhrase(stolen)).toBeUndefined();
    computer.app.onboarding.completeOnboarding();
    await clock.settle();
    await laptop.stop();

    const { accountPin, devices, lost, newWords } = computer.app;
    await devices.refreshDevices();
    const words = newWords.newWordsForRotation();
    // The PIN in force. A request for new words before the choice goes out with 246813, one after
    // it with 161803.
    let pin: string = known;
    const steps = {
      report: async () => expect(await lost.reportOtherDevicesLost()).toMatchObject({ devices: 1 }),
      ask: async () => expect(await newWords.requestRotation(words, pin)).toBeUndefined(),
      choose: async () => {
        expect(await accountPin.setVelmuraPin(chosen)).toBeUndefined();
        pin = chosen;
      },
    };
    // The order comes from the title itself: "reports", "asks" and "chooses" are found in the text
    // and name the steps. A reworded title has to keep these verbs, or a step is silently left
    // out.
    for (const [step] of order.matchAll(/report|ask|choose/g)) {
      await steps[step as keyof typeof steps]();
      await clock.skip(minutes(10));
    }
    for (const days of daysOff) {
      // Stopped before the clock jumps, so that it can't act in the meantime. After the start it
      // has two minutes to catch up.
      await computer.stop();
      await clock.jump(hours(24 * days));
      await computer.start();
      await clock.skip(minutes(2));
    }

    const { app } = computer;
    expect(app.onboarding.recoveryPhrase).toEqual(words);
    expect([app.accountPin.pinSetupDue, await app.appLock.verifyAppPin(chosen)]).toEqual([false, true]);
    const another = await computer.beside();
    // A question that carries a message gets no answer, so the new PIN has to be right without
    // one.
    another.app.accountPin.pinAsker = async ({ message }) => (message ? undefined : { pin: chosen });
    expect(await another.app.recovery.restoreFromPhrase(words.join(" "))).toBeUndefined();
    expect(another.app.relayAccountId).toBe(app.relayAccountId);
  },
);
