import { type FingerReader, PlatformError } from "../../platform.ts";
import type { BusObject } from "./bus.ts";
import { Machine, patiently, within } from "./machine.ts";

const service = "net.reactivated.Fprint";
const manager = `${service}.Manager`;
const device = `${service}.Device`;

/** For the user that this program runs as. */
const thisUser = "";

/** After as many strange fingers the user is asked in another way. */
const mostMisses = 3;

/** The service is started by the first question, just when the user has logged in and the lock wants to offer it. */
const longestStart = 5000;

/** The computer's own login can't use the reader meanwhile, so a prompt that nobody answers ends. */
const longest = 30_000;

/** The reader of a Linux computer, for which the system has no prompt of its own. Only the service's word counts. */
export class LinuxFingerReader implements FingerReader {
  readonly #end = new AbortController();

  constructor(private readonly machine: Machine) {}

  async possible(): Promise<boolean> {
    const fingers = await this.machine.ask(enrolledFingers);
    return fingers !== undefined && fingers > 0;
  }

  async verify(cancelled: AbortSignal, missed: () => void): Promise<boolean> {
    const signal = within(longest, cancelled, this.#end.signal);
    // With the connection that claimed it, the service lets go of the reader, also when it answers too late.
    const own = new Machine(this.machine.env, this.machine.root);
    const claimed = new AbortController();
    signal.addEventListener("abort", () => own.close(), { signal: claimed.signal });
    try {
      const reader = await find(own);
      await reader.call(`${device}.Claim`, "s", thisUser);
      claimed.abort();
      try {
        for (let misses = 0; misses < mostMisses; misses++) {
          if (await scan(reader, signal)) return true;
          missed();
        }
        return false;
      } finally {
        await reader.call(`${device}.Release`).catch(() => {});
      }
    } finally {
      await own.close();
    }
  }

  stop(): void {
    this.#end.abort();
  }
}

async function find(machine: Machine): Promise<BusObject> {
  const [path] = await machine
    .bus("system", service, "/net/reactivated/Fprint/Manager")
    .call(`${manager}.GetDefaultDevice`);
  return machine.bus("system", service, String(path));
}

const enrolledFingers = patiently(longestStart, async (machine) => {
  const reader = await find(machine);
  const [enrolled] = await reader.call(`${device}.ListEnrolledFingers`, "s", thisUser);
  return (enrolled as string[]).length;
});

/** Waits for a finger that can be read, and gives whether it is the user's. */
async function scan(reader: BusObject, signal: AbortSignal): Promise<boolean> {
  const over = new AbortController();
  const outcome = new Promise<boolean>((resolve, reject) => {
    const cancel = () => reject(new PlatformError("aborted", "cancelled"));
    const lost = () => reject(new PlatformError("failed", "the reader has gone"));
    const take = (result: unknown, isOver: unknown) => {
      if (result === "verify-match") resolve(true);
      else if (result === "verify-no-match") resolve(false);
      // After anything else, the finger only has to be laid on again.
      else if (isOver) lost();
    };
    const start = async () => {
      const stop = await reader.follow(`${device}.VerifyStatus`, take, lost);
      if (over.signal.aborted) return stop();
      over.signal.addEventListener("abort", stop);
      if (signal.aborted) return cancel();
      signal.addEventListener("abort", cancel, { signal: over.signal });
      await reader.call(`${device}.VerifyStart`, "s", "any");
    };
    start().catch(reject);
  });
  try {
    return await outcome;
  } finally {
    over.abort();
    await reader.call(`${device}.VerifyStop`).catch(() => {});
  }
}
