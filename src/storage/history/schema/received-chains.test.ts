/*
 * Both tests give stored chains the earlier form, with "ck0" and without "tk", and delete the
 * step's name so that the next opening converts them. The first compares the converted chain with
 * the original; the second goes through a whole program's start.
 */
import { expect, test } from "vitest";
import { GroupChainIn } from "#crypto/groups/group-chain.ts";
import { toBase64 } from "#crypto/primitives/encoding.ts";
import { databasesIn } from "#platform/node/database.ts";
import { chainedTrio } from "#test/groups.ts";
import { history, historyKey } from "#test/history.ts";
import { idOf } from "#test/letters.ts";
import { historyNames } from "../names.ts";

test("the chains of earlier versions still find their messages, and don't open those that were read", async () => {
  const { databases, store } = await history();
  const [first, spk] = [7, 8].map((byte) => toBase64(new Uint8Array(32).fill(byte))) as [string, string];
  const chain = GroupChainIn.fromDistribution("group", "ann", { kid: "1", ck: first, spk });
  chain.consume(0);
  const { tk: _, ...stored } = chain.toJson();
  store.saveSession("gk:i:group|ann|1", JSON.stringify({ ...stored, ck0: first }));
  // Not JSON, so no "ck0" is found in it, and the step must leave the row as it is.
  store.saveSession("gk:i:group|ann|2", "{");
  store.close();
  const file = databases.open(historyNames("").main, historyKey);
  file.run("DELETE FROM schema_steps WHERE name = 'received-chains'");
  file.close();

  store.open(historyKey, 2);
  const [row = "", broken] = store.loadSessionsByPrefix("gk:i:").values();
  // Equality needs the "tk" derived from "ck0" to match the one removed above, and number 0 to be
  // still used up. The first key itself must be gone from the row.
  expect([GroupChainIn.fromJson(JSON.parse(row)), row.includes(first), broken]).toEqual([chain, false, "{"]);
});

test("an earlier version's history opens where the program opens it, with its chats and chains", async () => {
  const { a, b, gid } = await chainedTrio();
  const key = (await b.app.storeBoot.dbKeyFor()) ?? "";
  const { support } = b.platform.files;
  await b.stop();
  const file = databasesIn(support).open(historyNames("").main, key);
  const first = toBase64(new Uint8Array(32).fill(7));
  // This key isn't the one the chain began with, so the test can only tell that the group is there
  // after the start, not that its messages open.
  file.run(
    "UPDATE sessions SET state = json_set(json_remove(state, '$.tk'), '$.ck0', ?) WHERE account_id LIKE ?",
    first,
    `gk:i:${gid}|${idOf(a)}|%`,
  );
  file.run("DELETE FROM schema_steps WHERE name = 'received-chains'");
  file.close();
  await b.start();
  expect(b.app.groups.groupConvo(gid)).toBeDefined();
});
