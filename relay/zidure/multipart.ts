import { Refusal } from "../server/requests/refusal.ts";

const mostParts = 10;
const longestHeaders = 2000;

/** By their bytes. What keeps a form's files and the call itself ask for the same one, and to read 25 MB takes a while. */
const known = new WeakMap<Uint8Array, Map<string, Buffer>>();

/** A form as browsers send it: texts and files, by the names of their fields. */
export function readForm(bytes: Uint8Array, contentType = ""): Map<string, Buffer> {
  const form = known.get(bytes) ?? read(bytes, contentType);
  known.set(bytes, form);
  return form;
}

function read(bytes: Uint8Array, contentType: string): Map<string, Buffer> {
  const boundary = /^multipart\/form-data\s*;.*?boundary=(?:"([^"]{1,70})"|([^\s;"]{1,70}))/i.exec(
    contentType,
  );
  const mark = Buffer.from(`\r\n--${boundary?.[1] ?? boundary?.[2] ?? ""}`);
  const form = Buffer.from(bytes.buffer, bytes.byteOffset, bytes.length);
  const fields = new Map<string, Buffer>();
  if (!boundary) throw new Refusal(400, "bad_form");
  // The first boundary may have no line before it.
  const isFirst = form.subarray(0, mark.length - 2).equals(mark.subarray(2));
  let at = isFirst ? -2 : form.indexOf(mark);
  for (let parts = 0; at !== -1 && parts <= mostParts; parts++) {
    const start = at + mark.length;
    if (form.subarray(start, start + 2).toString() === "--") return fields;
    const headersEnd = form.indexOf("\r\n\r\n", start);
    const end = form.indexOf(mark, start);
    if (headersEnd < 0 || headersEnd - start > longestHeaders || end < headersEnd + 4) break;
    const name = /;\s*name="([^"]*)"/i.exec(form.subarray(start, headersEnd).toString())?.[1];
    if (name) fields.set(name, form.subarray(headersEnd + 4, end));
    at = end;
  }
  throw new Refusal(400, "bad_form");
}
