import { EchoPost } from "#records/zidure/public-post.ts";

/** A number that each device makes of the same text alike. */
export function toneHash(text: string): number {
  let hash = 0;
  for (let at = 0; at < text.length; at++) hash = (Math.imul(hash, 31) + text.charCodeAt(at)) & 0x7fffffff;
  return hash;
}

/** Which of eight tones a name has. */
export function v4MarkTone(text: string): number {
  return toneHash(text) & 7;
}

/** The tones of the rows of a list: two neighbours never have the same. */
export function v4MarkTones(texts: readonly (string | undefined)[]): (number | undefined)[] {
  let last: number | undefined;
  return texts.map((text) => {
    const tone = text === undefined ? undefined : v4MarkTone(text);
    last = tone !== undefined && tone === last ? (tone + 1) & 7 : tone;
    return last;
  });
}

/** The short tag under which the owner of a key is known: four letters and a digit. */
export function v4TagOf(pub: string): string {
  return EchoPost.tag({ pn: pub });
}
