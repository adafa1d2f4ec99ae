import type { MediaKind } from "#records/message.ts";

const kinds: Partial<Record<MediaKind, string>> = {
  none: "text",
  image: "photo",
  video: "video",
  voice: "voice",
  file: "file",
};

/** What a message is called when a person is reported. */
export function reportKindOf(kind: MediaKind): string {
  return kinds[kind] ?? "other";
}
