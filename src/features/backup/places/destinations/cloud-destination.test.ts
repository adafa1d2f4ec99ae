/*
 * Runs CloudDestination through the promises shared by destinations, against the phone's own
 * relay, and then through failures. But for the one about a file that has gone, the later tests
 * use a scripted server that picks its answer by the last word of the path. It writes that word
 * into `asked`, so a test can check the order of the requests as well as the outcome. Waits run on
 * the phone's clock, which the tests move forward.
 */
import { expect, test } from "vitest";
import { backupCloudOf, type DiallerTable } from "#build";
import { minutes, seconds } from "#test/clock.ts";
import { type Phone, phones } from "#test/phone.ts";
import { archive, inItsTime, keepsItsPromises } from "#test/servers/destination-promises.ts";
import { serve, servePublic } from "#test/servers/server.ts";
import { Wire } from "#test/wire.ts";
import { CloudDestination } from "./cloud-destination.ts";

const backup = "velmura-backup-20260105093000-1a2b3c4d.velmura";
/**
 * One seed for all the destinations here, so a new one has the same keys and finds what an earlier
 * one stored.
 */
const seed = new Uint8Array(32).fill(3);

keepsItsPromises("Velmura's own cloud", async () => {
  const [phone] = await phones(1);
  const base = backupCloudOf(phone.program.build, "in");
  return {
    phone,
    destination: () => new CloudDestination(phone.platform, base, seed),
    // Only whole backups count as stored, so an upload that was cut halfway must not show up here.
    stored: async () => phone.relay.cloud.store.all("SELECT name FROM backups WHERE whole"),
    cut: () => phone.wire.cut(),
    mend: () => phone.wire.mend(),
  };
});

/** A cloud that answers as the test says, by the last word of the path. */
async function scripted(phone: Phone, answers: Record<string, (() => [number, object?]) | undefined>) {
  const asked: string[] = [];
  const { url } = await serve((request, response) => {
    const word = request.url?.split("/").at(-1) ?? "";
    asked.push(word);
    // A word without a script gets status 200 and an empty object, so a test names only the
    // answers it cares about.
    const [status, body = {}] = answers[word]?.() ?? [200];
    request.resume().once("end", () => {
      response.writeHead(status, word.startsWith("link") ? { etag: '"t"' } : {}).end(JSON.stringify(body));
    });
  });
  const cloud = new CloudDestination(phone.platform, `${url}/`, seed);
  return { asked, cloud, port: Number(new URL(url).port) };
}

/**
 * Two parts of at most 4 bytes: a file of 6 bytes would go as 4 and 2. The links are relative, so
 * the destination resolves them against the scripted server's address.
 */
const oneUpload = {
  start: (): [number, object] => [200, { upload_id: "u", part_size: 4, parts: 2 }],
  parts: (): [number, object] => [200, { parts: [1, 2].map((n) => ({ n, url: `link${n}` })) }],
};

test("a part that fails is sent again, and an upload that can't go on is given up", async () => {
  const [phone] = await phones(1);
  const { path } = await archive(phone, 6);
  // The first two tries of link1 get a 500 and the third a 200, which is the last try #putPart
  // has. That is why link1 stands three times in the list below.
  let failures = 2;
  const busy = await scripted(phone, { ...oneUpload, link1: () => [failures-- > 0 ? 500 : 200] });
  await inItsTime(phone, busy.cloud.upload(path, backup));
  expect(busy.asked).toEqual(["start", "parts", "link1", "link1", "link1", "link2", "done"]);

  const cases = [
    [{ link2: () => [500] }, "network", "kept failing (status 500). It is tried again later."],
    [{ link1: () => [403] }, "network", "refused an upload link"],
    [{ link1: () => [507] }, "space", "no room"],
    [{ parts: () => [200, {}] }, "network", "gave no upload links."],
    [{ parts: () => [200, { parts: [{ n: 2, url: "link2" }] }] }, "network", "gave no upload links."],
    [{ done: () => [409, { error: "chain_full" }] }, "chain", "This backup chain is full"],
  ] as const;
  // Each case replaces one answer of the upload that works. Whatever step fails, the last request
  // has to be the abort, or the cloud would keep room for an upload that nobody finishes.
  for (const [how, code, message] of cases) {
    const { asked, cloud } = await scripted(phone, { ...oneUpload, ...how } as typeof oneUpload);
    const failed = cloud.upload(path, backup).catch((error) => error);
    expect(await inItsTime(phone, failed)).toMatchObject({ code, message: expect.stringContaining(message) });
    expect(asked.at(-1)).toBe("abort");
  }
});

test("an upload goes on once a computer that had no network for a while has one again", async () => {
  // Empty at first, so the host has no address. The test fills this same object in while the
  // upload is under way.
  const dialler: Record<string, DiallerTable[string]> = {};
  const [phone] = await phones(1, { build: { dialler } });
  const { path } = await archive(phone, 6);
  const host = "cloud.velmura.invalid";
  const parts = [1, 2].map((n) => ({ n, url: `https://${host}/link${n}` }));
  const { asked, cloud } = await scripted(phone, { ...oneUpload, parts: () => [200, { parts }] });
  const there = await servePublic((request, response) => {
    asked.push(request.url ?? "");
    request.resume().once("end", () => response.writeHead(200, { etag: '"t"' }).end());
  }, host);
  const sending = cloud.upload(path, backup);
  await phone.clock.skip(seconds(20));
  // On a train, there is a network that leads nowhere.
  const nowhere = new Wire(there.url);
  nowhere.swallow();
  dialler[host] = { address: "127.0.0.1", port: Number(new URL(await nowhere.url()).port) };
  // With the 20 seconds before, this stays under the five minutes that one try waits for a
  // network.
  await phone.clock.skip(minutes(3));
  Object.assign(dialler, there.dialler);
  await inItsTime(phone, sending);
  // Each link is asked for once: the time offline used up none of the three tries. The slash is
  // there because this server writes down the whole path.
  expect(asked).toEqual(["start", "parts", "/link1", "/link2", "done"]);
});

test("a file that has gone is not sent as an empty backup", async () => {
  const [phone] = await phones(1);
  const cloud = new CloudDestination(phone.platform, backupCloudOf(phone.program.build, "eu"), seed);
  const { path } = await archive(phone, 6);
  await phone.platform.files.remove(path);
  await expect(cloud.upload(path, backup)).rejects.toMatchObject({ code: "missing" });
  expect(await cloud.list()).toEqual([]);
});

test("each refusal has its own words, and a damaged answer is an empty one", async () => {
  const [phone] = await phones(1);
  const cases = [
    [[401, { error: "stale" }], "network", "clock is off"],
    [[401], "auth", "did not accept this device’s key"],
    [[404], "not_found", "no longer on"],
    [[409, { error: "exists" }], "refused", "(409)"],
    [[500], "network", "(500)"],
    [[413, { error: "too_large" }], "too_large", "Messages only"],
    [[429], "network", "slow down"],
    [[507, { error: "no_room" }], "space", "Messages only"],
  ] as const;
  for (const [answer, code, message] of cases) {
    const { cloud } = await scripted(phone, { list: () => [...answer] as [number, object?] });
    await expect(cloud.check()).rejects.toMatchObject({ code, message: expect.stringContaining(message) });
  }
  // The list is valid JSON but not an object. The profile has no script and gets an empty object,
  // so its data is missing.
  const { cloud } = await scripted(phone, { list: () => [200, ["x"]] });
  expect([await cloud.list(), await cloud.keepsChains(), await cloud.getProfile()]).toEqual([
    [],
    false,
    undefined,
  ]);
});
