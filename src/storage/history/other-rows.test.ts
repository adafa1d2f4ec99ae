/*
 * Checks the rows that the history keeps beside its messages: groups, sessions, the list of calls
 * and stories. Each test begins with a fresh history, writes through the store, and reads back
 * what is left after replacing, deleting or purging.
 */
import { expect, test } from "vitest";
import { newGroup } from "#records/group.ts";
import { history } from "#test/history.ts";

test("a group comes back as it was, but for admins who aren't members", async () => {
  const { store } = await history();
  const echo = { hd: "varo", k: "key", v: "via", tp: ["a"] };
  const more = { description: "d", avatarPath: "p", ended: true, pins: ["w1"], flags: 5, echo };
  // `gone` is an admin but no member, so it is missing from what is loaded below. The first
  // upsert, with the member `old`, shows that a later one replaces the list of members instead of
  // adding to it.
  const group = newGroup("1", "Two", ["cat", "ann"], ["ann", "cat", "gone"], 7, "ann", more);
  store.upsertGroup({ ...group, members: ["old"] });
  store.upsertGroup(group);
  expect(store.loadGroups()).toEqual(new Map([["1", { ...group, admins: ["ann", "cat"] }]]));
  store.upsertContact({ id: "g:1", nickname: "Two", handle: "group:1", online: false });
  expect(store.loadConversations(false)[0]?.group?.name).toBe("Two");
  // Deleting the chat takes its group along and leaves a tombstone with the time 5.
  store.deleteContact("g:1", 5);
  expect([store.loadGroups().size, store.syncTombstones().cleared]).toEqual([0, new Map([["g:1", 5]])]);
});

test("sessions are written together or not at all", async () => {
  const { store } = await history();
  store.saveSession("ann|1", "old");
  store.saveSessions(
    new Map([
      ["ann|1", "new"],
      ["ann|1#prev", "old"],
      ["in:7", "body"],
      ["gk:o:1", "{}"],
    ]),
  );
  // The first entry is valid and comes before the one that throws. That `ann|1` still reads `new`
  // afterwards shows that the whole batch was rolled back.
  const broken = new Map<string, string | null>([
    ["ann|1", "newer"],
    ["ann|2", undefined as unknown as string],
  ]);
  expect(() => store.saveSessions(broken)).toThrow();
  expect([...store.loadSessionsByPrefix("ann|")]).toEqual([
    ["ann|1", "new"],
    ["ann|1#prev", "old"],
  ]);
  // Null in a batch deletes that session.
  store.saveSessions(new Map([["in:7", null]]));
  store.deleteSession("ann|1#prev");
  expect([...store.loadSessionsByPrefix("").keys()]).toEqual(["ann|1", "gk:o:1"]);
  expect(store.loadSession("ann|1#prev")).toBeUndefined();
});

test("the list of calls has the newest 300", async () => {
  const { store } = await history();
  const call = { peer: "ann", video: true, incoming: true, connected: false, reason: "missed", duration: 3 };
  // The times run from 0 to 300. One of the 301 calls is deleted below, so the list reaches 300
  // only if the oldest was still stored.
  const ids = Array.from({ length: 301 }, (_, ts) => store.insertCallLog({ ...call, ts }));
  store.updateCallLogReason(ids[300] ?? 0, "busy");
  store.deleteCallLogEntry(ids[299] ?? 0);
  const calls = store.loadCallLog();
  expect(calls).toHaveLength(300);
  expect(calls.slice(0, 2)).toEqual([
    { ...call, id: ids[300], ts: 300, reason: "busy" },
    { ...call, id: ids[298], ts: 298 },
  ]);
  store.clearCallLog();
  expect(store.loadCallLog()).toEqual([]);
});

test("stories keep who saw them, and leave when their time is up", async () => {
  const { store } = await history();
  const media = { blob_id: null, blob_key: null, content_type: null };
  const story = { author: "", kind: "text", body: "hi", ...media, ts: 5 };
  store.insertStory({ ...story, id: "mine", mine: 1, expires: 9 });
  store.insertStory({ ...story, id: "late", author: "ann", mine: 0, expires: 9 });
  store.insertStory({ ...story, id: "live", author: "ann", mine: 0, expires: 9, ts: 4 });
  store.setStoryViewers("mine", "Ann");
  store.setStoryReactions("mine", "{}");
  store.setStoryRepliers("mine", "Bob");
  // A story that arrives again changes nothing: `mine` keeps its expiry of 9 and those who saw it.
  store.insertStory({ ...story, id: "mine", mine: 1, expires: 1 });
  // `live` would expire at 9 like `late`, but the 10 given here carries it past the purge at 10.
  // `mine` outlasts its 9 without that, being an own story.
  store.retractStory("live", 10, [], 0);
  store.markStoryViewed("live");
  store.purgeExpiredStories(10);
  expect(store.loadStories()).toMatchObject([
    { id: "live", viewed: 1 },
    { id: "mine", expires: 9, viewers: "Ann", reactions: "{}", repliers: "Bob" },
  ]);
  // Without a new time the story goes at once, and each peer named is noted until 6 as still to be
  // told. Then `cat` is removed, and the purge at 6 drops `ann` with 5 but keeps `bob` with 6.
  store.retractStory("mine", undefined, ["bob", "cat"], 6);
  store.retractStory("mine", undefined, ["ann"], 5);
  store.removePendingStoryDel("mine", "cat");
  store.purgeStalePendingStoryDel(6);
  expect(store.loadPendingStoryDel()).toEqual([{ story_id: "mine", peer: "bob", until: 6 }]);
  expect(store.loadStories()).toHaveLength(1);
});
