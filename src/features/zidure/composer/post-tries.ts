import { sameValues } from "#core/same-data.ts";
import { showVelmuraSnack } from "#ui/over/notices/snacks.ts";
import type { Place } from "#ui/over/place.ts";
import { type PostOptions, uncleanMedia } from "../posts/posting.ts";

/** The ids of what was uploaded, or why it wasn't: nothing where the user knows. */
export type Brought = { readonly media: readonly string[] } | { readonly err: string | undefined };

/**
 * The tries at one post. What was uploaded for one that failed is named by the next one, too: by that the service knows it for the
 * same post, where the first had arrived and only its answer was lost.
 */
export class PostTries {
  #last: { readonly of: readonly unknown[]; readonly media: readonly string[] } | undefined;

  constructor(
    /** The name of what is posted, if that is kept under one. */
    private readonly draft?: string,
  ) {}

  /** `of` is all that the uploads depend on. False when it wasn't posted, which the user is told. */
  async post(
    here: Place,
    of: readonly unknown[],
    upload: () => Promise<Brought>,
    send: (sent: Pick<PostOptions, "draft" | "media">) => Promise<string | undefined>,
  ): Promise<boolean> {
    const last = this.#last && sameValues(this.#last.of, of) ? this.#last : undefined;
    const brought = last ?? (await upload());
    // The lock may have come. What was uploaded goes from the service by itself.
    if (here.gone) return false;
    if ("err" in brought) return refuse(here, brought.err);
    this.#last = { of, media: brought.media };
    const refusal = await send({
      draft: this.draft && JSON.stringify([this.draft, of]),
      media: brought.media,
    });
    if (refusal === undefined) return true;
    if (refusal !== uncleanMedia || !last) return refuse(here, refusal);
    // The uploaded files went with an earlier version of the post, or were left for too long.
    this.#last = undefined;
    return this.post(here, of, upload, send);
  }
}

function refuse(here: Place, why: string | undefined): false {
  if (why !== undefined && !here.gone) showVelmuraSnack(here, why, { kind: "error" });
  return false;
}
