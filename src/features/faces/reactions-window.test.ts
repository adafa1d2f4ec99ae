/*
 * Plays one long session between two people in a narrow window: a pack is published, fetched and
 * sent from, a friend's reaction brings in a second pack, the first is updated, and the second is
 * removed. The steps build on each other, so their order matters: the bubble sent early on is the
 * one whose pixels are sampled during the update and which is later exported as a PNG. What the
 * relay offers changes between steps, and the window learns of it through "Check again".
 */
import { expect, test } from "vitest";
import { readPictureHeader } from "#records/media/picture-header.ts";
import { inChat, inWindow } from "#test/at-home.ts";
import { goToSettings } from "#test/in-settings.ts";
import { publisherKey } from "#test/publisher.ts";
import { publishReactions } from "#test/reaction-pack.ts";
import { gone } from "#test/window.ts";

test("in a window, a pack is got from the empty tray, and a reaction is found, sent, and moves", {
  timeout: 120_000,
}, async () => {
  const { friend, page, relay } = await inChat({ width: 400, height: 800 }, { publisherKey });
  await page.getByTestId("attach-Stickers").click();
  await page.getByText("No reaction pack on this").waitFor();
  await page.getByTestId("tray-get-packs").click();
  await page.getByText("No reaction packs are published yet").waitFor();
  await publishReactions(relay);
  await page.getByRole("button", { name: "Check again" }).click();
  await page.getByTestId("pack-get-faces").click();
  await page.getByText("Faces is ready in the reaction tray").waitFor();
  await page.keyboard.press("Escape");

  const search = page.getByRole("searchbox", { name: /^Search reactions/ });
  await search.fill("clap");
  // Once the tile that doesn't match is gone, the search has taken effect, and the focus isn't set
  // on a list that is still changing.
  await gone(page.getByTestId("tray-wave"));
  await page.getByTestId("tray-slow_clap").focus();
  await page.keyboard.press("Enter");
  // Either key on the back button must return the focus to the tile that was opened. The last
  // Enter of each round opens it again, so the send button is there after the loop.
  for (const key of ["Enter", "Escape"]) {
    await page.getByRole("button", { name: "Back", exact: true }).last().press(key);
    await page.locator("[data-testid=tray-slow_clap]:focus").waitFor();
    await page.keyboard.press("Enter");
  }
  await page.getByTestId("tray-send").focus();
  await page.keyboard.press("Enter");
  const bubble = page.getByRole("img", { name: "Reaction: slow clap" });
  await bubble.locator("[data-moves=true]").waitFor();
  // The friend gets the message some time later, hence the polling. The text is compared as a
  // string, so the order of its keys counts too.
  await expect
    .poll(() => friend.chat.messages.at(-1)?.text)
    .toBe('{"p":"faces","t":"slow_clap","i":"velmu"}');

  // The friend sends one of a pack that isn't here: a click fetches it.
  await publishReactions(relay, 1, "moods");
  await friend.app.faces.expressions.sendExpression(friend.chat, {
    packId: "moods",
    templateId: "wave",
    identity: "nubix",
  });
  await page.getByText('A reaction from the "moods" pack — tap to get it').click();
  await page.getByTestId("pack-moods").waitFor();

  // An update replaces what the open chat draws.
  await publishReactions(relay, 2);
  await page.getByRole("button", { name: "Check again" }).click();
  await page.getByTestId("pack-get-faces").filter({ hasText: "Update" }).click();
  // The same button changes its label, so this waits until the update is in place before the tray
  // is closed.
  await page.getByTestId("pack-get-faces").filter({ hasText: "Up to date" }).waitFor();
  await page.keyboard.press("Escape");
  await page.getByRole("img", { name: "Reaction: wave" }).locator("[data-moves=true]").waitFor();
  // The old frames stay until the new ones are there, and nothing else comes in between.
  const colours = new Set<string>();
  const red = "220,60,60";
  const green = "40,160,90";
  const blue = "60,90,220";
  await expect
    .poll(async () => {
      // Each poll adds a sample to the set, until blue shows up. A canvas that was cleared in
      // between would add "0,0,0", which the check below refuses.
      colours.add(await bubble.locator("canvas").evaluate(cornerOf));
      return colours.has(blue);
    })
    .toBe(true);
  expect([...colours].filter((one) => ![red, green, blue].includes(one))).toEqual([]);
  const png = await inWindow(page, async ({ conversations, faces }) => {
    const chat = conversations.all.find((one) =>
      one.messages.some(({ mediaKind }) => mediaKind === "expression"),
    );
    const reaction = chat?.messages.find(({ mediaKind }) => mediaKind === "expression");
    // Spread into plain numbers to leave the page, and made into bytes again below. If no chat or
    // reaction is found, the header is read from an empty array and the comparison fails.
    return chat && reaction && [...((await faces.expressions.reactionPng(chat, reaction)) ?? [])];
  });
  expect(readPictureHeader(new Uint8Array(png ?? []))).toEqual({
    type: "image/png",
    width: 512,
    height: 512,
  });

  // A pack that is removed leaves its tile in the chat.
  await page.keyboard.press("Escape");
  await goToSettings(page, "Experience", "Appearance", "Add-ons");
  const noLanguages = page.getByText("No languages are published yet");
  await noLanguages.waitFor();
  // Even a list without languages makes the note go, since it is now an answer from the relay.
  relay.test.answer("/downloads/packs/lang", 200, { v: 1, langs: [] });
  await page.getByRole("button", { name: "Check again" }).click();
  await gone(noLanguages);
  // The two are "faces" and "moods", both installed above.
  await page.getByTestId("packs-reactions").filter({ hasText: "2 on this device · up to date" }).click();
  await page.getByTestId("pack-remove-moods").click();
  await page.getByRole("dialog").getByRole("button", { name: "Remove" }).click();
  await page.getByText("Faces removed").waitFor();
  await gone(page.getByTestId("pack-moods"));
  // The relay still publishes the pack, so it is offered again after its removal.
  await page.getByTestId("pack-get-moods").filter({ hasText: "Get" }).waitFor();
});

function cornerOf(canvas: Element): string {
  const pen = (canvas as HTMLCanvasElement).getContext("2d");
  // Drops the alpha and joins the rest with commas: a pixel of 60, 90, 220, 255 gives "60,90,220".
  // Without a context it gives "undefined", which is none of the expected colours.
  return `${pen?.getImageData(20, 20, 1, 1).data.slice(0, 3)}`;
}
