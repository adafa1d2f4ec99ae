import { PlatformError } from "../../platform.ts";

/** A browser's error can quote a description or a server with its password, so only its name is passed on. */
export function unquoted(error: unknown): PlatformError {
  const name = error instanceof Error ? error.name : "Error";
  return new PlatformError(
    name === "NotAllowedError" || name === "SecurityError" ? "refused" : "failed",
    name,
  );
}

export async function unquoting<T>(work: () => Promise<T>): Promise<T> {
  try {
    return await work();
  } catch (error) {
    throw unquoted(error);
  }
}
