/*
 * Attaches pictures, GIFs and clips to a draft, taken from the device, from chats, from the
 * camera, or from a drop or paste. The gallery tools share `addMedia`, which asks for a source and
 * follows it; device files and chat picks are both split into pictures and at most one video.
 * Pictures are passed to `draft.media` as functions that read their bytes when called. The draft
 * is asked with `admits()` before a source or the camera is opened, and a place that has gone in
 * the meantime gets no error notice.
 */
import { withCamera } from "#features/media/camera/open-camera.ts";
import type { Captured } from "#features/media/camera/review.ts";
import { isVideoFile } from "#features/media/composing/file-types.ts";
import type { Transferred } from "#features/media/composing/transferred.ts";
import type { DataPick } from "#features/media/data/data-index.ts";
import {
  askPickSource,
  dataItemBytes,
  dataItemTmpPath,
  pickFromData,
} from "#features/media/data/data-media-picker.ts";
import { logError } from "#platform/log-error.ts";
import type { ChosenFile } from "#platform/platform.ts";
import { largestPicture } from "#ui/choose-picture.ts";
import { showVelmuraSnack } from "#ui/over/notices/snacks.ts";
import type { Place } from "#ui/over/place.ts";
import { isGifBytes } from "../media/gifs.ts";
import type { ReadPicture } from "./attachments.ts";
import type { PostDraft } from "./post-draft.ts";

/** A tool of the composer, which the user has tapped. */
type Tool = (here: Place, draft: PostDraft) => Promise<void>;

const shelves = ["media"] as const;

/**
 * Without `mediaOnly` the choice may be mixed. With "video" the user can choose just one, with
 * "image" several.
 */
interface Wish {
  readonly title: string;
  readonly noun: string;
  /** Only these. */
  readonly mediaOnly?: "image" | "video";
}

/** Adds pictures, and the first video if there is none yet. */
export const addFromGallery: Tool = (here, draft) =>
  addMedia(here, draft, { title: "Add to your post", noun: "Gallery" });

export const addPictures: Tool = (here, draft) =>
  addMedia(here, draft, { title: "Add pictures", noun: "Photos", mediaOnly: "image" });

export const addClip: Tool = (here, draft) =>
  addMedia(here, draft, { title: "Add a clip", noun: "Videos", mediaOnly: "video" });

/**
 * Both sources end in the same check of the bytes, because a file's name doesn't prove what it
 * holds. Choosing nothing ends quietly; an error on the way becomes the notice of `orSay`.
 */
export const addGif: Tool = async (here, draft) => {
  if (!draft.media.admits()) return;
  const source = await askPickSource(here, { title: "Add a GIF", noun: "Files", tabs: shelves });
  if (source)
    await orSay(here, "Could not open that GIF.", async () => {
      const gif = await (source === "device" ? chosenGif(here) : gifFromChats(here));
      if (!gif || here.gone) return;
      if (isGifBytes(gif)) await draft.media.addPictures([async () => gif]);
      else showVelmuraSnack(here, "That file is not a GIF.", { kind: "error" });
    });
};

export const addFromCamera: Tool = async (here, { media }) => {
  if (!media.admits()) return;
  // Tells the camera whether the capture was really attached, by comparing with what stood there
  // before: two pictures that became three give true, two that stayed two give false. This needs
  // `media.pictures` to be a new list after an addition, since a list changed in place would have
  // the same length on both sides.
  const take = async ({ file, isVideo }: Captured) => {
    const { clip, pictures } = media;
    if (isVideo) await media.addClip(file);
    else await media.addPictures([() => file.read()]);
    return media.clip !== clip || media.pictures.length > pictures.length;
  };
  await withCamera(here, take, { isPublic: true });
};

/** Adds what was dropped on the post or pasted, as soon as nothing else is being added. */
export async function addBrought(
  here: Place,
  draft: PostDraft,
  { files, folders }: Transferred,
  only: Wish["mediaOnly"],
): Promise<void> {
  if (folders > 0) showVelmuraSnack(here, "Folders cannot be sent — drop the files inside them");
  // The wait may be long, so whether the place is still there and the draft still admits anything
  // is asked after it, not before.
  await draft.until(() => !draft.busy);
  if (!here.gone && files.length > 0 && draft.media.admits()) await attachFiles(draft, files, only);
}

async function addMedia(here: Place, draft: PostDraft, { title, noun, mediaOnly }: Wish): Promise<void> {
  if (!draft.media.admits()) return;
  const source = await askPickSource(here, { title, noun, tabs: shelves });
  if (source === "device")
    await orSay(here, "Could not open those pictures.", () => fromDevice(here, draft, mediaOnly));
  if (source === "data") await fromChats(here, draft, mediaOnly);
}

async function fromDevice(here: Place, draft: PostDraft, only: Wish["mediaOnly"]): Promise<void> {
  const kinds = only ? [`${only}/*`] : ["image/*", "video/*"];
  const { desk } = here.app.program.platform;
  await attachFiles(draft, await desk.chooseFiles({ kinds, several: only !== "video" }), only);
}

/** The user may have chosen or dropped anything: what can't be used is told as a picture that can't. */
async function attachFiles(
  { media }: PostDraft,
  files: readonly ChosenFile[],
  only: Wish["mediaOnly"],
): Promise<void> {
  // With "video" each file counts as a video and with "image" none does. An `.mp4` dropped where
  // only pictures are taken thus goes to `addPictures` and is reported there, instead of
  // vanishing.
  const isVideo = (file: ChosenFile) => only === "video" || (only !== "image" && isVideoFile(file));
  const pictures = files.filter((file) => !isVideo(file));
  // Just the first: of `one.png`, `a.mp4` and `b.mov`, the picture and `a.mp4` are added.
  const video = files.find(isVideo);
  if (pictures.length > 0) await media.addPictures(pictures.map(readerOf));
  if (video) await media.addClip(video);
}

/**
 * The size is compared before reading, so a file over the limit is never loaded into memory. Its
 * `undefined` stands for a picture that can't be used, which leaves the others unaffected.
 */
function readerOf(file: ChosenFile): ReadPicture {
  return async () => (file.size > largestPicture ? undefined : file.read());
}

async function fromChats(here: Place, { media }: PostDraft, only: Wish["mediaOnly"]): Promise<void> {
  const picks = await pickFromData(here, shelves, { mediaOnly: only, multi: only !== "video" });
  const isVideo = ({ message }: DataPick) => message.mediaKind === "video";
  const pictures = picks.filter((pick) => !isVideo(pick));
  const video = picks.find(isVideo);
  if (pictures.length > 0)
    await media.addPictures(pictures.map((pick) => () => dataItemBytes(here.app, pick)));
  // The path comes from a function, so that a draft with no room left can refuse the clip before
  // any copy is made.
  if (video) await media.addClipCopy(() => dataItemTmpPath(here.app, video));
}

async function chosenGif({ app }: Place): Promise<Uint8Array | undefined> {
  const [file] = await app.program.platform.desk.chooseFiles({ kinds: [".gif"] });
  // Thrown rather than returned, as `undefined` already means that nothing was chosen and would
  // end without a notice.
  if (file && file.size > largestPicture) throw new Error("it is too large for a picture");
  return file?.read();
}

async function gifFromChats(here: Place): Promise<Uint8Array | undefined> {
  const [pick] = await pickFromData(here, shelves, { mediaOnly: "image", multi: false });
  return pick && dataItemBytes(here.app, pick);
}

/**
 * The error stops here, after it is logged, so the tool that called ends normally and the draft
 * stays as it was before the failing step.
 */
async function orSay(here: Place, failure: string, work: () => Promise<void>): Promise<void> {
  try {
    await work();
  } catch (error) {
    logError(here.app.log, "public_media", error);
    if (!here.gone) showVelmuraSnack(here, failure, { kind: "error" });
  }
}
