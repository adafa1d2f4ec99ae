/*
 * Checks the post menu and the like action against several phones that share one public feed. The
 * first test makes sure that choices built upon toggles don't undo an earlier one, the second
 * which entries each viewer gets for the same card.
 */
import { expect, test } from "vitest";
import { VoiceRef } from "#records/zidure/public-post.ts";
import { profileOf, publicPhones } from "#test/zidure/public-phones.ts";
import { Place } from "#ui/over/place.ts";
import { like } from "./post-deeds.ts";
import { v4PublicPostAct, v4PublicPostItems } from "./post-menu.ts";

test("a menu's choice never takes back what the user has said before", async () => {
  const [a, b] = await publicPhones("ana", "ben");
  const { id } = profileOf(a);
  await a.app.zidure.posting.postPublic(id, "Hello", { form: "clip" });
  const { feeds, inbox, v4 } = b.app.zidure;
  const [card] = (await feeds.wavesFeed("clip")).cards;
  if (!card) throw new Error("there is no post");
  const here = new Place(b.app);
  const isDisliked = () => v4.isDisliked(id, card.post.id);

  // Set beforehand, so that "not" meets a dislike that is already there. A plain toggle would
  // clear it.
  await v4.toggleDislike(id, card.post.id);
  await v4PublicPostAct(here, card, "not");
  expect([isDisliked(), v4.notInteresting.has(id)]).toEqual([true, true]);
  // Muted first as well: blocking must leave the mute as it is.
  v4.toggleMuteHandle(id);
  await v4PublicPostAct(here, card, "block");
  expect([v4.mutedHandles.has(id), inbox.blockedEchoKeys.get(card.echo.conductor)]).toEqual([true, "@ana"]);

  // The like replaces the dislike, and the card itself shows it: `liked` is true and `amp` has
  // gone to 1.
  await like.run(here, card, card);
  expect([isDisliked(), card.post.liked, card.post.amp]).toEqual([false, true, 1]);
});

test("a menu offers what can be done with one's own post, and with that of another", async () => {
  const [a, b, c] = await publicPhones("ana", "ben", "");
  await a.app.zidure.posting.postPublic(profileOf(a).id, "Hello", { form: "clip" });
  const [card] = (await b.app.zidure.feeds.wavesFeed("clip")).cards;
  if (!card) throw new Error("there is no post");
  // The card stays the same for everyone, so a difference in the entries comes from the app of
  // whoever looks.
  const offered = ({ app }: typeof a) => v4PublicPostItems(app, card).map(({ value }) => value);
  expect(offered(a)).toEqual(["link", "save", "counts", "delete"]);
  expect(offered(b)).toEqual(["link", "save", "not", "mute", "block", "report"]);
  // Whoever replies there isn't the owner, whom it must not hit.
  const post = { ...card.post, parent: card.post.id, voice: VoiceRef.of(profileOf(b)) };
  const reply = v4PublicPostItems(c.app, { ...card, post }).map(({ value }) => value);
  expect(reply).toEqual(["link", "save", "not", "report"]);
});
