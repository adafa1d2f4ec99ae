import { expect, test } from "vitest";
import { GroupChainIn } from "#crypto/groups/group-chain.ts";
import { toBase64 } from "#crypto/primitives/encoding.ts";
import { history, historyKey } from "#test/history.ts";
import { historyNames } from "../names.ts";

test("the chains of earlier versions still find their messages, and don't open those that were read", async () => {
  const { databases, store } = await history();
  const [first, spk] = [7, 8].map((byte) => toBase64(new Uint8Array(32).fill(byte))) as [string, string];
  const chain = GroupChainIn.fromDistribution("group", "ann", { kid: "1", ck: first, spk });
  chain.consume(0);
  const { tk: _, ...stored } = chain.toJson();
  store.saveSession("gk:i:group|ann|1", JSON.stringify({ ...stored, ck0: first }));
  store.saveSession("gk:i:group|ann|2", "{");
  store.close();
  const file = databases.open(historyNames("").main, historyKey);
  file.run("DELETE FROM schema_steps WHERE name = 'received-chains'");
  file.close();

  store.open(historyKey, 2);
  const [row = "", broken] = store.loadSessionsByPrefix("gk:i:").values();
  expect([GroupChainIn.fromJson(JSON.parse(row)), row.includes(first), broken]).toEqual([chain, false, "{"]);
});
