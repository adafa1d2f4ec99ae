import { PlatformError } from "./platform.ts";

/** Something that its end has overtaken: a call, or the history behind the lock. It is nobody's fault. */
export class Over extends PlatformError {
  constructor(message = "it is over") {
    super("over", message);
  }
}

/** Asks for the code: of what a thread or the host throws, only that and the text arrive. */
export function isOver(error: unknown): boolean {
  return error instanceof PlatformError && error.code === "over";
}

/** Nothing when its end has overtaken the work. */
export async function unlessOver<T>(work: Promise<T>): Promise<T | undefined> {
  try {
    return await work;
  } catch (error) {
    if (isOver(error)) return undefined;
    throw error;
  }
}
