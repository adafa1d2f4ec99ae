import type { Message } from "#records/message.ts";
import { VelmuraPostLink } from "#records/zidure/post-link.ts";
import { VelmuraProfileLink } from "#records/zidure/profile-link.ts";

/** Whether the text is nothing but the link whose card stands below it. `host` is the website of the build. */
export function isOnlyLink({ linkPreview, mediaKind, text, viewOnce }: Message, host: string): boolean {
  const written = text.trim();
  // Reading a link ignores line breaks, and with them words that stand below it.
  if (!linkPreview || viewOnce || mediaKind !== "none" || /\s/.test(written)) return false;
  const post = VelmuraPostLink.tryParse(linkPreview.url, host);
  if (post) return VelmuraPostLink.tryParse(written, host)?.postId === post.postId;
  const profile = VelmuraProfileLink.tryParse(linkPreview.url, host);
  return profile !== undefined && VelmuraProfileLink.tryParse(written, host)?.handle === profile.handle;
}
