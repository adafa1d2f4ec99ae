/*
 * Plays calls between two browser windows to check what becomes of a note when its call ends or
 * the next one comes in. The first test follows a note and a file into the call records. The
 * second keeps one note open across two calls, so each of its steps builds on what the earlier
 * ones left on the screen.
 */
import { expect, test } from "vitest";
import { accessibilityFaults } from "#test/accessibility.ts";
import { inWindow } from "#test/at-home.ts";
import { reaches, twoWindows } from "#test/calls/call-windows.ts";
import { gone } from "#test/window.ts";

test("a note and a file of a call are found in its records, also when it ends while the note is being written", {
  timeout: 180_000,
}, async () => {
  const { ada, bea } = await twoWindows({ width: 400, height: 800 });
  const { page } = ada;
  await inWindow(page, (app, peer) => app.calls.engine.startCall(peer, false), bea.account);
  await bea.page.getByTestId("call-accept-btn").click();
  await reaches(page, "active");
  // The second click comes before the first has opened anything.
  await page.getByTestId("call-notes").dblclick();
  // Playwright refuses a locator that matches two elements, so this would fail if the double click
  // had opened two editors.
  await page.getByTestId("call-note-body").fill("She brings the cake");
  await page.getByTestId("call-note-save").click();
  await page.getByTestId("call-attach").click();
  // The wait for the chooser starts together with the click, as an event that fires before anybody
  // waits for it is lost.
  const [chooser] = await Promise.all([
    page.waitForEvent("filechooser"),
    page.getByTestId("pick-from-device").click(),
  ]);
  // Both are told for a few seconds only.
  await Promise.all([
    chooser.setFiles({ name: "list.pdf", mimeType: "application/pdf", buffer: Buffer.from("%PDF-1") }),
    page.getByText("Sent to the chat · in this call’s records").waitFor(),
    bea.page.getByText("Received an attachment · in this call’s records").waitFor(),
  ]);
  await page.getByTestId("call-notes").click();
  await page.getByTestId("call-note-body").fill("She brings two cakes");
  // The other side hangs up while the new text is unsaved. The save button isn't pressed again, so
  // finding this text in the records later shows that the end of the call kept it.
  await bea.page.getByTestId("call-end").click();
  await reaches(page, "idle");
  // What was written by then is kept, so nothing is asked.
  await page.keyboard.press("Escape");
  await gone(page.getByTestId("call-note-body"));

  await page.getByTestId("home-tab-1").click();
  await page.getByTestId("calls-view-records").click();
  await page.getByText("She brings two cakes").waitFor();
  expect(await accessibilityFaults(page, "main")).toEqual([]);
  await page.getByText("1 attachment shared during the call").click();
  await page.getByRole("dialog").getByText("list.pdf").click();
  // The message box shows that the chat has opened, so the file is then looked for there.
  await page.getByRole("textbox", { name: "Message" }).waitFor();
  await page.getByText("list.pdf").waitFor();
});

test("whoever calls while a note of the last call is still being written can be answered, and nothing else outlasts its call", {
  timeout: 180_000,
}, async () => {
  const { ada, bea } = await twoWindows({ width: 400, height: 800 });
  const { page } = ada;
  // Bea calls and Ada answers with sound alone. It is used twice: with nothing open, and with the
  // note of the call before still on the screen.
  const answerBea = async () => {
    await inWindow(bea.page, (app, peer) => app.calls.engine.startCall(peer, true), ada.account);
    // The call's own screen lies below the note as well.
    await page.getByRole("button", { name: "Continue with audio" }).last().click();
    await page.getByTestId("call-accept-btn").last().click();
    await reaches(bea.page, "active");
  };
  // Has to be in place before the first call is answered, so that the page finds the camera denied
  // without a question from the browser.
  await page.evaluate(() => {
    navigator.permissions.query = async () => ({ state: "denied" }) as PermissionStatus;
  });
  const hangUp = async () => {
    await bea.page.getByTestId("call-end").click();
    await reaches(page, "idle");
  };
  await answerBea();
  await page.getByTestId("call-notes").click();
  await page.getByTestId("call-note-body").fill("Two cakes");
  await hangUp();
  const kept = () => inWindow(page, ({ calls }) => calls.notes.all.map(([, { body }]) => body));
  // Nobody has pressed save: hanging up alone has stored the note, while its editor stays open.
  await expect.poll(kept).toEqual(["Two cakes"]);
  await answerBea();
  // These keys go to whatever has the focus. The joined text below shows that the focus is in the
  // note again after answering, with the caret at its end.
  await page.keyboard.type(" and wine");
  expect(await page.getByTestId("call-note-body").inputValue()).toBe("Two cakes and wine");
  await page.getByTestId("call-note-save").click();
  // One entry and not two: saving after the second call changed the note that the end of the first
  // had stored.
  await expect.poll(kept).toEqual(["Two cakes and wine"]);
  expect(await page.getByTestId("camera-blocked-card").count()).toBe(0);
  await page.getByTestId("call-attach").click();
  await page.getByTestId("pick-from-device").waitFor();
  // The choice of what to attach is still open when the call ends. The click on the tab below gets
  // through only if nothing covers it any more.
  await hangUp();
  await page.getByTestId("home-tab-1").click();
});
