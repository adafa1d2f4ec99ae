import { asInteger, asObject, asText } from "#core/json.ts";

/** What is known of a recorded call. Its sealed file has the name under which this is kept. */
export interface CallRecording {
  readonly key: string;
  /** When it was sealed, in milliseconds. */
  readonly ts: number;
  /** How long it is. 0 when that isn't known. */
  readonly ms: number;
  /** It has pictures, too. */
  readonly video: boolean;
  /** The id of the call, or for a group the series that this is a part of. Notes are found by it. */
  readonly call?: string | undefined;
  /** The other side's account, in a call between two. */
  readonly peer?: string | undefined;
  readonly incoming?: boolean | undefined;
  readonly group?: RecordedGroup | undefined;
  /** Somebody agreed only to a recording that never leaves Velmura. */
  readonly noExport: boolean;
  readonly contentType?: string | undefined;
  /** A still picture, which lies beside it. */
  readonly thumb?: { readonly name: string; readonly key: string } | undefined;
  /** The user's own name for it. */
  readonly label?: string | undefined;
  /** Its files are being deleted. */
  readonly isGoing?: boolean | undefined;
}

interface RecordedGroup {
  readonly gid: string;
  readonly cid: string;
  /** From 1. */
  readonly part: number;
  /** Why the recording was interrupted at its end, if it was. */
  readonly pausedReason?: string | undefined;
}

/** The parts that were recorded of one call of a group share it, and so do the notes that were taken in it. */
export function seriesKey(gid: string, cid: string): string {
  return `g:${gid}:${cid}`;
}

/** Whether it belongs to the call of this id or series. */
export function ofCall({ call, group }: CallRecording, key: string): boolean {
  return call === key || group?.cid === key;
}

/** Nothing for what can't be opened. */
export function callRecordingFromJson(json: unknown): CallRecording | undefined {
  const fields = asObject(json);
  const key = asText(fields?.k);
  if (!fields || !key) return undefined;
  const { gid, cid, thumb, tk } = fields;
  const isOfGroup = typeof gid === "string" && typeof cid === "string";
  return {
    key,
    ts: timeOf(fields.ts),
    ms: timeOf(fields.ms),
    video: fields.video === true,
    call: asText(fields.call),
    peer: asText(fields.peer),
    incoming: typeof fields.in === "boolean" ? fields.in : undefined,
    group: isOfGroup
      ? {
          gid,
          cid,
          part: asInteger(fields.part) ?? 1,
          pausedReason: fields.paused === true ? (asText(fields.pausedReason) ?? "") : undefined,
        }
      : undefined,
    noExport: fields.nx === true,
    contentType: asText(fields.ct),
    thumb: typeof thumb === "string" && typeof tk === "string" ? { name: thumb, key: tk } : undefined,
    label: asText(fields.label),
    isGoing: fields.going === true || undefined,
  };
}

/** The form in which backups have it, too. */
export function callRecordingToJson(recording: CallRecording): Record<string, unknown> {
  const { call, contentType, group, incoming, isGoing, key, label, ms, noExport, peer, thumb, ts, video } =
    recording;
  const paused = group?.pausedReason === undefined ? undefined : true;
  return {
    k: key,
    peer,
    gid: group?.gid,
    cid: group?.cid,
    ts,
    ms,
    video,
    in: incoming,
    call,
    ...(group && {
      group: true,
      series: seriesKey(group.gid, group.cid),
      part: group.part,
      paused,
      pausedReason: group.pausedReason,
    }),
    nx: noExport || undefined,
    ct: contentType,
    thumb: thumb?.name,
    tk: thumb?.key,
    label,
    going: isGoing,
  };
}

/** Backups come from anywhere, and a date can't show every number. */
function timeOf(value: unknown): number {
  const time = asInteger(value) ?? 0;
  return time > 0 && time <= 8.64e15 ? time : 0;
}
