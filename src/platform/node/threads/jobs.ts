/*
 * Spreads jobs over a few worker threads that stay alive between jobs. The public methods hand a
 * call to `#run`, which refuses it after a stop, lets `#choose` pick or start a thread, and counts
 * the job as that thread's load until it settles. Jobs that take a signal get one that also fires
 * on stop. Stopping goes in order: abort, wait for the jobs, then end the threads.
 */
import { availableParallelism } from "node:os";
import { type Jobs, PlatformError } from "../../platform.ts";
import { Thread } from "./thread.ts";

/**
 * One processor is left for the main thread, and more than four threads are never used: 2
 * processors give 1 thread, 4 give 3, and 16 give 4. The outer bound keeps it at 1 on a single
 * processor.
 */
const most = Math.max(1, Math.min(4, availableParallelism() - 1));

/** Hands each job to the thread that has the least to do; threads start when they are needed. */
export class JobThreads implements Jobs {
  /**
   * `busy` is the number of jobs a thread was given that haven't settled yet.
   */
  #threads: { thread: Thread; jobs: Jobs; busy: number }[] = [];
  #running = new Set<Promise<unknown>>();
  #stopping = new AbortController();

  constructor(
    private readonly folder: string,
    private readonly failed: (error: unknown) => void,
  ) {}

  sealFile(job: Parameters<Jobs["sealFile"]>[0]): Promise<string> {
    return this.#run((jobs) => jobs.sealFile({ ...job, signal: this.#until(job.signal) }));
  }

  openFile(job: Parameters<Jobs["openFile"]>[0]): Promise<void> {
    return this.#run((jobs) => jobs.openFile({ ...job, signal: this.#until(job.signal) }));
  }

  resealFile(job: Parameters<Jobs["resealFile"]>[0]): Promise<string> {
    return this.#run((jobs) => jobs.resealFile({ ...job, signal: this.#until(job.signal) }));
  }

  joinTracks(job: Parameters<Jobs["joinTracks"]>[0]): Promise<void> {
    return this.#run((jobs) => jobs.joinTracks({ ...job, signal: this.#until(job.signal) }));
  }

  digestFile(job: Parameters<Jobs["digestFile"]>[0]): Promise<string> {
    return this.#run((jobs) => jobs.digestFile({ ...job, signal: this.#until(job.signal) }));
  }

  sumPart(job: Parameters<Jobs["sumPart"]>[0]): Promise<string> {
    return this.#run((jobs) => jobs.sumPart(job));
  }

  checkFile(job: Parameters<Jobs["checkFile"]>[0]): Promise<number> {
    return this.#run((jobs) => jobs.checkFile({ ...job, signal: this.#until(job.signal) }));
  }

  stretchPin(job: Parameters<Jobs["stretchPin"]>[0]): Promise<Uint8Array> {
    // No signal goes along here, so `stop` waits for the full calculation. The same holds for the
    // other jobs that are passed on as they are.
    return this.#run((jobs) => jobs.stretchPin(job));
  }

  checkPack(job: Parameters<Jobs["checkPack"]>[0]): Promise<string> {
    return this.#run((jobs) => jobs.checkPack(job));
  }

  argon2id(job: Parameters<Jobs["argon2id"]>[0]): Promise<Uint8Array> {
    return this.#run((jobs) => jobs.argon2id(job));
  }

  solvePowChallenge(
    job: Parameters<Jobs["solvePowChallenge"]>[0],
  ): Promise<{ nonce: string; tries: number }> {
    return this.#run((jobs) => jobs.solvePowChallenge({ ...job, signal: this.#until(job.signal) }));
  }

  async stop(): Promise<void> {
    this.#stopping.abort();
    // Threads are ended after this, so that aborted jobs can still tidy up their files. A failed
    // job doesn't keep the others from being awaited.
    await Promise.allSettled(this.#running);
    await Promise.all(this.#threads.map(({ thread }) => thread.stop()));
  }

  #until(signal: AbortSignal | undefined): AbortSignal {
    return signal ? AbortSignal.any([signal, this.#stopping.signal]) : this.#stopping.signal;
  }

  async #run<T>(work: (jobs: Jobs) => Promise<T>): Promise<T> {
    if (this.#stopping.signal.aborted) throw new PlatformError("gone", "no more jobs are taken");
    const chosen = this.#choose();
    const result = work(chosen.jobs);
    this.#running.add(result);
    // Nothing is awaited between the choice and this line, so two calls in a row can't both take
    // the same thread for idle.
    chosen.busy++;
    try {
      return await result;
    } finally {
      chosen.busy--;
      this.#running.delete(result);
    }
  }

  #choose() {
    // A thread that has ended by itself is dropped here, which makes room for a new one.
    this.#threads = this.#threads.filter(({ thread }) => thread.running);
    const [idlest] = this.#threads.toSorted((a, b) => a.busy - b.busy);
    // A new thread starts when none is idle and there is still room. With room for 4 and loads of
    // 2, 1 and 1, a fourth is started; with loads of 2, 1, 1 and 3, the job goes to the first
    // thread that has 1.
    if (idlest && (idlest.busy === 0 || this.#threads.length >= most)) return idlest;
    const thread = new Thread("job-thread", { folder: this.folder }, this.failed);
    const started = { thread, jobs: thread.bridge.remote<Jobs>("jobs"), busy: 0 };
    this.#threads.push(started);
    return started;
  }
}
