/*
 * Runs backups against places that lie about what they hold, to check that a backup counts as
 * arrived only when it is there. The WebDAV server below keeps its files in memory and can cut
 * them, misstate their sizes or run full, and the last test uses a cloud place that loses what it
 * is sent. The results of `backupNow` are compared with what is left at the place and with the
 * failures in the log.
 */
import { expect, test } from "vitest";
import { hours, minutes } from "#test/clock.ts";
import { phones } from "#test/phone.ts";
import { inItsTime } from "#test/servers/destination-promises.ts";
import { serve } from "#test/servers/server.ts";
import { usualPlan } from "../schedule/backup-plan.ts";

/** A WebDAV server that keeps only so much of a file, tells another size than it has, and doesn't say why it can't hold more. */
async function carelessServer({
  holds = Infinity,
  keeps = Infinity,
  tells = 0,
}: {
  holds?: number;
  keeps?: number;
  tells?: number;
}) {
  const files = new Map<string, Buffer>();
  const { url } = await serve(async (request, response) => {
    const { headers, method = "", url: path = "" } = request;
    const body = Buffer.concat(await request.toArray());
    // The room is worked out before the new file is stored. With 450000 held at most and 400000 in
    // use, a body of 150000 bytes is cut to 50000 and answered with 500.
    const room = holds - [...files.values()].reduce((sum, { length }) => sum + length, 0);
    // A file cut by `keeps` gets no error: of 5000 bytes, 100 are kept and the answer is still
    // 201.
    if (method === "PUT") files.set(path, body.subarray(0, Math.min(keeps, room)));
    // The file is stored under its new name before the old one is deleted below. The other way
    // round, its bytes would be lost.
    if (method === "MOVE")
      files.set(new URL(headers.destination as string).pathname, files.get(path) ?? body);
    if (method === "MOVE" || method === "DELETE") files.delete(path);
    const list = Array.from(files, ([name, { length }]) => {
      // An empty file is told as 0 whatever `tells` says, while 100 bytes are told as 128 when
      // `tells` is 28.
      const size = length && length + tells;
      return `<response><href>${name}</href><getcontentlength>${size}</getcontentlength></response>`;
    });
    const statuses: Record<string, number> = { PROPFIND: 207, DELETE: 204 };
    if (method === "GET") response.end(files.get(path));
    else
      response
        .writeHead(body.length > room ? 500 : (statuses[method] ?? 201))
        .end(`<multistatus>${list.join("")}</multistatus>`);
  });
  return { files, url };
}

test.each([
  ["tells other sizes keeps", { tells: 28 }, true, 1],
  ["cuts files short keeps no part of", { keeps: 100 }, false, 0],
  ["leaves empty files hasn't got", { keeps: 0 }, false, 1],
])("a server that %s a backup", async (_, how, arrives, left) => {
  const [phone] = await phones(1, { registered: true });
  const { files, url } = await carelessServer(how);
  const { places, run } = phone.app.backups;
  const { id } = await places.addBackupPlace("webdav", { url, user: "u" }, "pw");
  expect(await inItsTime(phone, run.backupNow())).toBe(arrives);
  // A size that is 28 off makes `isWhole` fetch the file and find it complete. A file cut to 100
  // bytes is fetched too, found short and deleted, so 0 are left.
  expect([places.isFailing(id), files.size]).toEqual([!arrives, left]);
});

test("a server that is full and only calls it an error has a new backup each month", async () => {
  const [phone] = await phones(1, { registered: true });
  const { url } = await carelessServer({ holds: 450_000 });
  const { places, run } = phone.app.backups;
  const place = await places.addBackupPlace("webdav", { url, user: "u" }, "pw");
  const destination = await places.destinationOf(place);
  const kept: number[] = [];
  for (let month = 0; month < 5; month++) {
    await phone.clock.jump(hours(31 * 24));
    expect(await inItsTime(phone, run.backupNow())).toBe(true);
    kept.push((await destination.list()).length);
  }
  // Three fit. From the fourth month on each run still succeeds, so an older one has to make room.
  expect(kept).toEqual([1, 2, 3, 3, 3]);
});

test("a place that keeps no backup is sent one twice, and then waits for the planned hour", async () => {
  const [{ app, clock, log, relay }] = await phones(1, { registered: true });
  relay.cloud.store.run(
    "CREATE TRIGGER lose AFTER UPDATE ON backups WHEN NEW.whole BEGIN DELETE FROM backups; END",
  );
  const { places, schedule } = app.backups;
  // The trigger empties the table once a backup is marked whole, so an upload seems to succeed and
  // the list then shows nothing.
  await places.addBackupPlace("cloud", { region: "eu" });
  await schedule.setBackupPlan({ ...usualPlan, freq: "weekly" });
  const sent = () => log.filter((line) => line.includes("[backup] place_fail")).length;
  await clock.skip(minutes(1));
  const next = () => (schedule.nextBackupAt ?? 0) - clock.now();
  await clock.skip(hours(5));
  // Two failures within five hours, and the next run is more than an hour off, so there is no
  // hourly retry.
  expect([sent(), next() > hours(1)]).toEqual([2, true]);
  await clock.jump(next());
  await clock.skip(hours(5));
  // The planned hour brings two more tries, 2 + 2 = 4.
  expect(sent()).toBe(4);
});
