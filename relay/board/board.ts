import { boardCategories, mostInPost } from "#records/board.ts";
import type { Relay } from "../relay.ts";
import { waitBriefly } from "../server/disk/database.ts";
import type { Pieces } from "../server/disk/sweeps.ts";
import type { Calls } from "../server/requests/calls.ts";
import { Allowance } from "./allowance.ts";
import { type BoardFile, openBoardFile } from "./board-file.ts";
import { Passes } from "./passes.ts";
import { Posts } from "./posts.ts";
import { Reports } from "./reports.ts";

/** The support board: tickets, reviews and reports of abuse. Nobody signs in to it. */
export class Board {
  readonly calls: Calls;
  readonly #file: BoardFile;
  readonly #passes: Passes;
  readonly #reports: Reports;

  constructor(
    private readonly relay: Relay,
    readonly folder: string,
    name = "local",
  ) {
    this.#file = openBoardFile(folder);
    const allowance = new Allowance(relay, this.#file);
    this.#passes = new Passes(relay, this.#file);
    this.#reports = new Reports(relay, this.#file, allowance);
    this.calls = {
      "GET /api/board/meta": () => ({ env: name, categories: [...boardCategories] }),
      "GET /api/board/pow": () => relay.work.challenge(),
      ...this.#passes.calls,
      ...new Posts(relay, this.#file, this.#passes, allowance).calls,
      ...this.#reports.calls,
    };
  }

  /**
   * For a call that writes to the board: counts it against its address, and gives the largest body that it may have.
   * This comes before the body is read, so that nobody can make the relay hold many large ones.
   */
  admit(method: string, path: string, address: string): number | undefined {
    if (method !== "POST" || !Object.hasOwn(this.calls, `POST ${path}`)) return undefined;
    const { limits, rates } = this.relay;
    rates.count(`board ${address}`, limits.boardPostsPerMinute);
    if (path === "/api/board/abuse/report") return limits.reportBytes;
    // Inside JSON, a log's quotes and line breaks take twice the room.
    return path === "/api/board/log" ? 2 * mostInPost.logBytes : limits.callBytes;
  }

  /** From here on, requests wait for the file. */
  serve(): void {
    waitBriefly(this.#file);
  }

  *sweep(): Pieces {
    yield* this.#passes.sweep();
    yield* this.#reports.sweep();
    // Leaves no second copy of what was deleted.
    this.#file.pragma("wal_checkpoint(TRUNCATE)");
  }

  close(): void {
    this.#file.close();
  }
}
