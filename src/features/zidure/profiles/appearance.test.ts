/*
 * Plays the public look and the verification of a profile between two phones, ana's and bob's. One
 * changes something and the other loads it, so the checks cover what really arrives. The
 * operations in Appearance answer with undefined when they succeed and with a text when they are
 * refused, which is why so many checks expect undefined.
 */
import { expect, test } from "vitest";
import { zidureStaff } from "#relay/zidure/staff.ts";
import { sample } from "#test/samples.ts";
import { profileOf, publicPhones } from "#test/zidure/public-phones.ts";
import { addresses } from "../service/echo-api.ts";

test("others see the picture and the face that somebody has chosen, and nobody sets them for another", async () => {
  const [a, b] = await publicPhones("ana", "bob");
  const ana = a.app.zidure;
  const bob = b.app.zidure;
  const home = profileOf(a);
  const photo = sample("photo.jpg");
  // One byte above the limit, so it is refused before anything is sent.
  expect(await ana.appearance.setVoicePhoto(new Uint8Array(150_001))).toBe(
    "That picture is too large after resizing — try another.",
  );
  expect(await ana.appearance.setVoicePhoto(photo)).toBeUndefined();
  expect(await bob.follows.attunePublic(home)).toBeUndefined();
  // The version is part of the picture's address, and bob knows it only after attuning to the
  // profile.
  const version = bob.follows.attuned.get(home.id)?.avatar ?? "";
  expect(await bob.pictures.picture(addresses.avatar(home.id, version))).toEqual(photo);
  expect(await bob.appearance.setPublicAvatar(home.id, photo)).toBe(
    "Only the Conductor can set the picture.",
  );

  // Bob's mark and photo are seen on his posts, so he first needs one here: ana posts, he loads
  // that and replies.
  await ana.posting.postPublic(home.id, "Hello");
  const [{ id: hello } = { id: "" }] = ana.posts.of(home.id);
  await bob.posts.loadPublicPosts(home.id);
  await bob.posting.postPublic(home.id, "Hi", { parent: hello });
  // The pack has moon:7 but not cat:1.
  expect(await bob.appearance.setMyEchoAvatar(home.id, "cat:1")).toBe("That mark is not in the pack.");
  expect(await bob.appearance.setMyEchoAvatar(home.id, "moon:7")).toBeUndefined();
  expect(await bob.appearance.setMyEchoPhoto(home.id, photo)).toBeUndefined();
  await ana.posts.loadPublicPosts(home.id);
  // The reply was written before bob chose his mark and photo, and still it carries both once ana
  // loads the posts again.
  const hi = ana.posts.of(home.id).at(-1);
  expect(hi).toMatchObject({
    pav: "moon:7",
    voice: undefined,
    pph: bob.appearance.myPnPhotoIn(home.id)?.pph,
  });
  // Empty bytes remove the photo, and the version kept on bob's device goes with it.
  expect(await bob.appearance.setMyEchoPhoto(home.id, new Uint8Array())).toBeUndefined();
  expect(bob.appearance.myPnPhotoIn(home.id)).toBeUndefined();
  // Normalizing leaves nothing of "?", so this is answered without asking the relay.
  expect(await ana.appearance.setPublicTopics(home.id, ["?"])).toBe("Pick at least one topic.");
  expect(await ana.appearance.setPublicTopics(home.id, ["food", "tech"])).toBeUndefined();
  expect(ana.follows.attuned.get(home.id)?.topics).toEqual(["food", "tech"]);
});

test("a profile is verified by people, and everybody is told", async () => {
  const [a, b] = await publicPhones("ana", "bob");
  const ana = a.app.zidure;
  const bob = b.app.zidure;
  const home = profileOf(a);
  // The spaces around it show that the proof is stored trimmed.
  const page = " https://ana.example/me ";
  expect((await bob.verification.verifyAsk(home, "person", page)).err).toBe(
    "Only this profile's own device can ask.",
  );
  expect((await ana.verification.verifyAsk(home, "person", "http://ana.example")).err).toContain("https://");
  expect(await ana.verification.verifyAsk(home, "person", page)).toMatchObject({
    st: { request: { state: "pending", proof: page.trim() } },
  });
  // Staff work directly on the relay's folder, with neither app involved.
  await zidureStaff.list(a.relay.zidure.folder);
  await zidureStaff.giveMark(a.relay.zidure.folder, "ana");
  // Nothing of the pending request may be left beside the mark.
  expect(await ana.verification.verifyStatus(home)).toEqual({ st: { verified: "person" } });
  await bob.profile.voiceByHandle("ana");
  expect(bob.access.verified.of(home.id)).toBe("person");
});
