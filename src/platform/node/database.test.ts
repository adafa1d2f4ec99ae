/*
 * Checks on real files that opening a database keeps it private to the user and refuses a symbolic
 * link.
 */
import { chmodSync, readdirSync, statSync, symlinkSync } from "node:fs";
import { expect, test } from "vitest";
import { emptyFolder } from "#test/folder.ts";
import { databasesIn } from "./database.ts";

test.skipIf(process.platform === "win32")(
  "only the user can read a database, also one from an earlier build",
  async () => {
    const folder = await emptyFolder();
    // Read before closing, since the two files that WAL keeps beside the database go away with its
    // last connection.
    const modesWhileOpen = () => {
      const db = databasesIn(folder).open("a.db", "key");
      db.get("PRAGMA journal_mode = WAL");
      db.run("CREATE TABLE IF NOT EXISTS a (b)");
      const modes = readdirSync(folder).map((name) => statSync(`${folder}/${name}`).mode & 0o777);
      db.close();
      return modes;
    };
    expect(modesWhileOpen()).toEqual([0o600, 0o600, 0o600]);
    // Opening must narrow this mode before SQLite creates the other two, which take theirs from
    // the database.
    chmodSync(`${folder}/a.db`, 0o644);
    expect(modesWhileOpen()).toEqual([0o600, 0o600, 0o600]);
  },
);

test("a database isn't opened through a symbolic link", async () => {
  const folder = await emptyFolder();
  const elsewhere = await emptyFolder();
  // The target doesn't exist, so a file appearing there would show that SQLite had followed the
  // link.
  symlinkSync(`${elsewhere}/a.db`, `${folder}/a.db`);
  expect(() => databasesIn(folder).open("a.db", "key")).toThrow("symbolic link");
  expect(readdirSync(elsewhere)).toEqual([]);
});
