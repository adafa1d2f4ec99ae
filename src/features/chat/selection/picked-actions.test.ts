/*
 * Plays out a race: an album of five photos is being sent while its row is deleted or its first
 * message unsent. The photos' readBytes serve as hooks, so each step happens at a known point of
 * the sending. Afterwards the sender must have nothing stored, and the friend no more than had
 * left by then.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import type { Conversation } from "#records/conversation.ts";
import type { Message } from "#records/message.ts";
import { minutes } from "#test/clock.ts";
import { friends, storedAt } from "#test/friends.ts";
import type { Phone } from "#test/phone.ts";
import { batchPicture, noise } from "#test/send-media.ts";
import { Place } from "#ui/over/place.ts";
import { Visit } from "../visit.ts";
import { pickedActions } from "./picked-actions.ts";

/** Something else keeps the history busy, so that the next photo is in its chat before the deletion is on the disk. */
function unsendSlowly({ app }: Phone, chat: Conversation): void {
  // None of these loads is awaited: they pile up ahead of the unsending.
  for (let ask = 0; ask < 300; ask++) void app.messageStore.loadAllMessages(chat.contact.id);
  void app.messages.unsend(chat, chat.messages[0] as Message);
}

test.for(["picked", "unsent"])(
  "an album that is %s while a photo joins it goes whole, and no more follows",
  async (how) => {
    vi.stubGlobal("document", {});
    onTestFinished(() => void vi.unstubAllGlobals());
    const { a, b, atA } = await friends();
    const visit = new Visit(a.app, atA);
    const here = new Place(a.app);
    const items = Array.from({ length: 5 }, () => batchPicture(noise()));
    // Picks the newest row, the album so far, and starts the deletion. It isn't awaited, since it
    // waits for a dialog that is answered only when the next photo is read; awaiting it would
    // block the sending for good.
    const pick = async () => {
      visit.selection.toggleRow(visit.list.rows.at(-1) as (typeof visit.list.rows)[number]);
      void pickedActions.find(({ id }) => id === "delete")?.run(here, visit);
    };
    // Replaces the photo at this index with one that runs the act before it yields its bytes.
    const readAfter = (at: number, act: () => unknown) => {
      const readBytes = async () => {
        await act();
        return noise();
      };
      items[at] = { ...batchPicture(noise()), isVideo: false, readBytes };
    };
    // Index 2 opens the question and index 3 confirms it by closing the top page with true. So at
    // most the photos 0, 1 and 2 can have left, which is the 3 expected below.
    if (how === "picked") {
      readAfter(2, pick);
      readAfter(3, () => a.app.pages.stack.at(-1)?.close(true));
    } else readAfter(2, () => unsendSlowly(a, atA));
    await a.app.media.albums.sendMediaBatch(atA, items, "");
    await a.clock.skip(minutes(1));
    expect(await storedAt(a, b)).toEqual([]);
    // What had left by then stays with the friend when it is only deleted here.
    expect((await storedAt(b, a)).length).toBeLessThanOrEqual(how === "picked" ? 3 : 0);
  },
);
