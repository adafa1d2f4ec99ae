import { orNone } from "#core/or-none.ts";
import { type FrankMaterial, frank } from "#crypto/sessions/frank.ts";
import { mostInReport } from "#records/board.ts";
import type { Given } from "../server/requests/given.ts";

/** A message that the reported account is said to have sent, with its proof. The proof doesn't cover the time. */
type Item = FrankMaterial & { readonly at: number };

/** A message for which there is only the reporter's word. */
interface Context {
  readonly dir: string;
  readonly kind: string;
  readonly text: string;
  readonly at: number;
}

export interface Report {
  readonly reporter: string;
  readonly about: string;
  readonly reason: string;
  readonly scope: string;
  readonly items: readonly Item[];
  readonly context: readonly Context[];
}

type CheckedItem = Item & { readonly verified: boolean };

/** One message of a report that is kept. Only one that is `verified` is evidence. */
export type ReportEntry = CheckedItem | Context;

/** Nothing for a body that hasn't the form of a report. */
export function readReport(body: Given): Report | undefined {
  return orNone(() => {
    const scope = body.oneOf("scope", ["chat", "selected"]);
    const items = body.objects("items", mostInReport.messages).map(readItem);
    const context = body.objects("context", mostInReport.messages - items.length).map(readContext);
    if (body.whole("v") !== 1 || !scope || items.length + context.length === 0) return undefined;
    const reporter = body.text("reporter");
    const about = body.text("about");
    const reason = body.text("reason");
    return { reporter, about, reason, scope, items, context };
  });
}

/**
 * An item is verified when the reported account has bound this very body to the reporter and to the board's key. Each body
 * counts once, or one message could be passed off as a flood of them.
 */
export function checkItems(
  { about, items, reporter }: Report,
  abuseKeyId: string,
  bindKeys: readonly Uint8Array[],
): CheckedItem[] {
  const binding = { abuseKeyId, from: about, to: reporter };
  const proved = new Set<string>();
  return items.map((item) => {
    const verified = !proved.has(item.p) && bindKeys.some((key) => frank.proves(item, key, binding));
    if (verified) proved.add(item.p);
    return { ...item, verified };
  });
}

/** The sender wrote these fields. However odd they are, they only cost that item its proof, not the whole report. */
function readItem(item: Given): Item {
  const field = (name: string) => item.textOrEmpty(name);
  return { p: field("p"), k: field("k"), t: field("t"), b: field("b"), s: field("s"), at: item.whole("at") };
}

function readContext(entry: Given): Context {
  const text = entry.textOrEmpty("text").slice(0, mostInReport.text);
  return { dir: entry.text("dir"), kind: entry.text("kind"), text, at: entry.whole("at") };
}
