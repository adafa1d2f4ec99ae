/*
 * Turns whatever was thrown into a PlatformError with one of the platform's codes. The table of
 * Node's codes is tried first, then aborts, then the prefixes of TLS errors, and the rest becomes
 * "failed" with its own text.
 */
import { PlatformError, type PlatformErrorCode } from "../platform.ts";

const known: Record<string, [PlatformErrorCode, string]> = {
  ENOENT: ["missing", "no such file"],
  EEXIST: ["exists", "there is such a file already"],
  ENOSPC: ["full", "the disk is full"],
  EDQUOT: ["full", "the disk is full"],
  // `net/health/reachability.ts` matches these texts, so they must not change.
  ENOTFOUND: ["lookup", "failed host lookup"],
  EAI_AGAIN: ["lookup", "failed host lookup"],
  EAI_FAIL: ["lookup", "failed host lookup"],
  ENODATA: ["lookup", "failed host lookup"],
  ECONNRESET: ["reset", "connection reset"],
  EPIPE: ["reset", "connection reset"],
  ECONNABORTED: ["reset", "software caused connection abort"],
  ECONNREFUSED: ["refused", "connection refused"],
  ENETUNREACH: ["refused", "network unreachable"],
  EHOSTUNREACH: ["refused", "host unreachable"],
  ETIMEDOUT: ["timeout", "connection timed out"],
  ERR_SOCKET_CONNECTION_TIMEOUT: ["timeout", "connection timed out"],
};

/** The one place where Node's errors become the platform's. */
export function platformError(error: unknown, about = ""): PlatformError {
  // Passing an error through twice changes nothing, though a new `about` is then ignored.
  if (error instanceof PlatformError) return error;
  const cause = error as NodeJS.ErrnoException;
  const where = about && `: ${about}`;
  // Anything can be thrown, even null, hence the `?.`; such a value ends up below as its text.
  const found = cause?.code === undefined ? undefined : known[cause.code];
  if (found) return new PlatformError(found[0], `${found[1]}${where}`);
  if (cause?.name === "AbortError") return new PlatformError("aborted", "aborted");
  const text = cause instanceof Error ? cause.message : String(cause);
  // The prefixes count only at the start of a code, EPROTO anywhere in it.
  // ERR_TLS_CERT_ALTNAME_INVALID, for example, becomes "tls".
  const tls = /^(ERR_TLS|ERR_SSL|CERT_|DEPTH_|SELF_SIGNED|UNABLE_TO|ERR_OSSL)|EPROTO/.test(cause?.code ?? "");
  return new PlatformError(tls ? "tls" : "failed", `${text}${where}`);
}
