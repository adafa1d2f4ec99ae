import type { Files } from "#platform/platform.ts";

/** In Velmura's own folder: in the system's temporary one, another user could swap a video between check and play. */
export function learnFolder({ support }: Files): string {
  return `${support}/velmura-learn`;
}
