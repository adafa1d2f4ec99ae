/*
 * Drives the app in a browser window as a user would, with friends whose apps run beside it. What
 * the window does is mostly checked at the friend's end, and what the friend does in the window,
 * so a passing check shows that it really travelled between the two. That takes time, hence the
 * many polls. The tests go through posting and its insights, viewing and answering, a reload
 * during an upload, and the choice of who may see.
 */
import { expect, test } from "vitest";
import { readPictureHeader } from "#records/media/picture-header.ts";
import { accessibilityFaults } from "#test/accessibility.ts";
import { atHome, friendOf, holdFlashes, inWindow } from "#test/at-home.ts";
import { fingerOn } from "#test/finger.ts";
import { pastePicture } from "#test/paste-picture.ts";
import { samplePath } from "#test/samples.ts";
import { gone } from "#test/window.ts";
import { pageLasts } from "./viewer/page-timer.ts";

/**
 * In milliseconds: three minutes for a whole test, and one minute for a single wait within it.
 */
const slow = { timeout: 180_000 };
const patient = { timeout: 60_000 };

test(
  "in a window, words, photos and a video are posted, and their author reads who has seen them",
  slow,
  async () => {
    const home = await atHome({ width: 400, height: 800 });
    const { page } = home;
    const { app, chat } = await friendOf(home);
    await holdFlashes(page);
    // These are the friend's lists. `storiesOf(author)` therefore tells what has arrived there,
    // not what the window believes it has sent.
    const { list, media, responses } = app.flashes;
    // The friend's contact in this chat is the user of the window, who is the author here.
    const author = chat.contact.accountId ?? "";
    const choose = async (item: string) => {
      await page.getByTestId("header-menu").click();
      await page.getByTestId(item).click();
    };
    await choose("header-menu-flash");
    await page.getByTestId("flash-text").fill(" by the sea ");
    // Impatient users click twice, and post it once.
    await page.getByTestId("flash-it").dblclick();
    // The first click closes the sheet. That the second one posted nothing shows below, where the
    // friend's list has exactly one entry.
    await gone(page.getByTestId("story-composer"));
    await page.getByText("Flashed", { exact: true }).waitFor(patient);
    // The blanks around the words are gone by the time they arrive.
    await expect.poll(() => list.storiesOf(author).map(({ body }) => body), patient).toEqual(["by the sea"]);

    // Photos go out at once, and words that were begun wait for their own button.
    await choose("header-menu-flash");
    await page.getByTestId("flash-text").fill("and in the");
    // One character more than the 280 that fit. The cut is announced, and "Undo" brings back the
    // text of the first `fill`, which is looked for again further down.
    await page.getByTestId("flash-text").fill("a".repeat(281));
    await page.getByText("Only the first 280 characters fit").waitFor();
    await page.getByRole("button", { name: "Undo" }).click();
    await page.getByRole("button", { name: "Photos & videos" }).click();
    // The wait begins before the click that opens the chooser, since the event could otherwise
    // pass unheard.
    const chooser = page.waitForEvent("filechooser");
    await page.getByTestId("pick-from-device").click();
    await (await chooser).setFiles(
      ["from-camera.jpg", "clip.mp4"].map((name) => samplePath(name as "clip.mp4")),
    );
    const kinds = () => list.storiesOf(author).map(({ kind }) => kind);
    // The media arrive in the order in which they were chosen. No second "text" is among them, so
    // the words in the field haven't been posted.
    await expect.poll(kinds, patient).toEqual(["text", "image", "video"]);
    await pastePicture(page.getByTestId("flash-text"));
    // A pasted picture needs this confirmation, unlike the files that were picked by button.
    await page.getByTestId("chrome-dialog").getByRole("button", { name: "Vazad it" }).click();
    await expect.poll(kinds, patient).toEqual(["text", "image", "video", "image"]);
    // The words have outlasted both rounds of media. That is also why Escape now leads to the
    // question with "Discard".
    expect(await page.getByTestId("flash-text").inputValue()).toBe("and in the");
    await page.keyboard.press("Escape");
    await page.getByRole("button", { name: "Discard", exact: true }).click();
    await gone(page.getByTestId("story-composer"));
    // Four have arrived by now, and the last, the pasted picture, isn't needed here. The check
    // below also lets the types know that the three exist.
    const [words, photo, video] = list.storiesOf(author);
    if (!words || !photo || !video) throw new Error("something is missing");
    // Fetched by the friend, so this is the picture as others get it: a JPEG, without the text
    // that the camera's file carried.
    const bytes = await media.fetchStoryImage(photo);
    expect(bytes && readPictureHeader(bytes)).toMatchObject({
      type: "image/jpeg",
      width: 1536,
      height: 2048,
    });
    expect(Buffer.from(bytes ?? []).includes("Taken at home")).toBe(false);
    expect(Buffer.from((await media.fetchStoryMedia(video)) ?? []).includes("Filmed at home")).toBe(false);

    // The photo is left out, so just the words and the video count as viewed.
    for (const item of [words, video]) await responses.markStoryViewed(item.id);
    await responses.reactToStory(words, "👏");
    await responses.replyToStory(words, "Lovely!");
    await choose("header-menu-my-flashes");
    const seen = page.getByTestId("story-seen");
    // The line names viewers and reactions. The reply doesn't appear here, but is counted in the
    // flashback opened below.
    await expect.poll(() => seen.textContent(), patient).toBe("Seen by 1 · :Bea\n👏 :Bea");
    expect(await accessibilityFaults(page, "[data-testid=story-viewer]")).toEqual([]);
    await page.getByTestId("flash-flashbacks").click();
    await page
      .getByTestId("flashback")
      .filter({ hasText: "by the sea" })
      .getByText("1 view · 1 reply · 1 reaction")
      .click();
    // Matches a tab only while it is selected, so waiting for it means waiting for the switch.
    const tab = (name: string) => page.getByRole("tab", { name, selected: true });
    await tab("Viewed").focus();
    // End goes to the last tab, as Home further down goes to the first.
    await page.keyboard.press("End");
    await tab("Reacted").waitFor();
    expect(await accessibilityFaults(page)).toEqual([]);
    const reacted = page.getByRole("tabpanel", { name: "Reacted" });
    await reacted.getByText(":Bea").waitFor();
    // The box gives the path of the finger. With x = 0 and a width of 300 it moves over 9, 100 and
    // 180: to the right, which leads back to an earlier tab.
    const { height = 0, width = 0, x = 0, y = 0 } = (await reacted.boundingBox()) ?? {};
    const finger = await fingerOn(page);
    // Not over the whole width: the browser foretells the finger's way, and would be past the next page already.
    await finger([x + 9, y + height / 2], [x + width / 3, y + height / 2], [x + 0.6 * width, y + height / 2]);
    // Until the pages have stopped, they would go on to where the finger has sent them: on a busy machine, two pages back.
    const placeOf = async (name: string) => (await page.getByRole("tabpanel", { name }).boundingBox())?.x;
    // The swipe may end one or two tabs back. Either is fine, as long as that panel has come to
    // rest at `x`, where "Reacted" was before.
    await expect.poll(async () => [await placeOf("Replied"), await placeOf("Viewed")], patient).toContain(x);
    // For the same reason the pattern accepts both tabs. Home leads to "Viewed" from either.
    await page.getByRole("tab", { name: /Replied|Viewed/, selected: true }).press("Home");
    await tab("Viewed").waitFor();
    await page.keyboard.press("Escape");
    // Each Escape closes one layer. Waiting in between makes sure that the next one meets the
    // layer below.
    await gone(page.getByTestId("vazad-insights"));
    await page.keyboard.press("Escape");
    await gone(page.getByTestId("flashback"));

    // The second page is a photo, the third the video, which plays to its end and turns the page.
    await page.keyboard.press("ArrowRight");
    await page.getByTestId("story-photo").waitFor();
    await page.keyboard.press("ArrowRight");
    // Three of four bars are past, so the viewer has moved on by itself from the video to the
    // fourth page, the pasted picture.
    await expect.poll(() => page.locator("[data-testid=story-bar][data-past=true]").count(), patient).toBe(3);
    // This takes down the page now showing, the fourth, and so the friend is left with the first
    // three kinds.
    await page.getByTestId("story-remove").click();
    await page.getByRole("button", { name: "Take it down" }).click();
    await expect.poll(kinds, patient).toEqual(["text", "image", "video"]);
  },
);

test(
  "in a window, a friend's ring leads to their Flashes, which are held, turned, answered, and quoted in the chat",
  slow,
  async () => {
    const home = await atHome();
    const { page } = home;
    const friend = await friendOf(home);
    // The roles are turned round: the friend is the author now, and the window looks on.
    const { posting, list, retracting } = friend.app.flashes;
    // Each post is awaited before the next, so their order is certain. `undefined` means that
    // there was no problem to report.
    for (const words of ["soon gone", "one", "two"])
      expect(await posting.postTextStory(words)).toBeUndefined();
    const bubble = page.getByTestId("story-bubble");
    const shown = page.getByTestId("story-page");
    const ring = bubble.getByTestId("author-ring");
    await bubble.click(patient);
    // A reaction is for the Vazad on which its press began, though its time ends meanwhile, and its author takes it down.
    await page.getByRole("button", { name: "😢" }).hover();
    // The button stays down until `mouse.up` further below. In between, the page's time runs out
    // and its Vazad is removed.
    await page.mouse.down();
    await page.waitForTimeout(pageLasts + 1000);
    // The first of the list is "soon gone", the one on which the press began.
    const [first] = list.myStories;
    if (first) await retracting.removeMyStory(first);
    const author = friend.app.relayAccountId ?? "";
    const known = () => inWindow(page, ({ flashes }, of) => flashes.list.storiesOf(of).length, author);
    // Two of three are left in the window, so it has heard of the removal before the button is let
    // go.
    await expect.poll(known, patient).toBe(2);
    await page.mouse.up();
    await expect
      .poll(() => friend.chat.messages.map(({ replyToText, text }) => [replyToText, text]), patient)
      .toEqual([["Vazad · soon gone", "😢"]]);
    // Nobody touches it: both pages pass, and it closes.
    await expect.poll(() => ring.getAttribute("data-ring"), patient).toBe("seen");
    await gone(shown);

    await holdFlashes(page);
    await bubble.click();
    await shown.getByText("one").waitFor();
    // Space holds the page just as long as it is down: `data-held` turns true, and false again on
    // release.
    await page.keyboard.down("Space");
    await expect.poll(() => shown.getAttribute("data-held")).toBe("true");
    await page.keyboard.up("Space");
    await expect.poll(() => shown.getAttribute("data-held")).toBe("false");
    const { height = 0, width = 0 } = (await shown.boundingBox()) ?? {};
    // A press of 800 ms holds the page and doesn't turn it, so "one" is still there. The same spot
    // clicked briefly, at 80% of the width, goes on to "two", and at 20% it goes back.
    await shown.click({ position: { x: width * 0.8, y: height / 2 }, delay: 800 });
    await shown.getByText("one").waitFor();
    await shown.click({ position: { x: width * 0.8, y: height / 2 } });
    await shown.getByText("two").waitFor();
    await shown.click({ position: { x: width * 0.2, y: height / 2 } });
    await shown.getByText("one").waitFor();
    // Two reactions to the same Vazad follow each other. Both reach the chat as messages, but the
    // later one replaces the earlier on the Vazad itself, as `answered` shows.
    await page.getByRole("button", { name: "🔥" }).click();
    await page.getByTestId("react-plus").click();
    await page.getByRole("button", { name: "Search every emoji", exact: true }).click();
    await page.keyboard.type("octopus");
    await page.getByRole("button", { name: "octopus", exact: true }).click();
    expect(await accessibilityFaults(page, "[data-testid=story-viewer]")).toEqual([]);
    await page.getByTestId("story-reply").click();
    await page.getByRole("textbox", { name: "Reply to Vazad" }).fill("Where?");
    await page.getByRole("button", { name: "Send" }).click();
    await page.getByText("Reply sent").waitFor();
    await expect
      .poll(() => friend.chat.messages.map(({ text }) => text), patient)
      .toEqual(["😢", "🔥", "🐙", "Where?"]);
    // Gives viewers, reactions and repliers for each Vazad still up. "one" has a viewer, the
    // octopus and a replier, which makes [1, ["🐙"], 1]; "two" was merely looked at, which makes
    // [1, [], 0].
    const answered = () =>
      list.myStories.map(({ reactions, repliers, viewers }) => [
        viewers.length,
        [...reactions.values()],
        repliers.length,
      ]);
    await expect.poll(answered, patient).toEqual([
      [1, ["🐙"], 1],
      [1, [], 0],
    ]);
    // The row's place is measured now, while the viewer is still open, so that the taps below can
    // be aimed at it without waiting.
    const row = page.getByTestId(`chat-${friend.chatId}`);
    const { x = 0, y = 0 } = (await row.boundingBox()) ?? {};
    await page.keyboard.press("ArrowRight");
    await shown.getByText("two").waitFor();
    // Whoever taps on doesn't know yet that it has closed.
    await page.mouse.move(x + 0.6 * width, y + 9);
    // "two" is the last page, so this tap ends the viewer. The next one lands at the same spot,
    // where the chat's row now lies.
    await page.mouse.down();
    await page.mouse.up();
    // Two clicks that follow each other sooner count as one anyhow.
    await page.waitForTimeout(510);
    await page.mouse.down();
    await page.mouse.up();
    // The second tap must not have opened the chat, so there is no pane.
    expect(await inWindow(page, ({ home }) => home.pane)).toBeUndefined();

    // Whoever closes it by a key means what they click then.
    await bubble.click();
    await shown.waitFor();
    await page.keyboard.press("Escape");
    await gone(shown);
    // By force, since it would else wait until the row takes the click.
    await row.click({ force: true });
    // The reactions and the reply to "one" each quote it, so the newest quote is taken.
    const quote = page.getByText("Vazad · one").last();
    await quote.click();
    await shown.getByText("one").waitFor();
    // All are taken down while the user answers one: the answer still leaves, and then the page closes.
    await gone(page.getByText("Reply sent"));
    await page.getByTestId("story-reply").click();
    await page.getByRole("textbox", { name: "Reply to Vazad" }).fill("Too late?");
    // The answer is already written but not sent when its Vazad goes.
    for (const item of list.myStories) await friend.app.flashes.retracting.removeMyStory(item);
    const left = () => inWindow(page, ({ flashes }) => flashes.list.storyAuthors.length);
    // The window has to know that nothing is left before "Send" is pressed, or the test would show
    // an ordinary reply.
    await expect.poll(left, patient).toBe(0);
    await page.getByRole("button", { name: "Send" }).click();
    // The notice of the earlier reply was waited away above, so this one belongs to the late
    // answer.
    await page.getByText("Reply sent").waitFor();
    await gone(shown);
    await expect.poll(() => friend.chat.messages.at(-1)?.text, patient).toBe("Too late?");
    // The quote stays in the chat after its Vazad has gone, and a click on it now gives a notice
    // instead of a page.
    await quote.click();
    await page.getByText("That Vazad has ended.").waitFor();
    await gone(page.getByTestId("story-strip"));
  },
);

test(
  "in a window, the browser asks before it reloads a page in which a video is uploaded",
  slow,
  async () => {
    const home = await atHome({ width: 400, height: 800 });
    const { page, relay } = home;
    const { app, chat } = await friendOf(home);
    // Holds back the uploads until the returned function is called, which keeps the window in the
    // middle of posting for as long as the test needs.
    const upload = relay.test.holdRequests("/api/blobs");
    await page.getByTestId("header-menu").click();
    await page.getByTestId("header-menu-flash").click();
    await page.getByRole("button", { name: "Photos & videos" }).click();
    const chooser = page.waitForEvent("filechooser");
    await page.getByTestId("pick-from-device").click();
    // The video comes first, and posts go out one after the other, so the photo still waits behind
    // the held upload.
    await (await chooser).setFiles([samplePath("clip.mp4"), samplePath("photo.jpg")]);
    // Reading and checking the video take a while. The reload makes sense only once the upload has
    // begun.
    await expect.poll(() => relay.test.asked.has("/api/blobs"), patient).toBe(true);
    const question = page.waitForEvent("dialog");
    // Not awaited yet, since the reload stands still until the question is answered. Dismissing it
    // keeps the page, so the reload fails, and that failure is expected and swallowed.
    const reloading = page.reload({ timeout: 5000 }).catch(() => {});
    await (await question).dismiss();
    await reloading;
    // Now the upload may go on. Both items arrive in their order, which shows that the page and
    // its waiting posts have survived.
    upload();
    const posted = () => app.flashes.list.storiesOf(chat.contact.accountId ?? "");
    await expect.poll(() => posted().map(({ kind }) => kind), patient).toEqual(["video", "image"]);
    const [video] = posted();
    const bytes = video && (await app.flashes.media.fetchStoryMedia(video));
    expect(Buffer.from(bytes ?? []).includes("Filmed at home")).toBe(false);
    // With everything posted, the window no longer counts as busy.
    await expect.poll(() => inWindow(page, ({ flashes }) => flashes.posting.isBusy)).toBe(false);
  },
);

test(
  "in a window, the user hides from somebody, who gets nothing more, and stays hidden after a change of the list",
  slow,
  async () => {
    const home = await atHome({ width: 400, height: 800 });
    const { page } = home;
    const bea = await friendOf(home);
    const dan = await friendOf(home, "Dan");
    await page.getByTestId("header-menu").click();
    await page.getByTestId("header-menu-settings").click();
    await page.getByTestId("handle-name").click();
    // The row of the short sheet, which closes the sheet and opens the full screen, where the mode
    // is chosen.
    await page.getByTestId("flash-audience-door").click();
    await page.getByTestId("flash-audience-mode").getByRole("button").click();
    await page.getByTestId("dropdown-option-hideOnly").click();
    await page.getByTestId(`forward-to-${bea.chatId}`).click();
    await page.getByTestId("forward-send").click();
    await page.getByTestId(`flash-audience-pick-${bea.chatId}`).waitFor();

    // Somebody who is blocked isn't offered, and must not see everything once they are let in again.
    const account = bea.app.relayAccountId ?? "";
    // Bea is blocked in the user's window after she has been picked, so she is on the stored list
    // but not among those offered.
    await inWindow(page, ({ blocks }, account) => blocks.setBlocked(account, true), account);
    await page.getByTestId("flash-audience-change").click();
    // Waits until the list is drawn. Otherwise Bea would seem to be missing simply because nobody
    // is shown yet.
    await page.getByTestId("forward-select-all").waitFor();
    await gone(page.getByTestId(`forward-to-${bea.chatId}`));
    await page.getByTestId(`forward-to-${dan.chatId}`).click();
    // She is let in again while the list is still open, before the new choice is confirmed.
    await inWindow(page, ({ blocks }, account) => blocks.setBlocked(account, false), account);
    await page.getByTestId("forward-send").click();
    await page.getByTestId(`flash-audience-pick-${dan.chatId}`).waitFor();
    const picks = await inWindow(page, ({ flashes }) => flashes.audience.flashAudience.picks);
    // Dan, the new pick, comes first. Bea is kept behind him though the list didn't offer her:
    // dropping her would have let her see everything again.
    expect(picks).toEqual([dan.chatId, bea.chatId]);

    // Nor when the same list opens for those who may see everything.
    await inWindow(page, ({ blocks }, account) => blocks.setBlocked(account, true), account);
    await page.getByTestId("flash-audience-mode").getByRole("button").click();
    await page.getByTestId("dropdown-option-showOnly").click();
    // Dan isn't tapped again: he comes into this list as already chosen.
    await page.getByTestId("forward-send").click();
    await page.getByText("WHO CAN SEE", { exact: true }).waitFor();
    const seeing = await inWindow(page, ({ flashes }) => flashes.audience.flashAudience.picks);
    // Here the same care works the other way. In "showOnly" a pick lets somebody in, so keeping
    // the blocked Bea would give her access, and Dan alone remains.
    expect(seeing).toEqual([dan.chatId]);
  },
);
