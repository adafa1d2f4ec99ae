import { Mp4OutputFormat, Output, StreamTarget, type StreamTargetChunk } from "mediabunny";
import type { OpenFile } from "../../platform.ts";

/**
 * An MP4 that grows on the disk while it is being recorded. Its index comes last, so it needs no further pass, and only
 * that is kept in memory.
 */
export class Mp4File {
  readonly output: Output;
  #failure: unknown;

  constructor(private readonly file: OpenFile) {
    const write = async ({ data, position }: StreamTargetChunk) => {
      try {
        await file.write(position, data);
      } catch (error) {
        // The library would only say that its stream has failed.
        this.#failure ??= error;
        throw error;
      }
    };
    this.output = new Output({
      format: new Mp4OutputFormat({ fastStart: false }),
      target: new StreamTarget(new WritableStream({ write }), { chunked: true, chunkSize: 1 << 16 }),
    });
  }

  async finish(): Promise<void> {
    try {
      await this.output.finalize();
      await this.file.flush();
    } catch (error) {
      throw this.#failure ?? error;
    } finally {
      await this.file.close();
    }
  }

  /** What is on the disk by then can't be played. */
  async giveUp(): Promise<void> {
    await this.output.cancel().catch(() => {});
    await this.file.close().catch(() => {});
  }
}
