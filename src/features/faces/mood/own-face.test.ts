/*
 * Sends a face from a friend's app to a real page and looks at the pixels that come of it. A
 * drawing is turned into a photo and a mask inside the page, and these make up the face card. The
 * reaction is sent first and photographed bare, then come faces and a reaction that don't fit, and
 * then the proper card, which has to change the same bubble. A last reaction with a very large
 * face checks how much is drawn.
 */
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { sealMedia } from "#crypto/media/media.ts";
import { toBase64 } from "#crypto/primitives/encoding.ts";
import { programFolder } from "#platform/node/threads/thread.ts";
import type { Json } from "#records/message.ts";
import { inChat, inWindow } from "#test/at-home.ts";
import { drawnFace } from "#test/drawn-face.ts";
import { png } from "#test/pictures.ts";
import { publisherKey } from "#test/publisher.ts";
import { publishReactions } from "#test/reaction-pack.ts";
import { encodeFaceSet, type FaceCard } from "../rig/face-card.ts";
import { FaceRig } from "../rig/face-rig.ts";

const drawing = readFileSync(join(programFolder, "test/samples/face.svg"), "utf8");
const patient = { timeout: 30_000 };

test("a contact's own face comes into their reaction and onto their avatar, and a hostile one does no harm", {
  timeout: 150_000,
}, async () => {
  const { friend, page, relay } = await inChat({ width: 400, height: 800 }, { publisherKey });
  await publishReactions(relay);
  await inWindow(page, async ({ faces: { packs } }) => {
    for (const entry of await packs.mmFetchIndex()) await packs.mmGetPack(entry);
  });
  /** The drawing as a photo, and its outline. */
  const [photo, mask] = await inWindow(
    page,
    async (_, svg) => {
      const image = new Image();
      image.src = `data:image/svg+xml,${encodeURIComponent(svg)}`;
      await image.decode();
      const paint = async (type: string, draw: (pen: OffscreenCanvasRenderingContext2D) => void) => {
        const canvas = new OffscreenCanvas(320, 320);
        const pen = canvas.getContext("2d");
        if (pen) draw(pen);
        // A plain array of numbers is handed back from the page, and the card below makes bytes of
        // it again.
        return [...new Uint8Array(await (await canvas.convertToBlob({ type })).arrayBuffer())];
      };
      return [
        await paint("image/jpeg", (pen) => pen.drawImage(image, 0, 0, 320, 320)),
        await paint("image/png", (pen) => {
          // A new canvas fills with black, so the mask is a white oval of 180 by 240 pixels on
          // black.
          pen.fillRect(0, 0, 320, 320);
          pen.fillStyle = "white";
          // An end angle of 7 is more than a full turn of about 6.28, so the ellipse is closed.
          pen.ellipse(160, 160, 90, 120, 0, 0, 7);
          pen.fill();
        }),
      ] as const;
    },
    drawing,
  );
  // The outline is given for the same 320 pixels that the photo and the mask have.
  const rig = FaceRig.fromMlKit(drawnFace(), 320);
  const card: FaceCard = { edge: 320, jpeg: new Uint8Array(photo), mask: new Uint8Array(mask), rig };
  const send = async (body: Json) => {
    await friend.app.outgoing.sealFanOut(friend.chat.contact.accountId ?? "", body);
  };
  // The picture itself goes to the relay sealed. The message carries only where it lies, its key
  // and its size.
  const sendFace = async (face: FaceCard) => {
    const bytes = encodeFaceSet({ style: "toon", moods: new Map([["neutral", face]]) });
    const { blob, keyB64: key } = await sealMedia(bytes);
    const blobId = await friend.app.relay.uploadBlob("image/jpeg", blob, { holders: 1 });
    await send({ face: { blobId, key, contentType: "image/jpeg", size: bytes.length } });
  };
  /** What the bubble shows where the face goes. */
  const bubble = page.getByTestId("reaction-bubble");
  const look = async () => toBase64(new Uint8Array(await bubble.screenshot({ animations: "disabled" })));

  // With less motion, MmComposite stays on its first frame, so two looks at the bubble don't
  // differ merely because the animation went on.
  await page.emulateMedia({ reducedMotion: "reduce" });
  await send({ mid: "own", mm: { p: "faces", t: "slow_clap", i: "self" } });
  await bubble.waitFor();
  // No face has been sent yet, so this is the reaction without one.
  const before = await look();
  expect(await page.getByTestId("mood-avatar").count()).toBe(0);
  // One photo is a PNG of 9 by 9 pixels instead of a JPEG of 320, and one mask has sides of 20,000
  // pixels.
  await sendFace({ ...card, jpeg: png(9, 9) });
  await sendFace({ ...card, mask: png(20_000, 20_000) });
  await send({ mid: "wrong", mm: { p: "../faces", t: "slow_clap", i: "self" } });
  // Sent after the unfitting messages, so its arrival shows that the chat still takes in what
  // follows them.
  friend.say("still here");
  await page.getByText("still here").last().waitFor();
  await sendFace(card);
  // The mood was noted with the first reaction and shows now that the face is here, without
  // another reaction.
  await page.getByTestId("mood-avatar").waitFor();
  await expect.poll(async () => (await look()) !== before, patient).toBe(true);

  // However large a pack wants the face, only what can be seen of it is drawn.
  await send({ mid: "near", mm: { p: "faces", t: "close_up", i: "self" } });
  // The first is a canvas on which nothing is drawn yet. The poll goes on until the middle is
  // neither of the two.
  const bare = ["0,0,0,0", "40,160,90,255"];
  const middle = () => bubble.nth(1).locator("canvas").evaluate(middleOf);
  await expect.poll(async () => bare.includes(await middle()), patient).toBe(false);
  // paintDorideZede asks the mesh for at most three times the side of the frame, whatever the
  // track says. This drawing of one pixel needs next to no room itself.
  const largest = await inWindow(page, async ({ faces }) => {
    const image = await createImageBitmap(new ImageData(1, 1));
    const nothing = { image, from: [], to: [], edge: 1, width: 1, height: 1, tint: undefined };
    return faces.mesh.draw(nothing)?.width;
  });
  expect(largest).toBeLessThan(1000);
});

/**
 * Runs inside the page, so it can use nothing of this module. The four channels come out joined by
 * commas, as in `bare`.
 */
function middleOf(canvas: Element): string {
  const pen = (canvas as HTMLCanvasElement).getContext("2d");
  return `${pen?.getImageData(70, 70, 1, 1).data}`;
}
