/*
 * Runs KeptSessions against a history that can be closed and opened, with sessions between two
 * generated identities. One instance stores a session, a second begins another while the history
 * is closed, and fresh ones read back what reached the disk. The second half builds on the rows
 * and memory that the first leaves.
 */
import { expect, test } from "vitest";
import { VelmuraIdentity } from "#crypto/identity/identity.ts";
import { fromUtf8, utf8 } from "#crypto/primitives/encoding.ts";
import { Envelope } from "#crypto/sessions/envelope.ts";
import { initiate, respond } from "#crypto/sessions/session-start.ts";
import { history, historyKey } from "#test/history.ts";
import { KeptSessions } from "./kept-sessions.ts";

test("a session that is begun while the history is closed doesn't cost the one that is in there", async () => {
  const me = VelmuraIdentity.generate();
  const peer = VelmuraIdentity.generate();
  const begin = () => initiate(me, { identity: peer.identityPub, signed: peer.signedPreKeyPub() }, 0);
  const { store } = await history();
  const remote = {
    loadSession: async (row: string) => store.loadSession(row),
    saveSessions: async (changes: ReadonlyMap<string, string | null>) => store.saveSessions(changes),
    wasAnswered: async () => false,
  };
  const old = await begin();
  const theirs = await respond(peer, Envelope.read(old.encrypt(utf8("hello"))));
  await new KeptSessions(remote).keep("peer", { live: old });
  const late = Envelope.read(theirs.session.encrypt(utf8("late")));

  store.close();
  const kept = new KeptSessions(remote);
  expect(await kept.session("peer")).toBeUndefined();
  const early = await begin();
  await kept.keep("peer", { live: early });
  store.open(historyKey, 0);
  // The address is still marked unwritten, so session() calls keep() again. Now #replaced() finds
  // old in the store with another start, and it becomes the previous one instead of being
  // overwritten.
  expect(await kept.session("peer")).toBe(early);
  expect(fromUtf8((await kept.prevSession("peer"))?.decrypt(late) ?? utf8(""))).toBe("late");
  expect((await new KeptSessions(remote).session("peer"))?.start).toBe(early.start);

  // What only went on meanwhile is no other session.
  store.close();
  early.encrypt(utf8("1"));
  await kept.keep("peer", { live: early });
  kept.forget();
  store.open(historyKey, 0);
  // Nor does it count as written because something else is.
  await kept.keep("peer", { trial: await begin() });
  // This would drop early if the trial's write had cleared its mark, and toBe would then meet
  // another object, read from the disk.
  kept.forget();
  expect(await kept.session("peer")).toBe(early);
  expect((await new KeptSessions(remote).prevSession("peer"))?.start).toBe(old.start);
});
