/*
 * Turns the user's choice, from their chats or their files, into a description of the media that
 * can be read later. Nothing is read or copied while choosing: the caller gets a function, read
 * for a picture and copy for a video, and the work happens when it is called. Both can give
 * undefined.
 */
import type { AppState } from "#core/hall.ts";
import { isVideoFile } from "#features/media/composing/file-types.ts";
import {
  askPickSource,
  dataItemBytes,
  dataItemTmpPath,
  pickFromData,
} from "#features/media/data/data-media-picker.ts";
import type { ChosenFile } from "#platform/platform.ts";
import { largestPicture, scaledOrWhyNot } from "#ui/choose-picture.ts";
import type { Place } from "#ui/over/place.ts";

/** What a Vazad is made of, before it is read. */
export type FlashMedia =
  | { readonly video: false; readonly read: () => Promise<Uint8Array | undefined> }
  /** Makes a copy that whoever asks disposes of. */
  | { readonly video: true; readonly copy: () => Promise<string | undefined> };

const scaling = { longest: 2400, quality: 92, type: "image/jpeg" } as const;

/** Lets the user choose a photo or a video, of their own files or of their chats. Nothing when they left. */
export async function chooseFlashMedia(here: Place): Promise<FlashMedia | undefined> {
  const { app } = here;
  const tabs = ["media"] as const;
  const source = await askPickSource(here, { title: "Your Vazad", noun: "Gallery", tabs });
  if (source === "data") {
    const [pick] = await pickFromData(here, tabs, { multi: false });
    if (!pick) return undefined;
    return pick.message.mediaKind === "video"
      ? { video: true, copy: () => dataItemTmpPath(app, pick) }
      : { video: false, read: () => dataItemBytes(app, pick) };
  }
  const kinds = ["image/*", "video/*"];
  // No source means that the user left, and the empty list then makes the result undefined.
  const [file] = source ? await app.program.platform.desk.chooseFiles({ kinds }) : [];
  return file && mediaOfFile(app, file, isVideoFile(file));
}

export function mediaOfFile({ program, storage }: AppState, file: ChosenFile, video: boolean): FlashMedia {
  const { platform } = program;
  if (!video)
    return {
      video,
      read: async () => {
        // Asked before reading, so a file that is too large never gets into memory.
        if (file.size > largestPicture) return undefined;
        const bytes = await file.read();
        const scaled = await scaledOrWhyNot(platform, bytes, scaling);
        // A string is the reason why it couldn't be scaled; the bytes then go on as they were.
        return typeof scaled === "string" ? bytes : scaled;
      },
    };
  return {
    video,
    copy: async () => {
      const path = await storage.newScratchFile(file.name);
      // After a failure the caller never learns the path and couldn't dispose of it, so the
      // unfinished copy is removed here before the error goes on.
      try {
        await platform.files.copyIn(path, file);
        return path;
      } catch (error) {
        await storage.disposeTmp(path);
        throw error;
      }
    },
  };
}
