/*
 * Passes archive jobs on to worker threads, with one new thread for each job. A job goes through
 * `#run`, which refuses it after a stop and keeps it in `#running`, and then `#inThread`, which
 * starts the thread and stops it whatever the outcome. Stopping aborts a signal that is merged
 * into the jobs that take one, and waits for what is still running. A foreign archive stretches
 * this scheme: its job stays unfinished for as long as the archive is open, since the end of the
 * job would end the thread.
 */
import type { Archives, ForeignArchive } from "../../archives.ts";
import { PlatformError } from "../../platform.ts";
import { Thread } from "./thread.ts";

/** Each job gets a thread of its own, which takes the memory that it needed along when it ends. */
export class ArchiveThreads implements Archives {
  readonly #running = new Set<Promise<unknown>>();
  readonly #stopping = new AbortController();

  constructor(
    private readonly folder: string,
    private readonly failed: (error: unknown) => void,
  ) {}

  write(job: Parameters<Archives["write"]>[0]) {
    return this.#run((archives) => archives.write({ ...job, signal: this.#until(job.signal) }));
  }

  read(job: Parameters<Archives["read"]>[0]) {
    return this.#run((archives) => archives.read({ ...job, signal: this.#until(job.signal) }));
  }

  restore(job: Parameters<Archives["restore"]>[0]) {
    return this.#run((archives) => archives.restore({ ...job, signal: this.#until(job.signal) }));
  }

  /**
   * Gets no stop signal, like `chainIn` and `keepState`, so `stop` waits until such a job has run
   * its course.
   */
  manifest(job: Parameters<Archives["manifest"]>[0]) {
    return this.#run((archives) => archives.manifest(job));
  }

  writeDelta(job: Parameters<Archives["writeDelta"]>[0]) {
    return this.#run((archives) => archives.writeDelta({ ...job, signal: this.#until(job.signal) }));
  }

  chainIn(job: Parameters<Archives["chainIn"]>[0]) {
    return this.#run((archives) => archives.chainIn(job));
  }

  keepState(job: Parameters<Archives["keepState"]>[0]) {
    return this.#run((archives) => archives.keepState(job));
  }

  /** Opens an archive of another program. Its thread has all of it in memory, and lasts until it is closed. */
  async openForeign(job: Parameters<Archives["openForeign"]>[0]): Promise<ForeignArchive> {
    const { promise: whenOpened, resolve: opened } = Promise.withResolvers<ForeignArchive>();
    const over = new AbortController();
    const ends = AbortSignal.any([over.signal, this.#stopping.signal]);
    // The job hands the archive out through `opened` in its middle, then waits. `close` aborts
    // `over`, which lets it go on to close the archive, and returns when the thread has stopped
    // too.
    const running = this.#run(async (archives) => {
      const archive = await archives.openForeign({ ...job, signal: this.#until(job.signal) });
      opened({
        opened: archive.opened,
        chats: archive.chats,
        messages: (chat) => archive.messages(chat),
        async close() {
          over.abort();
          await running;
        },
      });
      // An abort that came before this line fires no further event, so waiting for one would never
      // end.
      if (!ends.aborted) await new Promise((resolve) => ends.addEventListener("abort", resolve));
      await archive.close();
    });
    // `whenOpened` alone would stay pending if the thread failed before the archive was open. The
    // second entry brings that failure to the caller.
    return Promise.race([whenOpened, running.then(() => whenOpened)]);
  }

  async stop(): Promise<void> {
    this.#stopping.abort();
    // No job can join the set once the signal is aborted, so this covers them all. Failures belong
    // to the callers and don't disturb the stop.
    await Promise.allSettled(this.#running);
  }

  #until(signal: AbortSignal | undefined): AbortSignal {
    return signal ? AbortSignal.any([signal, this.#stopping.signal]) : this.#stopping.signal;
  }

  async #run<T>(work: (archives: Archives) => Promise<T>): Promise<T> {
    if (this.#stopping.signal.aborted) throw new PlatformError("gone", "no more jobs are taken");
    const running = this.#inThread(work);
    this.#running.add(running);
    try {
      return await running;
    } finally {
      this.#running.delete(running);
    }
  }

  async #inThread<T>(work: (archives: Archives) => Promise<T>): Promise<T> {
    const thread = new Thread("archive-thread", { folder: this.folder }, this.failed);
    try {
      return await work(thread.bridge.remote<Archives>("archives"));
    } finally {
      await thread.stop();
    }
  }
}
