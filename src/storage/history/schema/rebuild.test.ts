/*
 * Expects a rebuild to be refused while a second connection has the history open, and to succeed
 * once that is closed.
 */
import { expect, test } from "vitest";
import { databasesIn } from "#platform/node/database.ts";
import { emptyFolder } from "#test/folder.ts";
import { openFile } from "./opening.ts";
import { rebuild } from "./rebuild.ts";

test("a history that a backup has open isn't replaced under it", async () => {
  const databases = databasesIn(await emptyFolder());
  const key = "k".repeat(32);
  openFile(databases, "history", key, () => {}).close();
  const backup = databases.open("history", key);
  // SQLite reads the file only with a first query; from then on this connection keeps the "-wal"
  // file that rebuild looks for.
  backup.get("SELECT count(*) FROM sessions");
  expect(rebuild(databases, "history", key, () => {})).toBe(false);
  backup.close();
  expect(rebuild(databases, "history", key, () => {})).toBe(true);
});
