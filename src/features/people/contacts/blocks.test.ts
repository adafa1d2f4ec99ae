import { expect, test } from "vitest";
import { phones } from "#test/phone.ts";
import { blockAudio, blockMessages, blockVideo } from "./blocks.ts";

test("somebody is blocked wholly or in part, and never both", async () => {
  const [phone] = await phones(1);
  const { blocks } = phone.app;
  const state = () => [blocks.isBlocked("x"), blocks.flagsFor("x"), blocks.blocksEverything("x")];
  await blocks.setBlockFlag("x", blockAudio | blockVideo, true);
  expect([blocks.blocksMessages("x"), blocks.blocksVideo("x")]).toEqual([false, true]);
  await blocks.reportContact("x", "Spam or scam");
  expect([...state(), blocks.blocksMessages("x")]).toEqual([true, 0, true, true]);
  await blocks.setBlockFlag("x", blockMessages, true);
  expect(state()).toEqual([false, 1, false]);
  await blocks.setBlocked("x", true);
  await blocks.setBlockFlag("x", blockMessages, false);
  expect(state()).toEqual([false, blockAudio | blockVideo, false]);
  await blocks.setBlockFlag("x", 7, true);
  await blocks.setBlocked("x", false);
  await phone.restart();
  const again = phone.app.blocks;
  expect([again.isBlocked("x"), again.blocksEverything("x")]).toEqual([false, true]);
  await again.clearAllBlocks("x");
  expect(again.flagsFor("x")).toBe(0);
});
