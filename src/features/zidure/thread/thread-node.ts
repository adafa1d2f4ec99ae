import type { PnPhoto, VoiceRef } from "#records/zidure/public-post.ts";
import type { PublicClip } from "../media/media-carousel.tsx";
import type { EchoQuoteData } from "../post-cards/quote-data.ts";

/** One post or reply as a thread shows it. */
export interface ThreadNode<Source = unknown> {
  readonly id: string;
  /** What it answers. */
  readonly parentId: string | undefined;
  /** The mark under which it was written: four letters and a digit. */
  readonly tag: string;
  readonly mine: boolean;
  readonly byConductor: boolean;
  readonly body: string;
  readonly at: number;
  readonly removed: boolean;
  readonly title: string;
  /** Where its pictures lie. */
  readonly images: readonly string[];
  readonly clip: PublicClip | undefined;
  readonly audioId: string | undefined;
  readonly badge: string | undefined;
  readonly pav: string | undefined;
  /** The @handle that it was posted as. */
  readonly voice: VoiceRef | undefined;
  readonly photo: PnPhoto | undefined;
  /** The public echo that it belongs to. */
  readonly echoId: string | undefined;
  readonly quote: EchoQuoteData | undefined;
  /** A Chapter that begins its thread. */
  readonly chapterRoot: boolean;
  /** What it was made of. */
  readonly source: Source;
}

/** A Vazad whose day is over: only its replies are left. */
export function hasEnded(node: ThreadNode): boolean {
  const { audioId, body, clip, images, quote, removed, title } = node;
  return !removed && !title && !body.trim() && !quote && !clip && !audioId && images.length === 0;
}
