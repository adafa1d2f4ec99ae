import { statfsSync } from "node:fs";
import type { IncomingMessage } from "node:http";
import { day } from "#core/durations.ts";
import type { Limits } from "../limits.ts";
import type { Call } from "../requests/calls.ts";
import { addressOf } from "../requests/http.ts";
import { Refusal } from "../requests/refusal.ts";
import { lineOf, networkOf, ownMachine } from "./lines.ts";

/** What comes to the disk. Whatever matters more still fits when there is no room for the rest. */
export type Brought = "backups" | "files" | "messages";

/** For a message, which gets no answer: it is sent again on a new connection, while a refused one would be lost. */
export class NoRoom extends Error {}

/** Strangers may have begun very many uploads. To add up what these will still bring takes so much of the time at most. */
const addingUp = 0.05;

interface Taken {
  readonly since: number;
  bytes: number;
}

/**
 * How much of the disk one line into the internet takes in a day. Accounts and keys cost nothing, so lines are counted, in
 * memory alone. Programs on this machine only have to leave what others need.
 */
export class DiskShare {
  #taken = new Map<string, Taken>();
  /** What has begun to come in one request. */
  #coming = 0;
  /** What uploads that have begun will still bring: as it was added up last, and with those that began since. */
  #expected = { bytes: 0, until: 0 };

  constructor(
    private readonly folder: string,
    private readonly limits: Limits,
    private readonly addUpExpected: () => number,
  ) {}

  /** Refuses what a line will bring when there is no room, and else counts it. */
  take(what: Brought, address: string, bytes: number): void {
    if (!this.takes(what, address, bytes)) throw new Refusal(507, "no_room");
  }

  /** Refuses a call of which most is kept when there is no room for it, and else counts it. */
  takeBody({ address, bytes }: Call, what: Brought = "files"): void {
    this.take(what, address, bytes.length);
  }

  takes(what: Brought, address: string, bytes: number): boolean {
    const isMessage = what === "messages";
    // Uploads leave more free than messages need, so these needn't ask how much is still to come.
    const free = this.#free - (isMessage ? 0 : this.#coming + this.#stillExpected);
    const { line, network } = this.#takenBy(isMessage ? "messages" : "uploads", address);
    const { diskShare } = this.limits;
    const isOver = (taken: Taken, share: number) => taken.bytes + bytes > share * (free + taken.bytes);
    // All lines of a network may take little more than one of them, or somebody who has thousands could fill the disk.
    const isTooMuch =
      lineOf(address) !== ownMachine && (isOver(line, diskShare) || isOver(network, (1 + diskShare) / 2));
    if (bytes + this.#spared(what) > free || isTooMuch) return false;
    line.bytes += bytes;
    network.bytes += bytes;
    if (!isMessage) this.#expected.bytes += bytes;
    return true;
  }

  /** For what was counted and won't come. */
  giveBack(address: string, bytes: number): void {
    for (const taken of Object.values(this.#takenBy("uploads", address)))
      taken.bytes = Math.max(0, taken.bytes - bytes);
  }

  /**
   * Refuses files that come in one request when there is no room for them, and else counts them. Call what it gives when the request has
   * ended.
   */
  begin(request: IncomingMessage, most: number): () => void {
    const bytes = Math.min(Number(request.headers["content-length"] ?? most), most);
    this.take("files", addressOf(request), bytes);
    this.#expected.bytes -= bytes;
    this.#coming += bytes;
    return () => {
      this.#coming -= bytes;
    };
  }

  /**
   * Refuses a part of something where there is no room for it. All of it was counted when it began, but another program may have filled the
   * disk since.
   */
  expectRoom(bytes: number): void {
    if (bytes + 2 * this.limits.messagesSpareBytes > this.#free) throw new Refusal(507, "no_room");
  }

  /** What there is no room for any more, in words. */
  get refused(): string | undefined {
    const free = this.#free;
    if (free <= this.#spared("messages")) return "nobody can send anything";
    if (free <= this.#spared("files"))
      return "texts still go, but no photos, videos and files, and no backups";
    return free <= this.#spared("backups") ? "no backups are taken" : undefined;
  }

  get #stillExpected(): number {
    const began = performance.now();
    if (began >= this.#expected.until) {
      const bytes = this.addUpExpected();
      const now = performance.now();
      this.#expected = { bytes, until: now + (now - began) / addingUp };
    }
    return this.#expected.bytes;
  }

  get #free(): number {
    const { bavail, bsize } = statfsSync(this.folder);
    return bavail * bsize;
  }

  #spared(what: Brought): number {
    const { backupsSpareBytes, filesSpareBytes, messagesSpareBytes } = this.limits;
    return { backups: backupsSpareBytes, files: filesSpareBytes, messages: messagesSpareBytes }[what];
  }

  #takenBy(what: "messages" | "uploads", address: string): { line: Taken; network: Taken } {
    const now = performance.now();
    // The oldest stand first.
    for (const [old, { since }] of this.#taken) {
      if (now - since < day) break;
      this.#taken.delete(old);
    }
    const by = (whom: string) => {
      const taken = this.#taken.get(whom) ?? { since: now, bytes: 0 };
      this.#taken.set(whom, taken);
      return taken;
    };
    return { line: by(`${what} ${lineOf(address)}`), network: by(`${what} of ${networkOf(address)}`) };
  }
}
