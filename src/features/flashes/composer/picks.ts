/*
 * Turns what the user chose, from their data in the app, from the device, or by drop and paste,
 * into functions that post one item each. All sources are first brought into the same shape, a
 * kind, a size and a way to read. Reading, checking and sending wait until such a function is run.
 * Its result is a reason to show to the user, or `undefined` when there is none.
 */
import type { AppState } from "#core/hall.ts";
import { isVideoFile } from "#features/media/composing/file-types.ts";
import { askPickSource, dataItemBytes, pickFromData } from "#features/media/data/data-media-picker.ts";
import type { ChosenFile } from "#platform/platform.ts";
import { largestPicture, scaledOrWhyNot, tooLarge } from "#ui/choose-picture.ts";
import type { Place } from "#ui/over/place.ts";
import { notPosted } from "../posting.ts";
import { canPlay } from "./can-play.tsx";
import type { Post } from "./post-all.ts";

/** What is to be posted, before it is read. */
interface Pick {
  readonly kind: "image" | "audio" | "video";
  /** Where it is known. Nothing that is too large is read. */
  readonly size: number;
  /**
   * `undefined` means that the bytes couldn't be had, which ends in `notPosted`.
   */
  readonly read: () => Promise<Uint8Array | undefined>;
}

/** Lets the user choose. Gives how to post each, in the order of choosing; nothing when they left. */
export async function pickPhotosAndVideos(here: Place): Promise<Post[]> {
  const { app } = here;
  const source = await askPickSource(here, {
    title: "Vazad photos or videos",
    noun: "Photos and videos",
    tabs: ["media"],
  });
  if (source === "data") {
    const picked = await pickFromData(here, ["media"]);
    return picked.map((item) => {
      // An unknown size counts as 0, so such an item isn't refused by its size before it is read.
      const { mediaKind, mediaSize: size = 0 } = item.message;
      const kind = mediaKind === "video" ? "video" : "image";
      return postOf(app, { kind, size, read: () => dataItemBytes(app, item) });
    });
  }
  const kinds = ["image/*", "video/*"];
  // Without a source no file dialog opens, and the empty list results in no posts.
  const files = source ? await app.program.platform.desk.chooseFiles({ kinds, several: true }) : [];
  return postsOfFiles(app, files);
}

/** Makes posts of files that were chosen, dropped or pasted. */
export function postsOfFiles(app: AppState, files: readonly ChosenFile[]): Post[] {
  // Whatever isn't recognised as a video goes the way of pictures.
  return files.map((file) => postOf(app, pickOf(isVideoFile(file) ? "video" : "image", file)));
}

export async function pickAudio(here: Place): Promise<Post[]> {
  const { app } = here;
  const source = await askPickSource(here, { title: "Audio Vazad", noun: "Audio files", tabs: ["voice"] });
  if (source === "data") {
    const picked = await pickFromData(here, ["voice"], { multi: false });
    return picked.map((item) =>
      postOf(app, {
        kind: "audio",
        size: item.message.mediaSize ?? 0,
        read: () => dataItemBytes(app, item),
      }),
    );
  }
  const files = source ? await app.program.platform.desk.chooseFiles({ kinds: ["audio/*"] }) : [];
  return files.map((file) => postOf(app, pickOf("audio", file)));
}

function pickOf(kind: Pick["kind"], file: ChosenFile): Pick {
  return { kind, size: file.size, read: () => file.read() };
}

const unplayable = "That file can't be played here, and so can't be posted.";

/** Nothing is read before its turn has come, and nothing leaves that this window can't show. */
function postOf(app: AppState, pick: Pick): Post {
  const { posting } = app.flashes;
  // The kind picks the sender now, when the post is made. The sender is called once the bytes are
  // ready.
  const send = {
    image: (bytes: Uint8Array) => posting.postImageStory(bytes),
    audio: (bytes: Uint8Array) => posting.postAudioStory(bytes),
    video: (bytes: Uint8Array) => posting.postVideoStory(bytes),
  }[pick.kind];
  return async () => {
    // The hold covers reading and checking. `send` is returned without being awaited, so the
    // release follows as soon as sending has begun, and comes after a failure too.
    const release = posting.hold();
    try {
      const ready = await bytesOrWhyNot(app, pick);
      return typeof ready === "string" ? ready : send(ready);
    } finally {
      release();
    }
  };
}

async function bytesOrWhyNot(app: AppState, { kind, read, size }: Pick): Promise<Uint8Array | string> {
  const { limits } = app.media;
  if (kind === "image") {
    // Judged by the stated size, before any bytes are read.
    if (size > largestPicture) return tooLarge;
    const bytes = await read();
    if (!bytes) return notPosted;
    // Pictures are asked for as JPEG within the limits of the photo picker, whatever type they
    // had.
    const how = { ...limits.photoPickerLimits, type: "image/jpeg" } as const;
    return scaledOrWhyNot(app.program.platform, bytes, how);
  }
  if (size > limits.mediaMaxBytes)
    return limits.refusalOf(size, kind === "video" ? "This video" : "This audio");
  const bytes = await read();
  if (!bytes) return notPosted;
  // Playing needs the bytes, so this check comes last, after the cheaper one by size.
  return (await canPlay(bytes, kind)) ? bytes : unplayable;
}
