/*
 * Plays one long story through real windows that share a relay: people join, meet, write, call,
 * link a device, back up, restore and go public. It is a single test because its steps lean on
 * earlier ones: the group needs both invites, and the restore needs the folder and the words taken
 * from Ann's window. Steps mostly wait for something in the window where the effect should show,
 * often not the one that caused it. `sitDown` gives each participant a window joined with the
 * methods of `Newcomer`, and values such as names and words pass between them as plain variables.
 */
import { cp } from "node:fs/promises";
import { join } from "node:path";
import type { Locator, Page } from "playwright-core";
import { expect, test } from "vitest";
import { goToSettings, settingsRow } from "./in-settings.ts";
import { Newcomer } from "./newcomer.ts";
import { ownerQuestion } from "./prove-owner.ts";
import type { TestRelay } from "./relay-switches.ts";
import { sample } from "./samples.ts";
import { UserHome } from "./user-home.ts";
import { gone, openWindow, openWindowAt } from "./window.ts";

const wide = { width: 1280, height: 800 };
const narrow = { width: 390, height: 800 };

/** Nothing here fails because a machine is slow. */
const patience = 180_000;

/**
 * Without `relay`, `openWindow` is used, and Ann's result carries the `relay` that is handed on to
 * the later windows. `Object.assign` puts what the window has onto the newcomer, so one object
 * offers `join` and `tap` as well as `relay` and `velmura`. The default timeout is set before
 * anything is tapped, so waits in `Newcomer` that name no timeout of their own get it too.
 */
async function sitDown(name: string, size: typeof wide, relay?: TestRelay) {
  const window = await (relay ? openWindowAt(relay) : openWindow());
  await window.page.setViewportSize(size);
  window.page.setDefaultTimeout(patience);
  await window.page.context().grantPermissions(["camera", "microphone", "notifications"]);
  return Object.assign(new Newcomer(window.page, `one-day-${name}`), window);
}

/**
 * A locator is looked up anew at each use, so these two can be made before the text exists. A text
 * may match in several places, and `first` keeps Playwright from refusing an ambiguous click.
 */
const chat = (page: Page, name: string) => page.getByTestId("chats-list").getByText(name).first();
const message = (page: Page, text: string) => page.getByTestId("message-list").getByText(text).first();

async function choose(opener: Locator, name: string, mimeType: string, bytes: Uint8Array): Promise<void> {
  // The wait for the chooser has to begin before the click, or the event could pass unheard. The
  // array is evaluated in order, so it does.
  const [chooser] = await Promise.all([opener.page().waitForEvent("filechooser"), opener.click()]);
  await chooser.setFiles({ name, mimeType, buffer: Buffer.from(bytes) });
}

test("three newcomers spend a day with Velmura, and one of them comes back on a new computer", {
  timeout: 900_000,
}, async () => {
  const ann = await sitDown("ann", wide);
  const { page, relay } = ann;
  // Both open at Ann's relay, since they are to meet her there. They can sit down and join side by
  // side, as neither needs anything of the other yet.
  const [ben, cleo] = await Promise.all([sitDown("ben", narrow, relay), sitDown("cleo", narrow, relay)]);
  const [annsName, bensName, cleosName] = await Promise.all([ann.join(), ben.join(), cleo.join()]);

  // Two find each other by an invite, and a photo and a voice note follow the first words.
  await ann.add(await ben.shareInvite());
  await chat(page, bensName).click();
  await ann.write("Good morning");
  await page.getByTestId("attach-Media").click();
  await choose(page.getByTestId("pick-from-device"), "photo.jpg", "image/jpeg", sample("photo.jpg"));
  await page.getByRole("textbox", { name: "Caption" }).fill("From the harbour");
  await page.keyboard.press("Enter");
  // The next tap waits until this layer is gone from the page.
  await gone(page.getByTestId("barrier"));
  await ann.tap("Record a voice note");
  // Waits for a recording of some length: "0:00" is matched as a part of the text, so the timer
  // passes at "0:01". Enter pressed sooner would meet a note of no length.
  await page.getByRole("timer").filter({ hasNotText: "0:00" }).waitFor();
  await page.keyboard.press("Enter");
  await chat(ben.page, annsName).click();
  await message(ben.page, "From the harbour").waitFor();

  // A third joins them in a group, and votes.
  await ann.add(await cleo.shareInvite());
  // The chat with Cleo has to be there before the group is made, as she is picked from a list by
  // name.
  await chat(page, cleosName).waitFor();
  await ann.tap("New chat");
  await page.getByRole("button", { name: /^Create ::New group/ }).click();
  await page.getByRole("textbox", { name: "Group name" }).fill("Sailors");
  // `join` gives the name without its colon, so it is put back here: "ann1" is looked for as
  // ":ann1".
  for (const name of [bensName, cleosName]) await page.getByRole("checkbox", { name: `:${name}` }).click();
  await ann.tap("Create group");
  await page.getByTestId("attach-Poll").click();
  await page.getByRole("textbox", { name: "Question" }).fill("Where do we meet?");
  await page.getByRole("textbox", { name: "Option 1" }).fill("At the harbour");
  await page.getByRole("textbox", { name: "Option 2" }).fill("At home");
  await ann.tap("Create");
  await chat(cleo.page, "Sailors").click();
  await cleo.tap("At the harbour");
  // Read in Ann's window, though Cleo tapped, so the vote must have travelled.
  await page.getByText("1 vote").waitFor();

  // They call each other.
  await chat(page, bensName).click();
  await ann.tap("Voice call");
  const here = page.getByTestId("call-screen");
  const there = ben.page.getByTestId("call-screen");
  await there.getByRole("button", { name: "Accept", exact: true }).click();
  // Both sides must show a running timer before the call is ended, so it was connected at both
  // ends. Ann alone hangs up, and the screen has to go from Ben's window as well.
  await here.getByRole("timer").waitFor();
  await there.getByRole("timer").waitFor();
  await here.getByRole("button", { name: "End call", exact: true }).click();
  await gone(there);
  await gone(here);

  // Words for a day.
  await page.getByTestId("rail-menu").click();
  await page.getByTestId("header-menu-flash").click();
  await page.getByTestId("flash-text").fill("The boat floats again");
  await page.getByTestId("flash-it").click();
  // Ben still has Ann's chat open from the first messages, and the narrow window has to leave it
  // before the story can be tapped.
  await ben.tap("Back");
  await ben.page.getByTestId("story-bubble").click();
  await ben.page.getByTestId("story-page").getByText("The boat floats again").waitFor();

  // The tablet joins the account by its code.
  const tablet = await sitDown("tablet", narrow, relay);
  await tablet.tap("I already use Velmura");
  await tablet.page.getByText("Link to my other device").click();
  // The screenshot below must have the code in it, so it is taken only once the code is on the
  // page.
  await tablet.page.getByTestId("link-qr").waitFor();
  await goToSettings(page, "Account", "Linked devices");
  await page.getByTestId("link-device").click();
  // The picture of the tablet's whole page stands in for a camera: Ann's window gets it as a file
  // to read the code from.
  const code = await tablet.page.screenshot();
  await choose(page.getByRole("button", { name: "Choose a picture" }), "code.png", "image/png", code);
  await ann.tap("The digits match — continue");
  await tablet.tap("Skip");
  await chat(tablet.page, "Sailors").waitFor();
  await ann.tap("It was me");

  // A backup goes into a folder, and the words onto paper.
  const desk = new UserHome(ann.velmura);
  // Says beforehand which folder is picked, as the click on `place-pick-folder` comes later.
  await desk.picks("Safe");
  await ann.tap("Back");
  await ann.tap("Back");
  await settingsRow(page, "Back-Up & Storage").click();
  await settingsRow(page, "Back-up & Restore").click();
  await page.getByTestId("backup-add-place").click();
  await page.getByTestId("add-folder").click();
  await page.getByTestId("place-pick-folder").click();
  await page.getByText("/Safe").waitFor();
  await page.getByTestId("place-add").click();
  // The folder is copied further down, so this waits until a backup has been made and the text no
  // longer says "never".
  await page.getByTestId("backup-last").filter({ hasNotText: "never" }).waitFor();
  await ann.tap("Back");
  await ann.tap("Back");
  await settingsRow(page, "Account").click();
  await settingsRow(page, "Recovery phrase").click();
  await ownerQuestion(page).getByRole("button", { name: "Velmura PIN" }).click();
  await ann.typePin();
  await page.getByRole("button", { name: "Tap to reveal" }).last().click();
  const words: string[] = [];
  // The ids run from 0 to 11. Whatever isn't a small letter is dropped, so a text like "3 tide"
  // would give "tide".
  for (let n = 0; n < 12; n++)
    words.push((await page.getByTestId(`recovery-word-${n}`).innerText()).replace(/[^a-z]/g, ""));

  // With both, everything is back on a new computer.
  const again = await sitDown("again", narrow, relay);
  // The new computer has a home folder of its own, so the backup has to be carried over by hand.
  // `cp` puts what is in "Safe" straight into "Copied", and does so before the app is pointed to
  // that folder.
  const newDesk = new UserHome(again.velmura);
  await newDesk.picks("Copied");
  await cp(join(desk.home, "Safe"), join(newDesk.home, "Copied"), { recursive: true });
  await again.tap("I already use Velmura");
  await again.page.getByRole("button", { name: "Restore my account" }).click();
  // The fields count from 1 and the words from 0. Without `exact`, "Word 1" would also match "Word
  // 10", "Word 11" and "Word 12".
  for (const [index, word] of words.entries())
    await again.page.getByRole("textbox", { name: `Word ${index + 1}`, exact: true }).fill(word);
  await again.page.getByTestId("restore").click();
  // This window never chose a PIN. It can type Ann's because every `Newcomer` uses the same one.
  await again.typePin();
  await again.page.getByTestId("restore-own").click();
  await again.page.getByTestId("add-folder").click();
  await again.page.getByTestId("place-pick-folder").click();
  await again.page.getByText("/Copied").waitFor();
  await again.page.getByTestId("place-add").click();
  const found = again.page.getByTestId(/^restore-found-.* · This device/).first();
  // The poll below ends only when this button is visible. Until then it clicks the found backup,
  // and as a click gives `undefined`, not `true`, the poll looks again and clicks once more if the
  // question has vanished.
  const sure = again.page.getByRole("button", { name: "Restore", exact: true });
  // The page for the folder may still be closing, and take the question with it.
  await expect
    .poll(async () => (await sure.isVisible()) || (await found.click()), { timeout: patience })
    .toBe(true);
  await sure.click();
  await again.page.getByTestId("restore-continue").click();
  await again.tap("Skip");
  await chat(again.page, bensName).click();
  // The caption was written before the backup, so seeing it here shows that the messages came
  // back, not just the list of chats.
  await message(again.page, "From the harbour").waitFor();

  // In public, under a name of its own.
  await ann.tap("It was me");
  await ann.tap("Home");
  await page.getByTestId("rail-tab-2").click();
  await page.getByTestId("v4-consent-terms").getByRole("checkbox").check();
  await page.getByText("I am 18 or older.").click();
  await page.getByTestId("v4-consent-agree").click();
  await page.getByText("Public profile").click();
  await page.getByTestId("v4-onboard-next").click();
  await page.getByRole("textbox", { name: "Display name" }).fill("Ann of the harbour");
  await page.getByRole("textbox", { name: "@handle" }).fill("harbour_ann");
  await page.getByTestId("v4-profile-save").click();
  await page.getByTestId("v4-profile-next").click();
  await page.getByTestId("v4-onboard-start").click();
  await page.getByTestId("v4-rail-create").click();
  await page.getByTestId("v4-post-body").fill("The tide is out");
  await page.getByTestId("v4-post-send").click();
  await page.getByTestId("v4-desk-tab-0").getByText("The tide is out").waitFor();
  await ann.tap("Profile");
  await ann.tap("My Communities");
  await ann.tap("Start a community");
  await page.getByTestId("v4-create-topic-nature").click();
  // The same button leads on from the topic and then from the step after it, hence two clicks.
  await page.getByTestId("v4-create-next").click();
  await page.getByTestId("v4-create-next").click();
  await page.getByTestId("v4-create-handle").fill("sea_people");
  await page.getByTestId("v4-create-title").fill("Sea people");
  await page.getByTestId("v4-create-save").click();
  await page.getByTestId("v4-c-compose").waitFor();
  // `count` doesn't wait, so it comes after the community's page is there. It sees the alerts that
  // Ann's window shows at that moment.
  expect(await page.getByRole("alert").count()).toBe(0);
});
