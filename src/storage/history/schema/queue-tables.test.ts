/*
 * Puts rows with the prefixes "in:", "had:" and "out:" among the sessions, next to one real
 * session, and makes the step "queue-tables" due again. The store is then opened twice, and both
 * times the same letters, placed letters and outbox are expected.
 */
import { expect, test } from "vitest";
import { newMessage } from "#records/message.ts";
import { history, historyKey, person } from "#test/history.ts";
import { historyNames } from "../names.ts";

test("what an earlier version had under way is taken over once, in its order", async () => {
  const { databases, store } = await history();
  store.upsertContact(person("c1", "ann"));
  for (const status of ["sending", "sent"] as const)
    store.insertMessage("c1", newMessage(status, true, status, 1, { status, wireId: `w-${status}` }));
  const control = (op: string) => JSON.stringify({ operation: { op, target: "w-sending" }, siblings: true });
  // As text, "10" sorts before "9", so the letters show whether the order of the rows is kept. No
  // contact has the account "gone": its react is expected to vanish, its unsend to stay, since
  // that outlives the chat.
  const rows = {
    ...{ "in:9": "first", "in:10": "second", "had:8": "1", "ann|phone": "session" },
    ...{ "out:ann|w9": control("edit"), "out:gone|w10": control("react"), "out:gone|w11": control("unsend") },
  };
  store.saveSessions(new Map(Object.entries(rows)));
  store.close();
  const file = databases.open(historyNames("").main, historyKey);
  file.run("DELETE FROM schema_steps WHERE name = 'queue-tables'");
  file.close();

  // By the second opening the step's name is stored again, so nothing may be added or doubled.
  for (const _ of ["first start", "next start"]) {
    store.open(historyKey, 2);
    expect(store.loadLetters().map(({ relayId, letter }) => [relayId, letter])).toEqual([
      ["9", "first"],
      ["10", "second"],
    ]);
    expect(store.loadPlacedLetters()).toEqual(["8"]);
    expect(store.loadOutbox()).toMatchObject([
      { kind: "message", chat: "c1", to: "ann", wire: "w-sending" },
      { kind: "control", chat: "c1", to: "ann", content: { ctl: { op: "edit" }, siblings: true } },
      { kind: "unsend", to: "gone", outlivesChat: true },
    ]);
    expect([...store.loadSessionsByPrefix("").keys()]).toEqual(["ann|phone"]);
    store.close();
  }
});
