import type { SealedFile } from "#records/zidure/communities/community-post.ts";
import type { PnPhoto, VoiceRef } from "#records/zidure/public-post.ts";
import type { IconName } from "#ui/elements/icons/icon.tsx";
import { verbatim, type Words } from "#ui/language/lang.ts";

export type NotifKind = "mentions" | "likes" | "replies" | "reposts" | "update";

/** Who did it, or a sign for what was done. */
export type NotifFace =
  | {
      readonly tag: string;
      readonly voice: VoiceRef | undefined;
      readonly pav: string | undefined;
      readonly photo: PnPhoto | undefined;
    }
  | { readonly icon: IconName; readonly danger?: boolean };

/** What the post looks like: a public picture by its address, or the sealed one of a community. */
export interface NotifPicture {
  readonly address?: string | undefined;
  readonly sealed?: { readonly community: string; readonly file: SealedFile };
  readonly isClip: boolean;
  readonly testId: string;
}

/** Where a tap leads. */
export type NotifTarget =
  | { readonly to: "post" | "thread"; readonly echo: string; readonly post: string }
  | { readonly to: "community"; readonly community: string }
  | { readonly to: "communityThread"; readonly community: string; readonly post: string }
  | { readonly to: "wallet" };

/** One line among the notifications. It is plain data, so that those that stay the same can be told from the others. */
export interface NotifEntry {
  /** Kept for those that the user deletes, so its form can't change. */
  readonly id: string;
  readonly kind: NotifKind;
  readonly at: number;
  readonly title: Words;
  readonly body?: Words | undefined;
  /** Who and where, as they are written. */
  readonly detail?: string;
  readonly face: NotifFace;
  readonly picture?: NotifPicture | undefined;
  readonly target: NotifTarget;
  /** It came since the user last opened the list. */
  readonly isNew?: boolean;
  /** The mention that it tells of, which can be taken out of the list. */
  readonly mention?: string;
  readonly testId: string;
}

/** An entry before its time is known. */
export interface NotifFound {
  /** When it happened, or the next best. */
  readonly own: number;
  /** Under this name it is remembered when it was first noticed. Without one, its own time counts. */
  readonly noticed?: string;
  readonly entryAt: (at: number) => NotifEntry;
}

/** More than two lines have room for. A Chapter has thousands of words. */
const longestWords = 300;

/** What people wrote, in one line. */
export function inOneLine(text: string): string {
  return text.slice(0, longestWords).replace(/\s+/gu, " ").trim();
}

/** A post by its title, or else its beginning. */
export function titleOrWords({ title, words }: { title: string | undefined; words: string }): string {
  return inOneLine(title || words);
}

/** What people wrote, as it is; nothing where they wrote nothing. */
export function verbatimIfAny(text: string): Words | undefined {
  return text ? verbatim(text) : undefined;
}
