/*
 * Tests how `AvatarPhotos` opens, retries and forgets pictures, by counting the reads of sealed
 * files and moving a test clock. The last test looks at the exhibits in a browser window instead,
 * since only there an image really loads or fails.
 */
import { expect, test, vi } from "vitest";
import { seconds } from "#test/clock.ts";
import { phones } from "#test/phone.ts";
import { png } from "#test/pictures.ts";
import { openWindow } from "#test/window.ts";

/**
 * Never aborted, as for a view that stays open.
 */
const staying = new AbortController().signal;

async function album() {
  const [phone] = await phones(1);
  const { storage } = phone.app;
  const reads = vi.spyOn(storage, "readSealed");
  /** Gives the picture's path and its address, and what makes its key known. */
  const add = async (name: string) => {
    // The name behind the image's bytes gives each picture an address of its own.
    const picture = Buffer.concat([png(1, 1), Buffer.from(name)]);
    const { key, path } = await storage.sealAndWrite("profile", `${name}.enc`, picture);
    const address = `data:image/jpeg;base64,${picture.toString("base64")}`;
    return { path, address, know: () => storage.avatarKeys.set(`${name}.enc`, key) };
  };
  return { avatarPhotos: phone.app.avatarPhotos, clock: phone.clock, reads, add };
}

test("a picture is opened once for all who show it", async () => {
  const { avatarPhotos, reads, add } = await album();
  const { path, address, know } = await add("ada");
  know();
  // Neither call is awaited before the other starts, so the second has to join the opening under
  // way.
  const both = [avatarPhotos.addressOf(path, staying), avatarPhotos.addressOf(path, staying)];
  expect(await Promise.all(both)).toEqual([address, address]);
  expect(avatarPhotos.known(path)).toBe(address);
  expect(reads).toHaveBeenCalledTimes(1);
});

test("a picture whose key comes late is tried again, but not for ever", async () => {
  const { clock, avatarPhotos, reads, add } = await album();
  const late = await add("late");
  const lost = await add("lost");
  const left = await add("left");
  const leaving = new AbortController();
  const seen = [late, lost].map(({ path }) => avatarPhotos.addressOf(path, staying));
  const unseen = avatarPhotos.addressOf(left.path, leaving.signal);
  // By now each has been tried twice, at 0 and at 400 ms.
  await clock.skip(400);
  leaving.abort();
  late.know();
  // Together 12.6 seconds, the sum of all pauses: 0 + 400 + 1200 + 3000 + 8000 ms. The late one
  // opens at its third try, the lost one uses up all five, and the one that was left stays at two.
  await clock.skip(seconds(12.2));
  expect(await Promise.all([...seen, unseen])).toEqual([late.address, undefined, undefined]);
  const triesOf = ({ path }: { path: string }) => reads.mock.calls.filter(([read]) => read === path).length;
  expect([late, lost, left].map(triesOf)).toEqual([3, 5, 2]);
});

test("the 97th picture takes the place of the first", async () => {
  const { avatarPhotos, add } = await album();
  const paths: string[] = [];
  for (let count = 0; count < 97; count++) {
    const { path, know } = await add(`p${count}`);
    know();
    paths.push(path);
    // Awaited one by one, so that they are opened in the order of `paths`. With 96 kept, the last
    // one pushes out `p0`.
    await avatarPhotos.addressOf(path, staying);
  }
  expect(paths.filter((path) => !avatarPhotos.known(path))).toEqual(paths.slice(0, 1));
});

test("pictures are seen, and a damaged one leaves its placeholder", { timeout: 120_000 }, async () => {
  const { page } = await openWindow("/kit?only=avatar");
  const photos = page.getByRole("region", { name: "AvatarPhotos" });
  // Three fits of the good picture; the damaged one shows only its placeholder, the one `svg`.
  await expect.poll(() => photos.locator("img:visible").count(), { timeout: 20_000 }).toBe(3);
  expect(await photos.locator("svg:visible").count()).toBe(1);
});
