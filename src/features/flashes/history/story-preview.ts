/*
 * Names media by their kind, even with a body; anything else goes by its trimmed words, or "Vazad"
 * if blank.
 */
import { verbatim, type Words } from "#ui/language/lang.ts";
import type { StoryItem } from "../story-item.ts";

const mediaNames = new Map([
  ["image", "Photo Vazad"],
  ["video", "Video Vazad"],
  ["audio", "Audio Vazad"],
]);

/** What the user's history calls it. */
export function storyPreview({ body = "", kind }: StoryItem): Words {
  const words = body.trim();
  return mediaNames.get(kind) ?? (words ? verbatim(words) : "Vazad");
}
