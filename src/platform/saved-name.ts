import { utf8 } from "#crypto/primitives/encoding.ts";

/** A name has 255 bytes on disk, and a taken one gets a number. */
const mostBytes = 240;
const longestExtension = 20;

/** What breaks the line, what turns the writing round so that "fdp.exe" reads "exe.pdf", and what Windows refuses. */
const unfit = /[\p{Cc}\p{Cs}\p{Zl}\p{Zp}\p{Bidi_Control}<>:"|?*]/gu;
const windowsDevice = /^(con|prn|aux|nul|(com|lpt)[\d¹²³]|con(in|out)\$) *(\.|$)/i;

/** Makes a name from anybody one that stays inside its folder on every system. Empty when nothing is left of it. */
export function savedName(wanted: string): string {
  const last = wanted.slice(Math.max(wanted.lastIndexOf("/"), wanted.lastIndexOf("\\")) + 1);
  const [base, extension] = splitName(withoutEndDots(last.replace(unfit, "_")));
  const letters = [...base].slice(0, mostBytes);
  while (utf8(letters.join("") + extension).length > mostBytes) letters.pop();
  const kept = letters.join("");
  // Where a name without an extension is cut, what follows a dot in it would become one.
  const name = withoutEndDots(kept !== base && !extension ? kept.replaceAll(".", "_") : kept + extension);
  return windowsDevice.test(name) ? `_${name}` : name;
}

/** "Report (2).pdf" */
export function numberedName(name: string, number: number): string {
  const [base, extension] = splitName(name);
  return number === 0 ? name : `${base} (${number})${extension}`;
}

function splitName(name: string): [base: string, extension: string] {
  const dot = name.lastIndexOf(".");
  return dot > 0 && name.length - dot <= longestExtension
    ? [name.slice(0, dot), name.slice(dot)]
    : [name, ""];
}

/** Windows drops dots and spaces at the end, and would so give the file another extension than the one that was checked. */
function withoutEndDots(name: string): string {
  let end = name.length;
  while (end > 0 && ". ".includes(name.charAt(end - 1))) end--;
  return name.slice(0, end);
}
