import type { Answer } from "./calls.ts";

/** An envelope as it came in. Who sent it is there only when the relay was told. */
export interface ReceivedItem {
  to: string[];
  dev: string | undefined;
  type: string;
  ciphertext: string;
  from: string | undefined;
  wake: string | undefined;
}

/** What a test puts between the relay and its callers, to listen in and to stage faults. */
export interface Staging {
  readonly received: ReceivedItem[];
  /** When a request to this path may go on. */
  released(path: string): Promise<void>;
  /** The answer to a path in place of doing anything. */
  staged(path: string, method?: string): Answer | undefined;
  /** What was asked for is done and not answered, or answered with this status by something on the way. */
  withheld(what: string, method?: string): { status: number | undefined } | undefined;
  refuseJoin(): void;
  /** Sends an event to an account, or doesn't. */
  pass(account: string, event: string, send: () => Promise<void>): Promise<void>;
}
