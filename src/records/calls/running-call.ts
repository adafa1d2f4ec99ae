import { asInteger, asObject, asText, asTexts } from "#core/json.ts";

/** A group's call that was going on when this device last heard of it. */
export interface RunningCall {
  readonly gid: string;
  readonly cid: string;
  readonly video: boolean;
  /** In seconds. */
  readonly startedAt: number;
  readonly people: readonly string[];
}

export function runningCallFromJson(json: unknown): RunningCall | undefined {
  const call = asObject(json) ?? {};
  const gid = asText(call.gid);
  const cid = asText(call.cid);
  const startedAt = asInteger(call.startedAt);
  if (!gid || !cid || startedAt === undefined) return undefined;
  return { gid, cid, startedAt, video: call.video === true, people: asTexts(call.people) ?? [] };
}
