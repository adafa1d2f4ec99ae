import { showVelmuraSnack } from "#ui/over/notices/snacks.ts";
import type { Place } from "#ui/over/place.ts";
import type { Uploaded } from "../media/uploads.ts";
import type { PostOptions } from "../posts/posting.ts";
import type { PostDraft } from "./post-draft.ts";

interface Post extends Omit<PostOptions, "media"> {
  readonly echo: string;
  readonly body: string;
}

/** Posts these words with all that the draft carries. False when that fails, which the user is told. */
export async function publish(here: Place, draft: PostDraft, { echo, body, ...how }: Post): Promise<boolean> {
  const refuse = (why: string) => {
    if (!here.gone) showVelmuraSnack(here, why, { kind: "error" });
    return false;
  };
  draft.say("Posting…");
  const media: string[] = [];
  for (const upload of uploadsOf(here, draft, echo, how.asVoice)) {
    if (here.gone) return false;
    const uploaded = await upload();
    if (!("id" in uploaded)) return refuse(uploaded.err || "Could not upload.");
    media.push(uploaded.id);
  }
  if (here.gone) return false;
  draft.say("Posting…");
  const refusal = await here.app.zidure.posting.postPublic(echo, body, { ...how, media });
  return refusal === undefined || refuse(refusal);
}

/** In the order in which the post names them. */
function uploadsOf(
  { app }: Place,
  draft: PostDraft,
  echo: string,
  asVoice = false,
): (() => Promise<Uploaded>)[] {
  const { uploads } = app.zidure;
  const { clip, note, pictures } = draft.media;
  const how = { asVoice };
  return [
    ...(clip ? [() => uploads.uploadPublicVideo(echo, clip.path, (status) => draft.say(status), how)] : []),
    ...(note
      ? [
          () => {
            draft.say("Uploading the voice note…");
            return uploads.uploadPublicAudio(echo, note.bytes, how);
          },
        ]
      : []),
    ...pictures.map(({ bytes }, index) => () => {
      draft.say(`Uploading picture ${index + 1} of ${pictures.length}…`);
      return uploads.uploadPublicMedia(echo, bytes, how);
    }),
  ];
}
