import { Family } from "#core/family.ts";
import type { Timer } from "#platform/clock.ts";
import { isFullDisk } from "#platform/platform.ts";

/** So many bytes stay free for what people write, whatever else comes. What the user waits for may take most of them. */
const forWords = { unasked: 200e6, asked: 20e6 };

/** Any program may make room, so the disk is asked again and again while something waits for it. */
const lookEvery = 10_000;

/** Longer than the pause after which whatever the disk has refused is tried again. */
const refusalLasts = 15_000;

/** Whether the disk has room, and who may have it. */
export class DiskRoom extends Family {
  #refusal: Timer | undefined;
  /** How many bytes are still to come of each file that was let in. */
  readonly #coming = new Set<{ bytes: number }>();
  /** The largest file that may come unasked, as far as was seen last. */
  #room = Number.POSITIVE_INFINITY;
  /** The smallest one that had to wait. */
  #waiting = Number.POSITIVE_INFINITY;
  #look: Timer | undefined;

  /** Whether the disk has just refused to keep something that was written here or has come. The quiet session takes nothing in. */
  get isFull(): boolean {
    return this.#refusal !== undefined && !this.app.quiet.decoyActive;
  }

  /** For whoever can't tell the user, or tries again later. Other errors say nothing about the disk. */
  noteRefusal(error: unknown): void {
    if (!isFullDisk(error)) return;
    const wasFull = this.isFull;
    this.#refusal?.stop();
    this.#refusal = this.app.clock.after(refusalLasts, () => {
      this.#refusal = undefined;
      this.app.changed();
    });
    if (!wasFull) this.app.changed();
  }

  /** For what a full disk mustn't refuse, such as signing in: whoever can't get in can't make room. */
  async writeAnyway(write: () => Promise<void>): Promise<void> {
    try {
      await write();
    } catch (error) {
      if (!isFullDisk(error)) throw error;
      await this.app.program.platform.files.lendRoom(write);
    }
  }

  /** A file of so many bytes waits until there is room, or would have to. */
  lacksRoomFor(bytes: number): boolean {
    return bytes > this.#room;
  }

  /**
   * Does what brings so many bytes onto the disk, and has `left` called with what is still to come of them. Gives "noRoom" instead where
   * they would take the room for words. Then `downloads` fetches what it lacks once there is room.
   */
  async take<T>(
    bytes: number,
    isAsked: boolean,
    work: (left: (bytes: number) => void) => Promise<T>,
  ): Promise<T | "noRoom"> {
    await this.#measure();
    const most = isAsked ? this.#room + forWords.unasked - forWords.asked : this.#room;
    if (bytes > most) {
      // Thousands may wait, and are asked for anew with each connection.
      if (this.#waiting === Number.POSITIVE_INFINITY) this.app.log("media", "no_room", { sz: bytes });
      this.#waiting = Math.min(this.#waiting, bytes);
      this.#lookLater();
      return "noRoom";
    }
    const coming = { bytes };
    this.#coming.add(coming);
    try {
      return await work((left) => {
        coming.bytes = left;
      });
    } finally {
      this.#coming.delete(coming);
    }
  }

  async #measure(): Promise<void> {
    const free = await this.app.program.platform.files.freeBytes();
    const coming = [...this.#coming].reduce((sum, { bytes }) => sum + bytes, 0);
    this.#room = free - coming - forWords.unasked;
  }

  #lookLater(): void {
    this.#look ??= this.app.clock.after(lookEvery, async () => {
      this.#look = undefined;
      await this.#measure();
      if (this.lacksRoomFor(this.#waiting)) return this.#lookLater();
      this.#waiting = Number.POSITIVE_INFINITY;
      this.app.media.downloads.drainHeldMedia();
    });
  }
}
