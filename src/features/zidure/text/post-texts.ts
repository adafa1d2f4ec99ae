import { Family } from "#core/family.ts";
import { RecentMap } from "#core/recent-map.ts";
import type { Piece, readMarkdown } from "./markdown.ts";

const mostKept = 300;

/** The texts of posts as they were read last, since lists draw the same ones over and over. */
export class PostTexts extends Family {
  readonly #read = this.untilLock(new RecentMap<readonly Piece[]>(mostKept));

  /** `read` comes with the views that show posts, so that the first script does without it. */
  of(text: string, linkify: boolean, read: typeof readMarkdown): readonly Piece[] {
    const key = (linkify ? "+" : "-") + text;
    const pieces = this.#read.get(key) ?? read(text, { linkify });
    this.#read.set(key, pieces);
    return pieces;
  }
}
