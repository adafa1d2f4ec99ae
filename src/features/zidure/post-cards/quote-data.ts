import type { AppState } from "#core/hall.ts";
import { PublicEcho } from "#records/zidure/public-echo.ts";
import { EchoPost, VoiceRef, type WaveCard } from "#records/zidure/public-post.ts";
import { addresses, mediaIds } from "../service/echo-api.ts";

/** What a card shows of a post that another one quotes. */
export interface EchoQuoteData {
  readonly echoId: string;
  readonly postId: string;
  readonly echoName: string;
  readonly author: string;
  readonly title: string;
  readonly body: string;
  /** There is more of it. */
  readonly cut: boolean;
  /** Where its picture lies. */
  readonly image: string | undefined;
  /** Only its ids are shown: nobody has the rest any more, or the user doesn't want to read it. */
  readonly missing: boolean;
}

/** Nothing for a post that carries no other. */
export function quoteDataOf(
  { zidure }: AppState,
  { ref, refCut, refPost }: EchoPost,
): EchoQuoteData | undefined {
  if (!ref) return undefined;
  if (refPost && zidure.wants(refPost)) return quoted(refPost, refCut);
  const nothing = { echoName: "", author: "", title: "", body: "", cut: false, image: undefined };
  return { ...nothing, echoId: ref.echo, postId: ref.id, missing: true };
}

/** `cut` says that the post is only the beginning of one. */
export function quoted({ echo, post }: WaveCard, cut = false): EchoQuoteData {
  const shown = post.media.find((id) => !mediaIds.isAudio(id));
  return {
    echoId: echo.id,
    postId: post.id,
    echoName: PublicEcho.display(echo),
    author: post.voice ? VoiceRef.display(post.voice) : EchoPost.letters(post),
    title: post.title ?? "",
    body: post.body,
    cut,
    image: shown && addresses.media(echo.id, mediaIds.isVideo(shown) ? mediaIds.posterOf(shown) : shown),
    missing: false,
  };
}
