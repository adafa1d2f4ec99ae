/*
 * Drives the sheet for adding people in a real window, with further accounts made on the same
 * relay. The three tests cover giving out one's own invite, adding people by typed text, and
 * adding them by a code from the camera or the clipboard. Each begins with openSheet, which leaves
 * the sheet open but the user without an account, so a test signs up when it needs to. Results are
 * read from the page, its clipboard and the program's own state.
 */
import { writeFile } from "node:fs/promises";
import { join } from "node:path";
import encodeQR from "qr";
import { expect, test } from "vitest";
import type { Program } from "#app/program.ts";
import { inWindow, somebody } from "#test/at-home.ts";
import { emptyFolder } from "#test/folder.ts";
import { readQr } from "#test/qr.ts";
import type { TestRelay } from "#test/relay-switches.ts";
import { UserHome } from "#test/user-home.ts";
import { gone, openWindow } from "#test/window.ts";
import { parseInvite } from "./invite-link.ts";

async function openSheet() {
  const { page, relay, velmura } = await openWindow("/kit?only=invites/");
  const sheet = page.getByRole("dialog");
  const open = () => page.getByRole("button", { name: "Add somebody", exact: true }).click();
  // Kept apart from opening, since the first test looks at the sheet before there is an account.
  const signUp = () => page.evaluate(() => window.velmura?.app.onboarding.quickStart());
  await open();
  // Makes two new accounts at every call, so a second call gives other people than the first.
  const others = () => Promise.all([account(relay), account(relay)]);
  return { page, sheet, open, signUp, others, velmura };
}

async function account(relay: TestRelay): Promise<string> {
  return (await somebody(relay)).relayAccountId ?? "";
}

test("an invite goes out as a code, a picture and a link", { timeout: 90_000 }, async () => {
  const { page, sheet, signUp } = await openSheet();
  await page.context().grantPermissions(["clipboard-read", "clipboard-write"]);
  const share = sheet.getByRole("button", { name: "Share invite" });
  await sheet.getByText("to get your pairing code").waitFor();
  expect(await share.isDisabled()).toBe(true);

  await signUp();
  const code = sheet.getByTestId("my-qr");
  await code.waitFor();
  const uri = await page.evaluate(() => window.velmura?.app.invites.myInviteUri());
  expect(await readQr(page, await code.screenshot())).toBe(uri);
  await share.click();
  await page.getByText("Link copied").waitFor();
  const link = await page.evaluate(() => navigator.clipboard.readText());
  // Nobody else could open a page of a relay on this computer.
  expect(link).toBe(uri);
  // With a relay that isn't on this computer, the same button copies a web link instead.
  await inWindow(page, ({ connection }) => {
    connection.relayUrl = "https://relay.example";
  });
  await share.click();
  const web = () => page.evaluate(() => navigator.clipboard.readText());
  // Polled, because the clipboard holds the earlier link until the second click has done its work.
  await expect.poll(web).toMatch(/^https:\/\/relay\.example\/i\?/);
  // The two links differ as text but must carry the same invite.
  expect(parseInvite(await web())).toEqual(parseInvite(uri ?? ""));

  // As in a browser that can share.
  const shared = page.evaluate(async () => {
    Object.assign(window.velmura?.platform.can ?? {}, { share: true });
    const { title, text, files } = await new Promise<ShareData>((resolve) => {
      Object.assign(navigator, { canShare: () => true, share: async (what: ShareData) => resolve(what) });
    });
    const [picture] = files ?? [];
    const bytes = new Uint8Array((await picture?.arrayBuffer()) ?? []);
    // A file can't be returned from the page, so its bytes travel as base64 text.
    return { title, text, name: picture?.name, png: btoa(String.fromCharCode(...bytes)) };
  });
  await share.click();
  const { title, text, name, png } = await shared;
  expect([title, name]).toEqual(["Add me on Velmura", "velmura_invite.png"]);
  expect(text?.split("\n")[1]).toBe(await web());
  // The code in the picture still holds the first link, while the text beside it holds the web
  // link.
  expect(await readQr(page, Buffer.from(png, "base64"))).toBe(uri);
});

test("people are added by their invites, and by a name alone before one is connected", {
  timeout: 90_000,
}, async () => {
  const { page, sheet, open, signUp, others } = await openSheet();
  const [bea, cleo] = await others();
  await signUp();
  const who = sheet.getByTestId("add-contact-id");
  // Fills the label even when none is given, which clears one left from an earlier try.
  const add = async (text: string, label = "") => {
    await who.fill(text);
    await sheet.getByTestId("add-contact-label").fill(label);
    await page.keyboard.press("Enter");
  };
  // Leaves out the official account, so the lists below hold just the people added here.
  const chats = () =>
    page.evaluate(() => {
      const { contacts, conversations } = (window.velmura as Program).app;
      const people = conversations.all.map(({ contact }) => contact);
      return people
        .filter(({ accountId }) => !contacts.isOfficial(accountId))
        .map(({ nickname, accountId }) => [nickname, accountId]);
    });

  // While connected, a name alone is refused, and the typed text stays for the user to complete.
  await add("bea");
  await page.getByText("Paste their invite link or Account ID to connect.").waitFor();
  expect(await who.inputValue()).toBe("bea");
  // Well formed, but no account of this relay, so no chat may come of it.
  await add("https://other.example/i?a=0a1b2c3d-0000-4000-8000-00000000000f");
  await page.getByText("Your relay doesn’t know the account").waitFor();
  expect(await chats()).toEqual([]);
  // The label wins over the handle in the link and loses its blanks: " Bea " becomes "Bea".
  await add(`https://velmura.example/i?a=${bea}&h=bea`, " Bea ");
  await page.getByText(":Handle added").waitFor();
  await gone(sheet);
  expect(await chats()).toEqual([["Bea", bea]]);
  await open();
  // Capitals make no other account of it: this is Bea again, and the sheet stays open for the next
  // step.
  await add(bea.toUpperCase());
  await page.getByText("You already have a chat with this contact.").waitFor();

  await page.evaluate(() => window.velmura?.app.settings.set("connectedMode", false));
  // The changed placeholder shows that the sheet has taken up the new mode; typing sooner could
  // still meet the old rules.
  await sheet.getByPlaceholder("Velmura:… handle").waitFor();
  await add("cleo", "Cleo");
  await gone(sheet);
  await open();
  // Without a label the chat is named after the first six characters of the account. It doesn't
  // merge with the "Cleo" added by name, who has no account.
  await add(cleo);
  await gone(sheet);
  expect(await chats()).toEqual([
    [cleo.slice(0, 6), cleo],
    ["Cleo", undefined],
    ["Bea", bea],
  ]);
  // Adding an account has switched the connected mode on again.
  expect(await page.evaluate(() => window.velmura?.app.settings.connectedMode)).toBe(true);
});

test("somebody is added by their code, which the camera sees or the user pastes", {
  timeout: 90_000,
}, async () => {
  const { page, sheet, open, signUp, others, velmura } = await openSheet();
  const [bea, cleo] = await others();
  const [dora] = await others();
  await page.context().grantPermissions(["clipboard-read", "clipboard-write"]);
  await signUp();
  // The code holds the bare account rather than an invite link.
  const pictureOf = (account: string) => Buffer.from(encodeQR(account, "gif", { scale: 6 }));
  const code = `data:image/gif;base64,${pictureOf(bea).toString("base64")}`;
  // Replaces the camera by a canvas, and must run before the scan that opens it. Without a code
  // the picture stays unloaded and the canvas blank.
  const aimCameraAt = (code: string) =>
    page.evaluate(async (code) => {
      const picture = new Image();
      if (code) {
        picture.src = code;
        await picture.decode();
      }
      const canvas = Object.assign(document.createElement("canvas"), { width: 640, height: 480 });
      const pen = canvas.getContext("2d");
      // The stream gives a new frame when the canvas is painted, so painting goes on for as long
      // as the scanner may look.
      const draw = () => {
        pen?.drawImage(picture, 200, 100);
        requestAnimationFrame(draw);
      };
      draw();
      const camera = { id: "", preview: canvas.captureStream(), hasTorch: false, close() {} };
      Object.assign(window.velmura?.platform.cameras ?? {}, { open: async () => camera });
    }, code);
  const scan = () => sheet.getByRole("button", { name: "Scan a code" }).click();
  // Waits inside the program until there is a chat with the account, since a scan or a paste takes
  // effect some time after the click.
  const knows = (account: string) =>
    page.evaluate(async (account) => {
      const app = window.velmura?.app;
      await app?.until(() => app.conversations.byAccount(account) !== undefined);
    }, account);
  await aimCameraAt(code);
  await scan();
  await knows(bea);
  await gone(sheet);

  // A code that the camera still saw would lead to its chat before this one is pasted.
  await aimCameraAt("");
  // The clipboard is filled before the scanner opens, so the text is there when the button is
  // clicked.
  const paste = async (text: string) => {
    await page.evaluate((text) => navigator.clipboard.writeText(text), text);
    await open();
    await scan();
    await page.getByRole("button", { name: "Paste instead" }).click();
  };
  await paste(cleo);
  await knows(cleo);
  await gone(sheet);

  // File managers offer a copied picture as the text of its path too.
  const path = join(await emptyFolder(), "code.gif");
  await writeFile(path, pictureOf(dora));
  await new UserHome(velmura).copies(path);
  // The pasted text is only a path, so finding Dora's account shows that the code was read from
  // the picture.
  await paste(path);
  await knows(dora);
});
