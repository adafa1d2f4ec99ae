/*
 * Plays one request through in real browser windows that share a relay: Ada asks without a
 * profile, Ben answers, and Cleo is blocked and unblocked in between. Ada and Ben are driven by
 * their screens and, where those show too little, through the app object in the window; Cleo has
 * no window here and is driven by her app alone. It is one long test whose steps build on each
 * other, so a step can't be moved or left out by itself.
 */
import type { Page } from "playwright-core";
import { expect, test, vi } from "vitest";
import { accessibilityFaults } from "#test/accessibility.ts";
import { inWindow, somebody } from "#test/at-home.ts";
import { emptyFolder } from "#test/folder.ts";
import { startRelay } from "#test/relay.ts";
import { gone, startWindow } from "#test/window.ts";
import { publicSideOf } from "#test/zidure/zidure-window.ts";

// Three minutes, as two windows have to start and go through the whole exchange in one test.
vi.setConfig({ testTimeout: 180_000 });

const size = { width: 390, height: 800 };

/** Somebody on the public side, with nothing on the screen but the buttons that lead to the requests. */
async function person(relay: Awaited<ReturnType<typeof startRelay>>, handle?: string): Promise<Page> {
  const { page } = await startWindow(relay, "/kit?only=zidure/requests");
  await page.setViewportSize(size);
  // velmura may not be on the window yet when the wait begins, so the optional chaining lets it go
  // on asking until the app has started.
  await page.waitForFunction(() => window.velmura?.app.start.bootstrapped);
  await inWindow(
    page,
    async (app, handle) => {
      // The order counts: first an account, then the connection and the store, then the consent,
      // and a profile only once public echoes are available.
      await app.onboarding.quickStart();
      await app.until(() => app.connection.channelJoined && app.storeBoot.isOpen);
      const { access, profile } = app.zidure;
      await access.acceptEchoConsent();
      await app.until(() => access.publicEchoesAvailable);
      // Both calls give undefined when they succeed and a text when they refuse, so ?? goes on to
      // open the profile to requests only if it could be created. Without a handle neither is
      // called, and the person stays without a profile.
      const refusal =
        handle &&
        ((await profile.createVoice(handle, "Ben", "", "paw:0")) ?? (await profile.updateVoice(true)));
      if (refusal) throw new Error(refusal);
    },
    handle,
  );
  return page;
}

test("somebody is asked to talk, accepts and answers, and whoever asked is asked nothing", async () => {
  const relay = await startRelay({ folder: await emptyFolder() });
  const [ada, ben, cleo] = await Promise.all([person(relay), person(relay, "ben"), somebody(relay)]);
  await ada.getByRole("button", { name: "Message @ben", exact: true }).click();
  const note = ada.getByTestId("voice-message-note");
  // The field has to take the focus by itself, since the typing below goes to whatever has it.
  await expect.poll(() => note.evaluate((field) => field === document.activeElement)).toBe(true);
  expect(await ada.getByTestId("voice-message-send").isDisabled()).toBe(true);
  await ada.keyboard.type("Shall we sail?");
  // "Shall we sail?" has 14 characters, which leaves 266 of 280.
  await ada.getByText("266 characters left").waitFor();
  await ada.keyboard.press("Tab");
  await ada.keyboard.press("Enter");
  await ada.getByText("Request sent").waitFor();

  await ben.getByRole("button", { name: "Message requests", exact: true }).click();
  const list = ben.getByTestId("requests-list");
  await list.getByText("Shall we sail?").waitFor();
  await publicSideOf(cleo, "cleo");
  const { voice } = await cleo.zidure.profile.voiceByHandle("ben");
  expect(voice && (await cleo.zidure.sentRequests.sendVoiceRequest(voice, "Buy my boat"))).toBeUndefined();
  // Ben's list has been open since before Cleo asked, and its own fetch ran when it opened, so
  // another one is forced.
  await inWindow(ben, ({ zidure }) => zidure.inbox.fetchVoiceRequests({ force: true }));
  const rude = list.getByRole("button", { name: "@cleo" });
  await rude.waitFor();
  expect(await accessibilityFaults(ben, "[data-testid=requests-list]")).toEqual([]);
  // The right click leads to the same block as holding the card, and the block waits for the
  // button that confirms it.
  await rude.click({ button: "right" });
  await ben.getByRole("button", { name: "Block", exact: true }).click();
  await gone(rude);
  await ben.getByTestId("requests-blocked").click();
  await ben.getByRole("button", { name: "Unblock" }).click();
  // Cleo's was the only blocked key, so with it the button for blocked senders goes as well.
  await gone(ben.getByTestId("requests-blocked"));

  await list.getByRole("button", { name: "Shall we sail?" }).click();
  await ben.getByTestId("preview-accept").click();
  const field = ben.getByRole("textbox", { name: "Message" });
  await field.fill("Tomorrow!");
  await field.press("Enter");
  const withAda = await inWindow(ben, ({ conversations }) =>
    conversations.all.flatMap(({ messages }) => messages.map(({ mine, text }) => [text, mine])),
  );
  // The note stands in Ben's chat as not his own. The dots around it in the pattern each allow one
  // character, whichever mark encloses the note.
  expect(withAda).toEqual(
    expect.arrayContaining([
      [expect.stringMatching(/ wrote in a message request: .Shall we sail\?.$/), false],
    ]),
  );

  // Waits until Ben's answer is the last message of some chat, then asks whether that chat is held
  // back as a request and by which name its account is known.
  const atAda = await inWindow(ada, async ({ conversations, requests, zidure }) => {
    const answered = () => conversations.all.find(({ messages }) => messages.at(-1)?.text === "Tomorrow!");
    await window.velmura?.app.until(() => answered() !== undefined);
    const { accountId } = answered()?.contact ?? {};
    return [requests.isRequest(accountId), zidure.met.echoesNameOf(accountId)];
  });
  expect(atAda).toEqual([false, "@ben"]);

  // What she has begun as nobody isn't there for @ada to send.
  const again = ada.getByRole("button", { name: "Message @ben in a sheet" });
  await again.click();
  await note.fill("Guess who I am");
  await ada.keyboard.press("Escape");
  await gone(note);
  await inWindow(ada, ({ zidure }) => zidure.profile.createVoice("ada", "Ada", "", "paw:0"));
  await again.click();
  expect(await note.inputValue()).toBe("");
});
