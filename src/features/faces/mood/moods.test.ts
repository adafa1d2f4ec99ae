/*
 * Follows a mood from the reaction that sets it to its end, and checks which expressions a face
 * gets. The first test sends reactions between two friends before the pack and the face have
 * arrived, then moves the clock to either side of the limit. The second calls pickFace directly,
 * with and without a face for the template's mood.
 */
import { expect, test } from "vitest";
import { minutes, seconds } from "#test/clock.ts";
import { friends } from "#test/friends.ts";
import { sendBody } from "#test/groups.ts";
import { jpegHeader } from "#test/pictures.ts";
import { publisherKey } from "#test/publisher.ts";
import { publishReactions } from "#test/reaction-pack.ts";
import { type MmFace, type MmIdentity, pickFace } from "../expressions/mm-identity.ts";
import { decodeFaceSet, encodeFaceSet } from "../rig/face-card.ts";

test("a mood shows for 15 minutes, once the face and the pack are here", async () => {
  const { a, b } = await friends({ build: { publisherKey } });
  const account = a.app.relayAccountId ?? "";
  const mood = () => b.app.faces.moods.mmMoodFor(account)?.template.id;
  const { packs } = b.app.faces;
  // noteMood passes over a reaction whose identity isn't selfIdentity, so this one sets no mood.
  await sendBody(a, b, { mid: "other", mm: { p: "faces", t: "slow_clap", i: "velmu" } });
  await sendBody(a, b, { mid: "own", mm: { p: "faces", t: "slow_clap", i: "self" } });
  await publishReactions(a.relay);
  for (const entry of await packs.mmFetchIndex()) await packs.mmGetPack(entry);
  // The pack is here but the face isn't. The mood stays noted meanwhile, which is why it can show
  // below without another reaction.
  expect(mood()).toBe(undefined);

  const set = decodeFaceSet(jpegHeader(320, 320));
  await a.app.faces.cards.setMyFaceCard(encodeFaceSet(set as NonNullable<typeof set>));
  a.app.faces.cards.maybeSendFaceCard(b.app.relayAccountId ?? "");
  await a.clock.skip(seconds(5));
  expect(mood()).toBe("slow_clap");
  // With the 5 seconds before, this makes 14 minutes and 55 seconds. The next skip makes it 15
  // minutes, and an age equal to the limit is already too old.
  await a.clock.skip(minutes(14) + seconds(50));
  expect(mood()).toBe("slow_clap");
  await a.clock.skip(seconds(5));
  expect(mood()).toBe(undefined);
  await sendBody(a, b, { mid: "plain", mm: { p: "faces", t: "wave", i: "self" } });
  expect(mood()).toBe(undefined);
});

test("a face that shows the mood by itself gets only the motion around it", () => {
  const [neutral, sad] = ["neutral", "sad"] as unknown as [MmFace, MmFace];
  const expr = [[1], [2]];
  const exprDelta = [[-0.5], [0.5]];
  const template = { expr, exprDelta, mood: "sad" } as unknown as Parameters<typeof pickFace>[1];
  // Frame 25 of two expressions is 25 % 2 = 1, the second: 0.5 from `exprDelta` where the sad face
  // is there, 2 from `expr` where the neutral one has to do.
  const pick = (faces: MmIdentity["faces"]) => pickFace({ faces, style: "photo" }, template, 25);
  expect(pick({ neutral, sad })).toEqual({ face: sad, expr: [0.5] });
  expect(pick({ neutral })).toEqual({ face: neutral, expr: [2] });
});
