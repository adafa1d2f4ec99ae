import { b64u, utf8 } from "#crypto/primitives/encoding.ts";
import { concatBytes, randomBytes } from "#crypto/primitives/primitives.ts";

/** A field, or a file under the name that the service expects. */
export type Part =
  | readonly [field: string, text: string]
  | readonly [field: string, file: Uint8Array, fileName: string, type: string];

/** Writes a form with files, as browsers do. All names in it are our own. */
export function formOf(parts: readonly Part[]): { type: string; body: Uint8Array } {
  const boundary = `velmura-${b64u(randomBytes(18))}`;
  const pieces = parts.flatMap(([field, value, fileName, type]) => {
    const file = fileName ? `; filename="${fileName}"\r\ncontent-type: ${type}` : "";
    const head = `--${boundary}\r\ncontent-disposition: form-data; name="${field}"${file}\r\n\r\n`;
    return [utf8(head), typeof value === "string" ? utf8(value) : value, utf8("\r\n")];
  });
  const body = concatBytes(...pieces, utf8(`--${boundary}--\r\n`));
  return { type: `multipart/form-data; boundary=${boundary}`, body };
}
