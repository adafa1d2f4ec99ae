/*
 * Drives a chat in a browser page and checks what its bubbles show, hide and measure. The first
 * test is one long conversation whose stages must run in order, since later ones lean on messages,
 * settings and held timers left by earlier ones. Messages come from the friend's app, or are
 * written straight into the page's own store to get a given state. The second test has the relay
 * refuse uploads in the middle of an album and then retries them.
 */
import { expect, test } from "vitest";
import type { Message } from "#records/message.ts";
import { holdTimers, inChat, inWindow } from "#test/at-home.ts";
import { png } from "#test/pictures.ts";

test("bubbles show what may be seen, follow their messages, and stay in shape", {
  timeout: 120_000,
}, async () => {
  const { page, friend } = await inChat({ width: 390, height: 800 });
  const { outgoing } = friend.app;
  const bubbles = page.locator("[data-testid^=bubble-]:has([data-kind])");
  const bubbleOf = (hasText: string) => bubbles.filter({ hasText }).first();

  await page.getByRole("textbox", { name: "Message" }).fill("Ahoy");
  await page.keyboard.press("Enter");
  await bubbleOf("Ahoy").getByRole("img", { name: "Delivered" }).waitFor();

  // The reply below names the first message by this wire id, and a tap on the quote jumps by it.
  const own = await inWindow(
    page,
    ({ conversations }, id) =>
      conversations.all.find(({ contact }) => contact.id === id)?.messages.at(-1)?.wireId,
    friend.chatId,
  );
  // The address stands in brackets with a full stop behind it. The exact link name clicked below
  // shows that neither became part of the link.
  outgoing.sendMessage(friend.chat, "Here (https://a.example/x).", {
    replyToText: "Quoted",
    replyToWire: own,
  });
  await page.context().route("https://a.example/*", (route) => route.fulfill({ body: "A page" }));
  // The wait starts before the click, or a page that opens at once could be missed.
  const opening = page.context().waitForEvent("page");
  await page.getByRole("link", { name: "https://a.example/x", exact: true }).click();
  const opened = await opening;
  await opened.waitForURL("https://a.example/x");
  // The opened page must get neither a handle on the chat's window nor the address it came from.
  expect(await opened.evaluate("[window.opener, document.referrer]")).toEqual([null, ""]);
  await opened.close();

  // The mark would soon go again.
  await holdTimers(page, 1400);
  await page.getByRole("button", { name: "Quoted" }).click();
  await page.locator("[data-highlighted=true]", { hasText: /^Ahoy/ }).waitFor();

  await inWindow(page, ({ handles }) => void Object.assign(handles, { myHandle: "ann" }));
  friend.say("Mark :ann here");
  await bubbleOf("Mark").locator("b", { hasText: ":ann" }).waitFor();
  outgoing.armNoSave = true;
  friend.say("Not to be copied");
  // A double click would forward the text in place of marking it.
  await inWindow(page, ({ settings }) => settings.set("doubleTapAction", "off"));
  const marking = async (text: string) => {
    await bubbleOf(text)
      .locator("[data-selectable]")
      .click({ clickCount: 3, position: { x: 5, y: 10 } });
    return page.evaluate(() => getSelection()?.toString().trim());
  };
  // The empty result alone could mean that the click missed. The second message shows that the
  // same triple click does mark ordinary text.
  expect([await marking("Not to be"), await marking("Mark")]).toEqual(["", "Mark :ann here"]);

  outgoing.sendMessage(friend.chat, "The door code", { viewOnce: true });
  await page.getByRole("button", { name: "Tap to view once" }).waitFor();
  expect(await bubbles.filter({ hasText: "door code" }).count()).toBe(0);

  // Writes messages into the page's store without sending them. Each starts as a copy of the last
  // message, `plain` clears what must not carry over, and the given fields win because they are
  // spread last.
  const place = (messages: Partial<Message>[]) =>
    inWindow(
      page,
      async ({ conversations }, [id, messages]) => {
        const chat = conversations.all.find(({ contact }) => contact.id === id);
        const like = chat?.messages.at(-1);
        const plain = { text: "", viewOnce: false, wireId: undefined, albumId: undefined };
        if (chat && like)
          for (const one of messages) await conversations.add(chat, { ...like, ...plain, ...one });
      },
      [friend.chatId, messages] as const,
    );
  const items = [{ mediaKind: "image" }, { mediaKind: "video", text: "Dawn" }] as const;
  // Two items of an announced three: places 0 and 1 are filled, so exactly one tile is left
  // waiting.
  await place(
    items.map((item, albumIdx) => ({ ...item, id: `item${albumIdx}`, albumId: "a", albumIdx, albumN: 3 })),
  );
  await expect
    .poll(() => page.getByTestId("album-grid").getByRole("img", { name: "Waiting" }).count())
    .toBe(1);

  const linkPreview = { url: "https://a.example", host: "a.example", title: "Hidden", description: "" };
  const hidden = { text: "Hidden", mediaKind: "none", linkPreview } as const;
  // Each field that could show words holds "Hidden", so one check on the bubble's text catches a
  // leak from any of them.
  const covered = [
    { ...hidden, id: "unopened", viewOnce: true, mine: false },
    { ...hidden, id: "opened", viewOnce: true, viewed: true, mine: true },
    { ...hidden, id: "deleted", deleted: true, replyToText: "Hidden", reaction: "Hidden" },
  ];
  await place(covered);
  for (const { id } of covered)
    expect(await page.getByTestId(`bubble-${id}`).textContent(), id).not.toContain("Hidden");

  // In turn: a word with no place to break, reversed direction with stacked accents, 30,000 line
  // breaks, 7,500 links, and 40,000 letters that change direction at each step.
  const hostile = [
    "w".repeat(5000),
    `\u202e${"z\u0301".repeat(500)}`,
    `a${"\n".repeat(30_000)}b`,
    "www.a.b ".repeat(7500),
    "aא".repeat(20_000),
  ];
  for (const [at, text] of hostile.entries()) {
    // The numbered quote is what the bubble is found by, whatever becomes of the text itself.
    outgoing.sendMessage(friend.chat, text, { replyToText: `Hostile ${at} ${"q".repeat(2000)}` });
    const box = await bubbleOf(`Hostile ${at}`).locator("[data-kind]").boundingBox();
    // 72% of the 390 pixel window is 280.8, so 281 is the widest allowed.
    expect(box?.width).toBeLessThanOrEqual(Math.ceil(390 * 0.72));
    expect(box?.height).toBeLessThan(10_000);
  }
  // A text too long for its bubble scrolls inside it, and the keyboard must be able to reach its
  // end.
  const endless = bubbleOf("Hostile 4").locator("[data-selectable] > [tabindex]");
  await endless.press("End");
  await expect.poll(() => endless.evaluate((text) => text.scrollTop)).toBeGreaterThan(0);
});

test("an album says that its later photos weren't sent, and a tap tries all of them again", async () => {
  const { page, friend, relay } = await inChat({ width: 390, height: 800 });
  // Code in the page can't reach the relay, which lives in the test's process, so it gets a
  // function that arms the two refusals.
  await page.exposeFunction("refuseTwo", () => relay.test.answer("/api/blobs", 413, {}, { times: 2 }));
  const photos = [8, 9, 10].map((width) => [...png(width, 8)]);
  await inWindow(
    page,
    async (app, [id, photos]) => {
      const chat = app.conversations.byId(id);
      if (!chat) return;
      const isFirstSent = () => chat.messages.some(({ status }) => status !== "sending");
      const items = photos.map((photo, at) => ({
        isVideo: false as const,
        name: "photo.png",
        contentType: "image/png",
        size: photo.length,
        async readBytes() {
          // The second photo isn't read until the first has left "sending". Only then are the
          // refusals armed, so the first gets through and the next two fail.
          if (at === 1) await app.until(isFirstSent).then(Reflect.get(window, "refuseTwo"));
          return new Uint8Array(photo);
        },
      }));
      await app.media.albums.sendMediaBatch(chat, items, "");
    },
    [friend.chatId, photos] as const,
  );
  const stuck = () =>
    inWindow(
      page,
      ({ conversations, outbox }, id) =>
        conversations.byId(id)?.messages.filter((message) => outbox.outboxStuck(message)).length,
      friend.chatId,
    );
  await expect.poll(stuck).toBe(2);
  // One button stands for the whole album. Both refusals are used up by now, so a single tap
  // brings the friend all three.
  await page.getByRole("button", { name: "Not sent · Try again" }).click();
  await expect.poll(() => friend.chat.messages.length).toBe(3);
});
