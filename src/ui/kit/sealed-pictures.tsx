/*
 * Paints one JPEG in the browser and seals it twice into the app's storage, once whole and once
 * without its start, so that a view can be shown with an avatar that decodes and one that doesn't.
 * The hook returns an empty object while there are no paths yet. Each file's key is put into
 * `avatarKeys` as soon as the file is written.
 */
import { useId } from "react";
import type { AppState } from "#core/hall.ts";
import { useAppState } from "../app-scope.tsx";
import { useRead } from "../use-read.ts";

/** A good picture and a damaged one, where avatars lie on disk. */
export function useSealedPictures(): { good?: string; damaged?: string } {
  const app = useAppState();
  const id = useId();
  return useRead(() => sealPictures(app, id), [app, id]).value ?? {};
}

export async function paintedPicture(): Promise<Uint8Array> {
  const canvas = new OffscreenCanvas(240, 160);
  const pen = canvas.getContext("2d") as OffscreenCanvasRenderingContext2D;
  const sky = pen.createLinearGradient(0, 0, 240, 160);
  sky.addColorStop(0, "#2a9d8f");
  sky.addColorStop(1, "#e9c46a");
  pen.fillStyle = sky;
  pen.fillRect(0, 0, 240, 160);
  pen.fillStyle = "white";
  // Seven radians is more than a full turn (about 6.28), so the circle closes.
  pen.arc(120, 80, 48, 0, 7);
  pen.fill();
  const picture = await (await canvas.convertToBlob({ type: "image/jpeg" })).arrayBuffer();
  return new Uint8Array(picture);
}

/** Several exhibits do this at once, and each file has a key of its own. */
async function sealPictures({ storage }: AppState, id: string) {
  const picture = await paintedPicture();
  await storage.init();
  const seal = async (name: string, bytes: Uint8Array) => {
    const { key, path } = await storage.sealAndWrite("profile", id + name, bytes);
    // The key is filed under the bare file name: a path `a/b/x.enc` gives the entry `x.enc`.
    storage.avatarKeys.set(path.slice(path.lastIndexOf("/") + 1), key);
    return path;
  };
  // The cut is made before sealing, so the damaged file has a valid key and fails only as a
  // picture: the JPEG start marker went with its first 100 bytes.
  return {
    good: await seal("good.jpg.enc", picture),
    damaged: await seal("damaged.jpg.enc", picture.subarray(100)),
  };
}
