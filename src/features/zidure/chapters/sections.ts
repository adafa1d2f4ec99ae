import { withoutPiles } from "#ui/text/heavy-text.ts";

/** A heading of a long post. */
export interface EchoSection {
  readonly title: string;
  /** 1 to 3, the largest first. */
  readonly level: number;
  /** Where its line begins, in the units of JavaScript. */
  readonly offset: number;
}

export const EchoSection = { of, preview };

/** As people count characters. */
const longestPreview = 600;
/** In the units of JavaScript. Each step of a segmenter copies the text that it was given, so it gets no whole book. */
const longestSegmented = 12_000;
/** Thousands would keep the window busy for seconds. What follows belongs to the last one. */
const mostSections = 200;
const fence = "```";

function of(text: string): EchoSection[] {
  const sections: EchoSection[] = [];
  let offset = 0;
  let isCode = false;
  for (const line of text.split("\n")) {
    const start = line.trimStart();
    if (start.startsWith(fence) || start.startsWith("~~~")) isCode = !isCode;
    else if (!isCode) {
      const heading = headingOf(line);
      if (heading) sections.push({ ...heading, offset });
    }
    if (sections.length === mostSections) break;
    offset += line.length + 1;
  }
  return sections;
}

/**
 * One scan from each end. Strangers write these lines, and a pattern with several runs of spaces would take minutes for some of
 * them.
 */
function headingOf(line: string): Pick<EchoSection, "title" | "level"> | undefined {
  const indent = lengthOfRun(line, 0, " ");
  const level = lengthOfRun(line, indent, "#");
  const begin = indent + level;
  if (indent > 3 || level < 1 || level > 3 || !isBlank(line[begin]) || /[\r\u2028\u2029]/.test(line))
    return undefined;
  let end = line.length;
  const back = (isPart: (sign: string | undefined) => boolean) => {
    while (end > begin && isPart(line[end - 1])) end--;
  };
  back(isBlank);
  back((sign) => sign === "#");
  const title = line
    .slice(begin, end)
    .replace(/[*_`~]/g, "")
    .trim();
  return title ? { title, level } : undefined;
}

function lengthOfRun(line: string, from: number, sign: string): number {
  let at = from;
  while (line[at] === sign) at++;
  return at - from;
}

function isBlank(sign: string | undefined): boolean {
  return sign === " " || sign === "\t";
}

/** The beginning of a long post, for a card. */
function preview(text: string): { cut: boolean; shown: string } {
  const whole = withoutPiles(text.trimEnd());
  const end = endOfPreview(whole);
  if (end === undefined) return { cut: false, shown: whole };
  const start = whole.slice(0, end);
  const paragraph = start.lastIndexOf("\n\n");
  const word = start.search(/\s\S*$/);
  let shown = start;
  if (paragraph > Math.floor(end / 2)) shown = start.slice(0, paragraph);
  else if (word > Math.floor((end * 3) / 5)) shown = start.slice(0, word);
  shown = shown.trimEnd();
  const isInCode = shown.split(fence).length % 2 === 0;
  return { cut: true, shown: isInCode ? `${shown}\n${fence}` : `${shown}…` };
}

/** Nothing when all of it fits. */
function endOfPreview(text: string): number | undefined {
  if (text.length <= longestPreview) return undefined;
  let count = 0;
  let last = 0;
  for (const { index } of new Intl.Segmenter().segment(text.slice(0, longestSegmented))) {
    if (count++ === longestPreview) return index;
    last = index;
  }
  return text.length > longestSegmented ? last : undefined;
}

export interface Selection {
  readonly start: number;
  readonly end: number;
}

/** Begins a new section where the cursor is. Gives the text, and where the user goes on writing. */
export function insertSection(text: string, { end, start }: Selection): { text: string; cursor: number } {
  const at = start >= 0 && end >= 0 && start <= text.length ? start : text.length;
  const before = text.slice(0, at);
  const after = text.slice(at);
  const lead = before === "" || before.endsWith("\n\n") ? "" : before.endsWith("\n") ? "\n" : "\n\n";
  const head = `${before}${lead}## `;
  const trail = after === "" || after.startsWith("\n") ? "" : "\n";
  return { text: `${head}${trail}${after}`, cursor: head.length };
}
