import { asInteger, asObject, asText } from "#core/json.ts";

/** What the caller has said of a call that rings, in the order in which it came. Whoever rings it again reads it anew. */
export interface RingingCall {
  readonly from: string;
  /** By the relay's time, in milliseconds. */
  readonly relayAt: number | undefined;
  readonly messages: readonly unknown[];
}

export function ringingCallFromJson(json: unknown): RingingCall | undefined {
  const { from, messages, relayAt } = asObject(json) ?? {};
  const caller = asText(from);
  return caller && Array.isArray(messages)
    ? { from: caller, relayAt: asInteger(relayAt), messages }
    : undefined;
}
