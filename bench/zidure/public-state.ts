import { newPhone } from "../phone.ts";
import { median, report } from "../report.ts";

const marks = 20_000;

/** A hundred changes in a row against one, with as many posts marked as seen as are kept. The goal is 3. */
export async function benchPublicState(relay: string): Promise<void> {
  const phone = await newPhone(relay);
  const { v4, v4Document } = phone.app.zidure;
  for (let post = 0; post < marks; post++)
    v4.markSeen("QxB4sU2kYt0aLm9eWc7RvA", `post-number-${post}-000000`);
  await v4Document.saved();

  async function time(changes: number): Promise<number> {
    const begin = performance.now();
    for (let change = 0; change < changes; change++) {
      v4.toggleMuteHandle(`echo${change}`);
      // As taps come: each is done before the next.
      await new Promise(setImmediate);
    }
    await v4Document.saved();
    return performance.now() - begin;
  }

  const rounds = [];
  for (let round = 0; round < 15; round++) rounds.push({ one: await time(1), many: await time(100) });
  const many = median(rounds.map((round) => round.many));
  const one = median(rounds.map((round) => round.one));
  report("changes of the public side's document", ["a hundred", many], ["one", one]);
  await phone.stop();
}
