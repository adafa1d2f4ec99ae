/*
 * Checks the search with two phones, one that looks and one whose posts are found, and the
 * matching of names without any phone. Most tests start from the same two posts, a clip and a
 * chapter that both contain "market trends", and read the results anew from the search at each
 * check. The clock is moved by hand, which is how the pause after typing comes to its end.
 */
import { expect, test } from "vitest";
import { minutes } from "#test/clock.ts";
import { profileOf, publicPhones } from "#test/zidure/public-phones.ts";
import { completionsFor, v4NameMatch } from "./name-match.ts";

async function searcher() {
  const [a, b] = await publicPhones("ana", "market");
  const { posting } = b.app.zidure;
  const post = (text: string, form: "clip" | "chapter") =>
    posting.postPublic(profileOf(b).id, text, { form });
  await post("Today's market trends", "clip");
  await post("The history of market trends", "chapter");
  const { search } = a.app.zidure;
  const found = () => search.cards.map(({ post }) => post.body);
  return { a, bea: profileOf(b), found, search, zidure: a.app.zidure };
}

test("words are searched for once the user pauses, and remembered when they ask for them", async () => {
  const { a, found, search } = await searcher();
  search.write("market trends");
  expect([found(), search.active, search.isWaiting]).toEqual([[], true, true]);
  await a.clock.skip(500);
  await a.app.until(() => !search.isWaiting);
  // Both posts are there, but a search that the pause set off isn't remembered. The submit below
  // is what puts the words into the history.
  expect([found().length, [...search.history]]).toEqual([2, []]);
  await search.submit();
  await search.setForm("chapter");
  expect([found(), [...search.history]]).toEqual([["The history of market trends"], ["market trends"]]);

  // One letter is too little for the service, and what was found before doesn't belong to it.
  search.write("m");
  await a.clock.skip(500);
  expect([found(), search.active]).toEqual([[], true]);

  a.wire.cut();
  // Nobody is told that there is nothing.
  const asked = search.searchAs("market", undefined);
  await a.clock.skip(minutes(1));
  await asked;
  expect([found(), search.error]).toEqual([[], "Could not reach the relay — try again."]);
});

test("what was searched for outlasts a start, and is in no backup", async () => {
  const [a, b] = await publicPhones("", "");
  for (const { app } of [a, b]) app.zidure.search.rememberSearch(`the doctor of ${app.slot}`);
  const [words] = a.app.zidure.search.history;
  await a.restart();
  expect([...a.app.zidure.search.history]).toEqual([words]);
  const backup = JSON.stringify(a.app.zidure.v4.toJson());
  expect(backup).not.toContain(words);
  // One from elsewhere may have it.
  await b.app.zidure.v4.merge({ ...JSON.parse(backup), search: ["cleared long ago"] });
  // The one left is this phone's own search: neither the other phone's nor the one added to the
  // backup came in.
  expect(b.app.zidure.search.history.size).toBe(1);
});

test("an answer that comes after the user has typed on is dropped, and so is everything at the lock", async () => {
  const { a, found, search } = await searcher();
  search.write("market");
  const asked = search.submit();
  // Raises the turn that the pending answer is compared with, so that answer is dropped. A hashtag
  // starts no search of its own while it is typed, which leaves the list empty.
  search.write("#market");
  await asked;
  expect([found(), search.active]).toEqual([[], false]);
  await search.searchAs("market", undefined);
  expect(found()).toHaveLength(2);
  await a.app.appLock.setAppPin("482917");
  await a.app.appLock.setAppLockEnabled(true);
  await a.app.appLock.lockNow();
  expect([search.query, found(), search.active]).toEqual(["", [], false]);
});

test("nothing is found of somebody whom the user has muted or blocked, nor what they have just deleted", async () => {
  const { a, bea, found, search, zidure } = await searcher();
  await search.searchAs("market", undefined);
  zidure.v4.toggleMuteHandle(bea.id);
  // No new search is needed: the cards stay in memory and are filtered whenever they are read, so
  // undoing the mute brings both back.
  expect(found()).toEqual([]);
  zidure.v4.toggleMuteHandle(bea.id);
  expect(found()).toHaveLength(2);
  zidure.inbox.blockEchoKey(bea.conductor, "@market");
  expect(found()).toEqual([]);

  const { id } = profileOf(a);
  expect(await zidure.posting.postPublic(id, "My market", { form: "clip" })).toBeUndefined();
  await search.searchAs("market", undefined);
  expect(found()).toEqual(["My market"]);
  await zidure.moderation.moderatePublic(id, "remove", { target: search.cards[0]?.post.id ?? "" });
  expect(found()).toEqual([]);
});

test("the last twenty searches are kept, each once", async () => {
  const { search } = await searcher();
  for (let n = 1; n <= 21; n++) search.rememberSearch(`search ${n}`);
  // After the loop, 21 down to 2 are left. The trimmed text moves from its place to the front, so
  // the count stays 20 and "search 2" is still the last.
  search.rememberSearch(" search 5 ");
  const all = [...search.history];
  expect([all.length, all.slice(0, 2), all.at(-1)]).toEqual([20, ["search 5", "search 21"], "search 2"]);
});

test.each([
  ["news", ["News"], 4],
  [":::news", ["newsroom"], 3],
  ["@news", ["daily_news"], 2],
  ["news", ["goodnews", "other"], 1],
  ["daily news", ["DailyNews"], 4],
  ["(", ["(a"], 3],
  ["news", ["new"], 0],
  ["jose", ["José"], 4],
])("how well %j fits %j", (query, names, score) => {
  expect(v4NameMatch(query, names)).toBe(score);
});

test("earlier searches are suggested first, then handles that begin so", () => {
  const voice = (handle: string) => ({ id: handle, handle, title: "", kind: "voice" }) as never;
  // The handle that only holds the word stands first here, to show that one beginning with it
  // overtakes it. "me" is left out as the user's own.
  const echoes = [voice("old_cafes"), voice("cafes"), voice("me")];
  // "Cafe" differs from what is typed only by its capital, so it isn't suggested.
  const history = ["Cafe", "Café Sol", "trains"];
  expect(completionsFor("cafe", { echoes, history, own: "me" })).toEqual([
    "Café Sol",
    "@cafes",
    "@old_cafes",
  ]);
});
