import type { EchoPost } from "#records/zidure/public-post.ts";
import { addresses, mediaIds } from "../service/echo-api.ts";
import type { PublicClip } from "./media-carousel.tsx";

/** What a post carries beside its words, by its addresses. */
export interface PostMediaAddresses {
  readonly images: readonly string[];
  readonly clip: PublicClip | undefined;
  /** The id of its voice note. */
  readonly audio: string | undefined;
}

interface Where {
  readonly echo: { readonly id: string };
  readonly post: Pick<EchoPost, "media">;
}

/** Ids that no address can be made of are left out, and each is there once. */
export function postMediaOf({ echo, post }: Where): PostMediaAddresses {
  const at = (id: string) => addresses.media(echo.id, id);
  const images = post.media.filter((id) => !mediaIds.isVideo(id) && !mediaIds.isAudio(id)).map(at);
  const video = post.media.find(mediaIds.isVideo);
  const [url, poster] = video ? [at(video), at(mediaIds.posterOf(video))] : [];
  return {
    images: [...new Set(images.filter((image) => image !== undefined))],
    clip: url && poster ? { url, poster } : undefined,
    audio: mediaIds.audioOf(post.media),
  };
}
