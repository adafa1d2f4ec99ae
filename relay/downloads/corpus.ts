/*
 * Gives out the content of one JSON file when its version is higher than the one the asker has.
 * The file is looked at on each request but parsed again only when its modification time has
 * changed.
 */
import { readFileSync, statSync } from "node:fs";
import { asInteger, readJsonObject } from "#core/json.ts";
import type { Calls, Fields } from "../server/requests/calls.ts";

/** Rewordings of the assistant's answers, from a file that whoever runs the relay may write at any time. */
export class Corpus {
  #read: { changedAt: number; content: Fields | undefined } | undefined;

  constructor(private readonly file: string) {}

  readonly calls: Calls = {
    "GET /api/corpus": ({ query }) => {
      const content = this.#content();
      // A missing version counts as 0, and so does a missing `have`: such an asker gets the file
      // from version 1 on.
      const isNewer = (asInteger(content?.version) ?? 0) > (Number(query.get("have")) || 0);
      return content && isNewer ? content : { unchanged: true };
    },
  };

  #content(): Fields | undefined {
    const changedAt = statSync(this.file, { throwIfNoEntry: false })?.mtimeMs;
    // Without a file there is nothing to give, and the asker is told that nothing has changed.
    if (changedAt === undefined) return undefined;
    if (this.#read?.changedAt !== changedAt)
      this.#read = {
        changedAt,
        content: readJsonObject(readFileSync(this.file, "utf8")) as Fields | undefined,
      };
    return this.#read.content;
  }
}
