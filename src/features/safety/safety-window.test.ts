/*
 * Drives the app's window in a browser against a test relay, and checks what the user meets when
 * pictures or words may hurt: veils, questions before opening or sending, a group's refusal, and
 * the wording in the settings. The first three tests put a model on their relay with
 * `publishSafetyModel`, while the last takes the one in the shipped folder. `ensure` then has the
 * window fetch it, since without a model in use nothing is veiled or scored. Verdicts arrive some
 * time after the media, so the veils are polled for.
 */
import { expect, test } from "vitest";
import { shippedFolder } from "#relay/downloads/published-files.ts";
import { atHome, inChat, inWindow } from "#test/at-home.ts";
import { emptyFolder } from "#test/folder.ts";
import { goToSettings } from "#test/in-settings.ts";
import { gif, movingPng, webp } from "#test/pictures.ts";
import { publisherKey } from "#test/publisher.ts";
import { startRelay } from "#test/relay.ts";
import { publishSafetyModel } from "#test/safety-model.ts";
import { sample } from "#test/samples.ts";
import { mediaFrom } from "#test/show-media.ts";
import { gone } from "#test/window.ts";

test("a real model veils what arrives until it is shown, and hurtful words are covered and questioned", {
  timeout: 120_000,
}, async () => {
  const { page, friend, relay } = await inChat({ width: 390, height: 800 }, { publisherKey });
  const press = (name: string) => page.getByRole("button", { name, exact: true }).click();
  await publishSafetyModel(relay);
  // `detail` is empty once the guard is ready, so a failing poll shows the reason rather than a
  // bare "unavailable". While no model is in use, each call looks at the relay's list again.
  const state = () =>
    inWindow(page, ({ program: { mediaGuard } }) =>
      mediaGuard.ensure().then(() => mediaGuard.detail || mediaGuard.state),
    );
  await expect.poll(state, { timeout: 60_000 }).toBe("ready");

  await mediaFrom(friend).photo();
  await mediaFrom(friend).video();
  const veils = page.locator("[data-veil=sensitive]");
  await expect.poll(() => veils.count(), { timeout: 60_000 }).toBe(2);
  // What lies under a veil is inert, which takes its buttons out of reach of a search by role.
  expect(await page.getByRole("button", { name: /Open photo|Play video/ }).count()).toBe(0);
  await veils.first().getByRole("button", { name: "Show" }).click();
  await press("Open photo");
  const pagerPages = page.locator("[data-testid^=pager-] > [data-veil]");
  const veilsOf = () => pagerPages.evaluateAll((all) => all.map(({ dataset }) => dataset.veil));
  // Revealing goes by message id: the photo stays open to view in the pager too, and the video
  // beside it stays covered.
  await expect.poll(veilsOf).toEqual(["none", "sensitive"]);
  await page.keyboard.press("Escape");
  await gone(pagerPages);

  await mediaFrom(friend).photo({ viewOnce: true });
  const once = page.getByRole("button", { name: "Tap to view once" });
  const asked = page.getByRole("dialog", { name: "May be sensitive" });
  // The second tap of a double one must not get past the question that the first brings up.
  await once.dblclick();
  await asked.getByRole("button", { name: "Cancel" }).click();
  await gone(asked);
  await once.click();
  await asked.getByRole("button", { name: "Show" }).click();
  await page.getByRole("dialog", { name: "Photo" }).waitFor();
  await page.keyboard.press("Escape");

  // Spelt with a zero, so that comparing plain words wouldn't find it.
  friend.say("w0rthless");
  await page.getByTestId("flagged-card").waitFor();
  await press("View anyway");
  await gone(page.getByTestId("flagged-card"));

  const field = page.getByRole("textbox", { name: "Message" });
  await field.fill("you moron");
  await field.press("Enter");
  await press("Edit");
  await gone(page.getByRole("dialog", { name: "Send this?" }));
  expect(await field.inputValue()).toBe("you moron");
  await field.press("Enter");
  await press("Send anyway");
  await expect.poll(() => friend.chat.messages.at(-1)?.text).toBe("you moron");
});

test("moving pictures that begin harmlessly and cut ones are veiled, asked about and kept out of a strict group", {
  timeout: 120_000,
}, async () => {
  const { page, friend, relay } = await inChat({ width: 390, height: 800 }, { publisherKey });
  await publishSafetyModel(relay);
  await inWindow(page, ({ program }) => program.mediaGuard.ensure());
  const [dark, bright] = [
    [0, 0, 0],
    [255, 255, 255],
  ] as const;
  const moving = movingPng(40, 30, [
    ["black", 50],
    ["white", 500],
  ]);
  // The guard allows 24 frames per item, far fewer than the 401 of the second GIF. Its one bright
  // frame comes after 200 dark ones, but lasts 9000 against their 400 × 20 = 8000 together.
  const short = Array(200).fill([dark, 20]);
  for (const bytes of [
    gif(40, 30, short),
    gif(40, 30, [...short, [bright, 9000], ...short]),
    webp(40, 30, [dark, bright]),
    moving,
    // Browsers show it all the same. Forwarded, it isn't mended on its way.
    sample("photo.jpg").subarray(0, 3000),
  ])
    await mediaFrom(friend).photo({ bytes, fwdHops: 1 });
  const veils = page.locator("[data-veil]");
  const seen = () => veils.evaluateAll((all) => all.map(({ dataset }) => dataset.veil));
  // An item still being checked reads "pending", so this matches only when all five are settled,
  // in the order sent. The GIF with dark frames alone is the one left bare.
  await expect.poll(seen, { timeout: 60_000 }).toEqual(["none", ...Array(4).fill("sensitive")]);

  // Not awaited here: the first send waits for the answer that is clicked below, so awaiting it
  // now would hang.
  const sent = inWindow(
    page,
    async ({ conversations, groups, media }, { chatId, member, moving }) => {
      const group = await groups.admin.createGroup("Sailors", [member]);
      const send = async (chat = conversations.byId(chatId)) =>
        chat && !!(await media.sending.sendImage(chat, new Uint8Array(moving), "image/png", "moving.png"));
      const toFriend = await send();
      if (group) await groups.admin.groupSetNoExplicitMedia(group, true);
      // The elements are evaluated in order, so the notice is read after the group has refused.
      return [toFriend, await send(group), media.sending.sendNotice];
    },
    { chatId: friend.chatId, member: friend.app.relayAccountId ?? "", moving: [...moving] },
  );
  await page.getByRole("button", { name: "Don't send" }).click();
  expect(await sent).toEqual([false, false, "This group does not allow explicit photos or videos."]);
});

test("the settings promise a check of photos only once there is a model for it", {
  timeout: 60_000,
}, async () => {
  const { page, relay } = await atHome(undefined, undefined, { publisherKey });
  await goToSettings(page, "Security");
  const missing = page.getByText("Not available yet: the safety model isn't ready on this device");
  await expect.poll(() => missing.count()).toBe(2);
  await publishSafetyModel(relay);
  await inWindow(page, ({ program }) => program.mediaGuard.ensure());
  await expect.poll(() => missing.count()).toBe(0);
});

test("the model that comes with the build finds nothing in a harmless photo", {
  timeout: 120_000,
}, async () => {
  const relay = await startRelay({ folder: await emptyFolder(), shippedFolder });
  const { page } = await atHome(undefined, relay);
  await inWindow(page, ({ program }) => program.mediaGuard.ensure());
  const photo = [...sample("photo.jpg")];
  const score = await inWindow(
    page,
    ({ program }, bytes) => program.mediaGuard.scoreBytes(Uint8Array.from(bytes)),
    photo,
  );
  // Passes below 0.05. A missing score fails as well, since it isn't a number.
  expect(score).toBeCloseTo(0, 1);
  await goToSettings(page, "Security");
  await page.getByText("Photos and videos that may be explicit blur until you choose to view them").waitFor();
});
