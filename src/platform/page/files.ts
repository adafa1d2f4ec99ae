import { type Files, PlatformError } from "../platform.ts";

type HostFiles = Omit<Files, "read" | "write">;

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
    const { code = "gone", message = "the other side is gone" } = await answer.json();
    throw new PlatformError(code, message);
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
  };
}
