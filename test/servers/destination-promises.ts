import { setTimeout as sleep } from "node:timers/promises";
import { expect, test } from "vitest";
import { randomBytes } from "#crypto/primitives/primitives.ts";
import { BackupChain } from "#features/backup/chains/backup-chain.ts";
import type { BackupDestination, RemoteBackup } from "#features/backup/places/destination.ts";
import { permitFor } from "../backups.ts";
import { seconds } from "../clock.ts";
import type { Phone } from "../phone.ts";

/** An empty place for backups that a test has set up, as one phone reaches it. */
export interface PlaceToTry {
  readonly phone: Phone;
  /** Built anew for each use, as Velmura does. */
  readonly destination: () => BackupDestination | Promise<BackupDestination>;
  /** The names of all files in it, also of hidden ones. */
  readonly stored: () => Promise<string[]>;
  /** Puts somebody else's file beside the backups, where others may have some. */
  readonly leave?: (name: string) => Promise<void>;
  /** From now on nothing gets there or back, and what is under way fails. */
  readonly cut: () => void;
  readonly mend: () => void;
  /** It takes a file in one step, which can't be cut in the middle. */
  readonly atOnce?: boolean;
}

const older = "velmura-backup-20260105093000-1a2b3c4d.velmura";
const newer = "velmura-backup-20260105093007-1a2b3c4d.velmura";
/** As the device knows it that sends them. */
export const ownChains: ReadonlySet<string> = new Set(["1a2b3c4d"]);
const foreign = ["holiday.velmura", "notes.txt"];

/** What the places of every kind have in common. */
const promises: Record<string, (place: PlaceToTry) => Promise<void>> = {
  "gives back what it was sent, the newest first": async ({ destination, phone, stored }) => {
    const { files } = phone.platform;
    const before = await stored();
    await (await destination()).check();
    expect(await stored()).toEqual(before);
    expect(await (await destination()).list()).toEqual([]);
    const small = await archive(phone, 6);
    const large = await archive(phone, 300_001);
    const seen: number[][] = [];
    await (await destination()).upload(small.path, older);
    await (await destination()).upload(large.path, newer, (...moved) => seen.push(moved));
    expect(seen.at(-1)).toEqual([300_001, 300_001]);
    const kept = await (await destination()).list();
    expect(kept.map(({ name, size }) => [BackupChain.chainOf(name), size])).toEqual([
      ["1a2b3c4d", 300_001],
      ["1a2b3c4d", 6],
    ]);
    for (const [index, { bytes }] of [large, small].entries()) {
      const backup = kept[index] as RemoteBackup;
      const back = `${files.support}/back`;
      await (await destination()).download(backup, back, (...moved) => seen.push(moved));
      expect(Buffer.compare(await files.read(back), bytes)).toBe(0);
      expect(seen.at(-1)).toEqual([backup.size, backup.size]);
      const start = await (await destination()).readStart?.(backup, 5);
      if (start) expect([...start]).toEqual([...bytes.subarray(0, 5)]);
    }
  },

  "deletes the backup that it is told to, and no other file": async ({
    destination,
    leave,
    phone,
    stored,
  }) => {
    const { path } = await archive(phone, 6);
    for (const name of foreign) await leave?.(name);
    const others = await stored();
    for (const name of [older, newer]) await (await destination()).upload(path, name);
    const [first, second] = await (await destination()).list();
    if (!first || !second) throw new Error("two backups were sent");
    await (await destination()).delete(second, permitFor(phone, second));
    if (leave)
      for (const name of others) {
        const foreign = { name, size: 6 };
        await (await destination()).delete(foreign, permitFor(phone, foreign));
      }
    expect(await (await destination()).list()).toEqual([first]);
    await expect((await destination()).download(second, `${path}-back`)).rejects.toMatchObject({
      // Some servers don't tell a file that is missing from one that is forbidden.
      code: expect.stringMatching(/^(not_found|refused)$/),
    });
    await (await destination()).delete(first, permitFor(phone, first));
    expect(await stored()).toEqual(others);
  },

  "keeps no part of a backup that was cut off, and takes it the next time": async (place) => {
    const { destination, phone } = place;
    const { files } = phone.platform;
    // Larger than what the connections on the way hold.
    const { bytes, path } = await archive(phone, 12_000_000);
    const cutOff = async (move: (onProgress: () => void) => Promise<void>) => {
      let failure: unknown;
      if (place.atOnce) place.cut();
      const end = move(place.cut).then(
        () => ({ failed: false }),
        (error) => {
          failure = error;
          return { failed: true };
        },
      );
      const outcome = await inItsTime(phone, end);
      place.mend();
      expect(outcome).toEqual({ failed: true });
      return failure;
    };
    const sending = await destination();
    expect(await cutOff((cut) => sending.upload(path, older, cut))).toMatchObject({
      name: "BackupDestError",
      code: expect.stringMatching(/^(network|space)$/),
    });
    expect(await (await destination()).list()).toEqual([]);
    // Each backup has a name of its own.
    await (await destination()).upload(path, newer);
    expect(await place.stored()).toHaveLength(1);
    const [kept, ...more] = await (await destination()).list();
    if (!kept || more.length > 0) throw new Error("one backup was sent");
    expect(kept.size).toBe(bytes.length);
    const fetching = await destination();
    await cutOff((cut) => fetching.download(kept, `${path}-back`, cut));
    await (await destination()).download(kept, `${path}-back`);
    expect(Buffer.compare(await files.read(`${path}-back`), bytes)).toBe(0);
  },
};

/** A place that passes its check takes backups, and neither leaves anything else there. */
export async function takesWhatItPasses({
  destination,
  phone,
  stored,
}: Pick<PlaceToTry, "destination" | "phone" | "stored">): Promise<void> {
  const before = await stored();
  await inItsTime(phone, (await destination()).check());
  expect(await stored()).toEqual(before);
  const { bytes, path } = await archive(phone, 300_001);
  await inItsTime(phone, (await destination()).upload(path, newer));
  expect(await stored()).toEqual([...before, newer]);
  const [kept] = await (await destination()).list();
  expect(kept).toMatchObject({ name: newer, size: bytes.length });
}

/** Runs a kind of place through all of it, each time with a place of its own. Without a server, there is nothing to try. */
export function keepsItsPromises(kind: string, open: () => Promise<PlaceToTry | undefined>): void {
  for (const [promise, keep] of Object.entries(promises))
    test(`${kind} ${promise}`, { timeout: 120_000 }, async (context) => {
      const place = await open();
      if (!place) return context.skip();
      await keep(place);
    });
}

/** A file of the phone's, as a backup is before it is sent. */
export async function archive(
  { platform }: Phone,
  size: number,
): Promise<{ path: string; bytes: Uint8Array }> {
  const path = `${platform.files.support}/archive-${size}`;
  const piece = randomBytes(Math.min(size, 65_536));
  const bytes = new Uint8Array(size).map((_, at) => piece[at % piece.length] ?? 0);
  await platform.files.write(path, bytes);
  return { path, bytes };
}

/** Lets the phone's time pass until this is over. Servers of others aren't seen by its clock, so they get some of ours. */
export async function inItsTime<T>({ clock }: Phone, work: Promise<T>, step = seconds(1)): Promise<T> {
  let over = false;
  const done = work.finally(() => {
    over = true;
  });
  done.catch(() => {});
  while (!over) {
    await clock.skip(step);
    await sleep(10);
  }
  return done;
}
