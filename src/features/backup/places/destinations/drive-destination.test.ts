/*
 * Runs DriveDestination against a small imitation of the Drive service: first through the promises
 * shared by destinations, then through uploads that meet trouble. The imitation keeps finished
 * files and open uploads in two maps, and an upload is put among the files once all its bytes are
 * there. Requests go through a Wire, which the shared promises can cut and mend. `trouble` is
 * asked once for a chunk that comes in, so a test sets the run of failures by what it returns.
 */
import { setTimeout as sleep } from "node:timers/promises";
import { expect, test } from "vitest";
import { phones } from "#test/phone.ts";
import { keepsItsPromises } from "#test/servers/destination-promises.ts";
import { serve } from "#test/servers/server.ts";
import { Wire } from "#test/wire.ts";
import { DriveDestination } from "./drive-destination.ts";

interface Stored {
  name: string;
  content: Buffer;
}

/** As much of the service as Velmura asks. `trouble` gives the status of a chunk that isn't taken. */
async function drive(trouble: () => number | undefined = () => undefined) {
  const files = new Map<string, Stored>();
  const uploads = new Map<string, Stored>();
  let folders = 0;
  // Set only further down, as it needs the server's address. The handler reads it when an upload
  // is opened, and by then it is there.
  let wire: Wire;
  const { url } = await serve(async (request, response) => {
    const { pathname, searchParams } = new URL(request.url ?? "", "http://drive");
    const body = Buffer.concat(await request.toArray().catch(() => []));
    const say = (status: number, json: object = {}, headers = {}) =>
      response.writeHead(status, headers).end(JSON.stringify(json));
    const id = pathname.split("/")[2] ?? "";
    if (pathname.startsWith("/up/")) {
      if (request.method === "POST") {
        const upload = String(uploads.size + 1);
        uploads.set(upload, { name: JSON.parse(body.toString()).name, content: Buffer.alloc(0) });
        return say(200, {}, { location: `${await wire.url()}/up/${upload}` });
      }
      const upload = uploads.get(id) as Stored;
      const [, from, total] =
        /bytes (?:(\d+)-\d+|\*)\/(\d+)/.exec(request.headers["content-range"] ?? "") ?? [];
      const status = from && trouble();
      if (status) return say(status);
      // Cut at `from` first, so a chunk that comes again replaces its bytes instead of doubling
      // them.
      if (from) upload.content = Buffer.concat([upload.content.subarray(0, Number(from)), body]);
      const { length } = upload.content;
      // The range names the last byte, so 5 bytes of 9 are "bytes=0-4". With nothing stored there
      // is no range at all.
      if (length < Number(total)) return say(308, {}, length > 0 ? { range: `bytes=0-${length - 1}` } : {});
      files.set(`file${id}`, upload);
      return say(200, { id: `file${id}` });
    }
    if (id && request.method === "DELETE") return say(files.delete(id) ? 204 : 404);
    if (id) {
      const found = files.get(id);
      return found ? response.end(found.content) : say(404);
    }
    if (request.method === "POST") return say(200, { id: `folder'${++folders}` });
    if (searchParams.get("q")?.startsWith("name")) return say(200, { files: [] });
    const listed = Array.from(files, ([id, { content, name }]) => ({ id, name, size: `${content.length}` }));
    // One file to a page, so a second file already needs a second page.
    const at = Number(searchParams.get("pageToken"));
    return say(200, {
      files: listed.slice(at, at + 1),
      ...(at + 1 < listed.length && { nextPageToken: `${at + 1}` }),
    });
  });
  const [phone] = await phones(1);
  wire = new Wire(url, () => phone.clock.stir());
  const base = await wire.url();
  const service = {
    api: `${base}/`,
    upload: `${base}/up/`,
    headers: async () => ({ authorization: "Bearer x" }),
  };
  return { destination: () => new DriveDestination(phone.platform, service), files, phone, wire };
}

keepsItsPromises("a Drive", async () => {
  const { destination, files, phone, wire } = await drive();
  return {
    phone,
    destination,
    stored: async () => Array.from(files.values(), ({ name }) => name).sort(),
    leave: async (name) => void files.set(name, { name, content: Buffer.alloc(1) }),
    cut: () => wire.cut(),
    mend: () => wire.mend(),
  };
});

test("an upload to a Drive goes on after passing trouble, and nothing is asked before the user has signed in", async () => {
  // The first chunk fails once and is then taken, the second fails twice. After that the list is
  // empty and gives undefined, so the rest is taken.
  const troubles = [503, undefined, 503, 503];
  const { destination, files, phone } = await drive(() => troubles.shift());
  const path = `${phone.platform.files.support}/large`;
  // One byte more than a chunk, so the second chunk is a single byte.
  const content = new Uint8Array(8_388_609).fill(7);
  await phone.platform.files.write(path, content);
  const sent = destination().upload(path, "velmura-backup-20260105093000.velmura");
  // The clock doesn't see what is still on its way, and the next try may wait for it.
  const isOver = sent.then(() => true);
  while (!(await Promise.race([isOver, sleep(20)]))) await phone.clock.skip(2_000);
  expect([...files.values()].map((file) => Buffer.compare(file.content, content))).toEqual([0]);
  await expect(new DriveDestination(phone.platform).list()).rejects.toMatchObject({ code: "auth" });
});

test("an upload of which nothing stays at a Drive ends", async () => {
  // Counts the chunks. Each gets a 308 without a range, which says that nothing has arrived.
  let asked = 0;
  // Without end, the test would have none either.
  const { destination, phone } = await drive(() => (++asked < 100 ? 308 : 404));
  const path = `${phone.platform.files.support}/small`;
  await phone.platform.files.write(path, new Uint8Array(9));
  const sent = expect(destination().upload(path, "velmura-backup-20260105093000.velmura")).rejects;
  const ended = sent.toMatchObject({ code: "network" });
  // The waits are 4, 8, 16 and 32 seconds, 60 in all, and the fifth chunk without progress ends
  // the upload.
  await phone.clock.skip(120_000);
  await ended;
  expect(asked).toBeLessThan(10);
});
