/*
 * Runs the gallery and GIF tools on a real draft, with the file chooser and the picture scaling
 * replaced by stubs. A test hands its files to `chooser`, whose `take` starts a tool, answers the
 * page it opens and gives back the notice that was shown. The draft is then checked for what was
 * attached and what was left alone.
 */
import { expect, test } from "vitest";
import { chosenFile } from "#platform/chosen-file.ts";
import type { ChosenFile, Desk, Pictures } from "#platform/platform.ts";
import { phones } from "#test/phone.ts";
import { png } from "#test/pictures.ts";
import { sample } from "#test/samples.ts";
import { Place } from "#ui/over/place.ts";
import { addFromGallery, addGif } from "./media-tools.ts";
import { PublicDraft } from "./public-draft.ts";

const file = (name: string, bytes: Uint8Array, type = "") =>
  chosenFile(new File([bytes as BlobPart], name, { type }));

/** Somebody who writes a post, and chooses these files of their own. */
async function chooser(...files: ChosenFile[]) {
  const jpeg = sample("from-camera.jpg");
  const desk: Partial<Desk> = { chooseFiles: async () => files };
  const pictures: Partial<Pictures> = { scaled: async () => ({ bytes: jpeg, width: 2, height: 2 }) };
  const parts = { desk: desk as Desk, pictures: pictures as Pictures };
  const [{ app }] = await phones(1, { registered: true, parts });
  const here = new Place(app);
  const draft = new PublicDraft(here, {});
  draft.write("Words");
  return {
    app,
    draft,
    // The tool can't be awaited at once: it stands still until the page that asks for a source is
    // closed with "device", so that page has to be on the stack first.
    async take(tool: typeof addGif) {
      const taken = tool(here, draft);
      await app.until(() => app.pages.stack.length > 0);
      app.pages.stack.at(-1)?.close("device");
      await taken;
      return app.snacks.shown?.message;
    },
  };
}

// The first row is refused for its bytes, a PNG under a GIF's name. The second holds a real GIF
// and only claims a huge size, which `more` lays over the file.
test.each([
  ["only calls itself one", png(4, 3), {}, "That file is not a GIF."],
  ["is far too large", sample("blink.gif"), { size: 1e8 }, "Could not open that GIF."],
])("a GIF that %s is refused, and the words stay", async (_, bytes, more, said) => {
  const { draft, take } = await chooser({ ...file("moving.gif", bytes), ...more });
  expect([await take(addGif), draft.media.pictures, draft.text]).toEqual([said, [], "Words"]);
});

// Of three pictures one fails to read, so two remain. `a.mp4` is the one video that is tried.
test("of a large choice, all pictures that can be read are taken, and a video that can't be opened leaves no copy", async () => {
  const clip = sample("clip.mp4");
  const one = file("one.png", png(4, 3));
  const two = file("two.png", png(4, 3));
  const moved = { ...file("moved.png", png(4, 3)), read: () => Promise.reject(new Error("it was moved")) };
  const { app, draft, take } = await chooser(one, moved, file("a.mp4", clip), two, file("b.mov", clip));
  // Without a window there is nothing that could read it.
  expect(await take(addFromGallery)).toBe("Could not open that clip.");
  expect([draft.media.pictures.length, draft.media.clip]).toEqual([2, undefined]);
  expect(await app.program.platform.files.list(app.storage.dirFor("tmp"))).toEqual([]);
});
