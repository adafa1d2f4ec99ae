/*
 * Carries a draft from the writer's hands to the public side. `homeOf` finds the echo that the
 * post goes to, or tells the user that there is none. `publish` then gives the draft's tries a way
 * to upload its media and a way to post the words with what the uploads brought. Each step writes
 * its status through `draft.say`.
 */
import { showVelmuraSnack } from "#ui/over/notices/snacks.ts";
import type { Place } from "#ui/over/place.ts";
import type { Uploaded } from "../media/uploads.ts";
import type { PostOptions } from "../posts/posting.ts";
import { noVoice } from "../service/refusal-texts.ts";
import type { PostDraft } from "./post-draft.ts";
import type { Brought } from "./post-tries.ts";

interface Post extends Omit<PostOptions, "draft" | "media"> {
  readonly echo: string;
  readonly body: string;
}

/** Where the user's own posts go. Without their @handle, which may be gone meanwhile, they are told. */
export function homeOf(here: Place): string | undefined {
  const home = here.app.zidure.profile.myVoice?.id;
  if (!home) showVelmuraSnack(here, noVoice, { kind: "error" });
  return home;
}

/** Posts these words with all that the draft carries. False when that fails, which the user is told. */
export function publish(here: Place, draft: PostDraft, { echo, body, ...how }: Post): Promise<boolean> {
  draft.say("Posting…");
  return draft.tries.post(
    here,
    [echo, how.asVoice, ...draft.media.all.map(({ id }) => id)],
    () => uploaded(here, uploadsOf(here, draft, echo, how.asVoice)),
    (sent) => {
      // Said again, because the uploads put their own status in its place.
      draft.say("Posting…");
      return here.app.zidure.posting.postPublic(echo, body, { ...how, ...sent });
    },
  );
}

async function uploaded(here: Place, uploads: readonly (() => Promise<Uploaded>)[]): Promise<Brought> {
  const media: string[] = [];
  for (const upload of uploads) {
    // Looked at between uploads only: one that has begun is awaited, and the next doesn't start.
    if (here.gone) break;
    const one = await upload();
    // The first failure ends the loop, so later media aren't sent. An empty reason gets the
    // general words too.
    if (!("id" in one)) return { err: one.err || "Could not upload." };
    media.push(one.id);
  }
  return { media };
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
  // Functions, not promises: nothing is sent until `uploaded` calls them one by one. A note and
  // two pictures give three, with the note first.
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
