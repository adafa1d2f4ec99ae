import { type Files, PlatformError } from "../platform.ts";

type HostFiles = Omit<Files, "read" | "write" | "copyIn">;

/** The host's files. Whole ones stream over HTTP, so that no large file holds up the calls behind it. */
export function pageFiles(host: HostFiles, key: string): Files {
  const transfer = async (path: string, how: RequestInit, exclusive = false): Promise<Response> => {
    const asked = new URLSearchParams({ path, ...(exclusive && { exclusive: "yes" }) });
    const answer = await fetch(`/file?${asked}`, {
      ...how,
      headers: { authorization: `Bearer ${key}` },
    }).catch((error: Error) => {
      throw new PlatformError("gone", error.message);
    });
    if (answer.ok) return answer;
    throw failureOf(await answer.json());
  };
  return {
    ...host,
    async read(path) {
      return new Uint8Array(await (await transfer(path, {})).arrayBuffer());
    },
    async write(path, data, how) {
      // Chromium sends a blob ten times as fast as the same bytes.
      await transfer(path, { method: "PUT", body: new Blob([data as BlobPart]) }, how?.exclusive);
    },
    // The browser streams it from the disk. `fetch` wouldn't tell how far it is.
    copyIn: (path, { content }, { onCopied, signal } = {}) =>
      new Promise((resolve, reject) => {
        signal?.throwIfAborted();
        const request = new XMLHttpRequest();
        const abort = () => request.abort();
        signal?.addEventListener("abort", abort);
        request.upload.onprogress = ({ loaded }) => onCopied?.(loaded);
        request.onloadend = () => {
          signal?.removeEventListener("abort", abort);
          if (request.status === 204) resolve();
          else reject(signal?.aborted ? signal.reason : failureOf(request.response ?? {}));
        };
        request.open("PUT", `/file?${new URLSearchParams({ path, fill: "yes" })}`);
        request.setRequestHeader("authorization", `Bearer ${key}`);
        request.responseType = "json";
        request.send(content);
      }),
  };
}

function failureOf({
  code = "gone",
  message = "the other side is gone",
}: Partial<PlatformError>): PlatformError {
  return new PlatformError(code, message);
}
