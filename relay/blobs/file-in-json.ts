import { readBase64 } from "#crypto/primitives/encoding.ts";
import { Refusal } from "../server/requests/refusal.ts";

const beginning = /"ciphertext"\s*:\s*"/;
/** All that may stand beside the file. */
const longestRest = 10_000;

/**
 * Takes a file out of JSON while it comes, and leaves the rest with an empty text in its place. Read as a whole, a large one
 * would hold everybody up for seconds.
 */
export async function* fileInJson(
  body: AsyncIterable<Uint8Array>,
  rest: Uint8Array[],
): AsyncGenerator<Uint8Array> {
  let around = "";
  /** What of the file's text wasn't given yet. */
  let text = "";
  let next: "beginning" | "file" | "end" = "beginning";
  for await (const piece of body) {
    // Byte by byte, since a piece may end within a character.
    let come = Buffer.from(piece).toString("latin1");
    if (next === "beginning") {
      come = around + come;
      const found = beginning.exec(come);
      const from = found ? found.index + found[0].length : come.length;
      around = come.slice(0, from);
      come = come.slice(from);
      if (found) next = "file";
    }
    if (next === "file") {
      const end = come.indexOf('"');
      text = (text + come.slice(0, end < 0 ? undefined : end)).replaceAll("\\/", "/");
      // The last characters may belong to the next ones.
      const ready = end < 0 ? Math.max(0, Math.floor((text.length - 1) / 4) * 4) : text.length;
      yield bytesOf(text.slice(0, ready), end >= 0);
      text = text.slice(ready);
      come = end < 0 ? "" : come.slice(end);
      if (end >= 0) next = "end";
    }
    around += come;
    if (around.length > longestRest) throw new Refusal(413, "too_large");
  }
  if (next === "beginning") throw new Refusal(400, "bad_request", { field: "ciphertext" });
  rest.push(Buffer.from(around, "latin1"));
}

function bytesOf(text: string, isLast: boolean): Uint8Array {
  const bytes = readBase64(text);
  // Only the last ones may end with "=".
  if (!bytes || (!isLast && bytes.length * 4 !== text.length * 3)) throw new Refusal(422, "bad_ciphertext");
  return bytes;
}
