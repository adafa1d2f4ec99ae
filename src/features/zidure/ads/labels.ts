import { EchoTopics } from "#records/zidure/topics.ts";
import type { Lang } from "#ui/language/lang.ts";

/** Where a Broadcast is shown: the name of a topic, or "~bread". */
export function broadcastContextLabel(lang: Lang, kind: string, ctx: string): string {
  return kind === "topic" ? lang.tx(EchoTopics.byCode(ctx)?.label ?? ctx) : `~${ctx}`;
}
