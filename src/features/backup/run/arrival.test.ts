import { expect, test } from "vitest";
import { hours, minutes } from "#test/clock.ts";
import { phones } from "#test/phone.ts";
import { inItsTime } from "#test/servers/destination-promises.ts";
import { serve } from "#test/servers/server.ts";
import { usualPlan } from "../schedule/backup-plan.ts";

/** A WebDAV server that keeps only so much of a file, and tells another size than it has. */
async function carelessServer({ keeps, tells }: { keeps: number; tells: number }) {
  const files = new Map<string, Buffer>();
  const { url } = await serve(async (request, response) => {
    const { headers, method = "", url: path = "" } = request;
    const body = Buffer.concat(await request.toArray());
    if (method === "PUT") files.set(path, body.subarray(0, keeps));
    if (method === "MOVE")
      files.set(new URL(headers.destination as string).pathname, files.get(path) ?? body);
    if (method === "MOVE" || method === "DELETE") files.delete(path);
    const list = Array.from(files, ([name, { length }]) => {
      const size = length && length + tells;
      return `<response><href>${name}</href><getcontentlength>${size}</getcontentlength></response>`;
    });
    if (method === "GET") response.end(files.get(path));
    else
      response
        .writeHead(method === "PROPFIND" ? 207 : 201)
        .end(`<multistatus>${list.join("")}</multistatus>`);
  });
  return { files, url };
}

test.each([
  ["tells other sizes keeps", { keeps: Infinity, tells: 28 }, true, 1],
  ["cuts files short keeps no part of", { keeps: 100, tells: 0 }, false, 0],
  ["leaves empty files hasn't got", { keeps: 0, tells: 0 }, false, 1],
])("a server that %s a backup", async (_, how, arrives, left) => {
  const [phone] = await phones(1, { registered: true });
  const { files, url } = await carelessServer(how);
  const { places, run } = phone.app.backups;
  const { id } = await places.addBackupPlace("webdav", { url, user: "u" }, "pw");
  expect(await inItsTime(phone, run.backupNow())).toBe(arrives);
  expect([places.isFailing(id), files.size]).toEqual([!arrives, left]);
});

test("a place that keeps no backup is sent one twice, and then waits for the planned hour", async () => {
  const [{ app, clock, log, relay }] = await phones(1, { registered: true });
  relay.cloud.store.run(
    "CREATE TRIGGER lose AFTER UPDATE ON backups WHEN NEW.whole BEGIN DELETE FROM backups; END",
  );
  const { places, schedule } = app.backups;
  await places.addBackupPlace("cloud", { region: "eu" });
  await schedule.setBackupPlan({ ...usualPlan, freq: "weekly" });
  const sent = () => log.filter((line) => line.includes("[backup] place_fail")).length;
  await clock.skip(minutes(1));
  const next = () => (schedule.nextBackupAt ?? 0) - clock.now();
  await clock.skip(hours(5));
  expect([sent(), next() > hours(1)]).toEqual([2, true]);
  await clock.jump(next());
  await clock.skip(hours(5));
  expect(sent()).toBe(4);
});
