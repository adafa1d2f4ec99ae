/*
 * Checks the signatures of `SigV4` against known results, then `S3Destination` against a bucket on
 * this machine. `place` starts the bucket and a phone with a `Wire` between them, and hands out
 * the bucket's own maps. The tests prepare and inspect these directly, so what they find doesn't
 * depend on what the destination says of itself.
 */
import { createHash } from "node:crypto";
import { expect, test } from "vitest";
import { hours } from "#test/clock.ts";
import { phones } from "#test/phone.ts";
import { bucket, bucketKey } from "#test/servers/bucket.ts";
import { archive, keepsItsPromises } from "#test/servers/destination-promises.ts";
import { Wire } from "#test/wire.ts";
import { destinationFor } from "../destination-for.ts";
import { SigV4 } from "./sig-v4.ts";

const { access, secret } = bucketKey;
const backup = "velmura-backup-20260105093000-1a2b3c4d.velmura";
const sha = (data: string | Uint8Array) => createHash("sha256").update(data).digest("hex");

// As the service's own manual has them.
test.each([
  [
    { method: "GET", path: "/test.txt", headers: { range: "bytes=0-9" }, payloadHash: sha("") },
    "f0e8bdb87c964420e857bd35b5d6ed310bd44f0170aba48dd91039c6036bdb41",
  ],
  [
    { method: "GET", path: "/", query: { prefix: "J", "max-keys": "2" }, headers: {}, payloadHash: sha("") },
    "34b48302e7b5fa45bde8084f4b7868a86f0a534bc59db6670ed5711ef69dc6f7",
  ],
  [
    {
      method: "PUT",
      path: "/test$file.text",
      payloadHash: sha("Welcome to Amazon S3."),
      headers: { Date: "Fri, 24 May 2013 00:00:00 GMT", "x-amz-storage-class": " REDUCED_REDUNDANCY " },
    },
    "98ad721746da40c64f1a55b78f14c238d841ea1380cd77a1b5971af0ece108bd",
  ],
])("signs %o", (request, signature) => {
  const host = "examplebucket.s3.amazonaws.com";
  const signer = new SigV4(access, secret, "us-east-1");
  // Months count from zero, so 4 is May. The expected signatures hold only for this instant, this
  // region, this host and the pair in `bucketKey`.
  const time = Date.UTC(2013, 4, 24);
  const { authorization } = signer.sign({ ...request, headers: { ...request.headers, host }, time });
  expect(authorization).toMatch(new RegExp(`Signature=${signature}$`));
});

/**
 * The usual prefix has an umlaut, spaces and a plus sign, which go wrong when the address and the
 * signature encode them differently.
 */
async function place(prefix = "Büro + Heim/") {
  const { url, ...server } = await bucket();
  const [phone] = await phones(1);
  const wire = new Wire(url, () => phone.clock.stir());
  const s = { endpoint: await wire.url(), bucket: "backups", prefix, access };
  const destination = (given = secret) =>
    destinationFor({ id: "p1", kind: "s3", on: true, s }, { platform: phone.platform, secret: given });
  return { ...server, destination, phone, prefix, wire };
}

keepsItsPromises("a bucket", async () => {
  const { destination, hidden, objects, phone, prefix, wire } = await place();
  return {
    phone,
    destination: () => destination(),
    // Counts the hidden versions as well, so a deletion that merely hides a file doesn't pass for
    // one.
    stored: async () => [...objects.keys(), ...hidden.keys()].sort(),
    leave: async (name) => void objects.set(prefix + name, Buffer.alloc(1)),
    cut: () => wire.cut(),
    mend: () => wire.mend(),
  };
});

test("the region is that of the address where the user has left the usual one", async () => {
  const { objects, url } = await bucket({ region: "eu-central-1" });
  const host = "s3.eu-central-1.example.org";
  // Leads the made-up host name to the bucket on this machine, so that the destination sees an
  // address with a region in it.
  const dialler = { [host]: { address: "127.0.0.1", port: Number(new URL(url).port) } };
  const [{ platform }] = await phones(1, { build: { dialler } });
  const s = { endpoint: `http://${host}`, region: "us-east-1", bucket: "backups", access };
  await destinationFor({ id: "p1", kind: "s3", on: true, s }, { platform, secret }).check();
  // The file that `check` writes to try the bucket has been removed again.
  expect(objects.size).toBe(0);
});

test("what is too large for one request goes in parts, and leaves none behind when it fails", async () => {
  const { asked, destination, objects, phone, prefix, uploads } = await place("");
  // One byte more than `largestAtOnce`, the smallest size that goes in parts: four of 16 MiB and a
  // fifth of a single byte.
  const size = 64 * 1_048_576 + 1;
  const path = `${phone.platform.files.support}/large`;
  await phone.platform.files.write(path, new Uint8Array(size).fill(7));
  await destination().upload(path, backup);
  expect(objects.get(prefix + backup)?.length).toBe(size);
  expect(asked.filter((call) => call.includes("partNumber"))).toHaveLength(5);
  await expect(destination("wrong").upload(path, backup)).rejects.toMatchObject({ code: "auth" });
  expect(uploads.size).toBe(0);
});

test("an upload that was cut off days ago is ended, and no other", async () => {
  const { cutOff, destination, phone, prefix } = await place();
  const now = phone.clock.now();
  // One upload for each side of the rule: old and ours, ours but recent, old but with a name that
  // isn't a backup's. Only the first may be ended.
  cutOff.set("abandoned", { key: prefix + backup, at: now - hours(25) });
  cutOff.set("under way", { key: prefix + backup, at: now - hours(1) });
  cutOff.set("somebody else's", { key: `${prefix}film.mp4`, at: now - hours(25) });
  const { path } = await archive(phone, 6);
  await destination().upload(path, backup);
  expect([...cutOff.keys()]).toEqual(["under way", "somebody else's"]);
});
