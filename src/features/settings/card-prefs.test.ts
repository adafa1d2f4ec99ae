/*
 * Checks how card preferences survive a restart, damaged values and a change made during loading,
 * by writing raw JSON into the store and reading back what CardPrefs makes of it.
 */
import { expect, test } from "vitest";
import { phones } from "#test/phone.ts";

test("cards keep their colours and actions, and what is damaged leaves the rest", async () => {
  const [phone] = await phones(1);
  // Holds a mix of good and odd values: 24 gives no colour, 3.9 counts as 3, 16777216 comes out as
  // plain black, and the unknown action "sing" is dropped.
  const stored = '{"c":{"voice":24,"pings":3.9,"links":16777216},"h":["share","sing"]}';
  await phone.app.secureStore.dataCards.save(stored);
  await phone.restart();
  const { cardPrefs } = phone.app;
  const colours = (["voice", "pings", "links"] as const).map((kind) => cardPrefs.colour(kind));
  expect(colours).toEqual([undefined, 0xff10150b, 0xff000000]);
  expect([cardPrefs.shows("share"), cardPrefs.shows("rename")]).toEqual([false, true]);

  await cardPrefs.setColour("links", undefined);
  await cardPrefs.setShows("delete", false);
  expect(await phone.app.secureStore.dataCards.read()).toBe('{"c":{"pings":3},"h":["share","delete"]}');
  // A choice that is made before the stored ones are read.
  const loading = cardPrefs.load();
  // Chosen while load is still under way. The stored "pings" colour must not come back over it, so
  // no colours are left once both are done.
  await cardPrefs.resetColours();
  await loading;
  expect(cardPrefs.colours.size).toBe(0);
});
