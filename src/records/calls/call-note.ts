import { asInteger, asObject, asText } from "#core/json.ts";

/** A short text that the user wrote about a call. It belongs to a call, to a recording, to both or to neither. */
export interface CallNote {
  /** Never blank. */
  readonly title: string;
  readonly body: string;
  readonly ts: number;
  /** The id of a call between two, or `g:<group>:<call>`. */
  readonly call?: string | undefined;
  /** The name of a recording. */
  readonly rec?: string | undefined;
}

export const untitledNote = "Call note";

/** Reads one that was kept, or came from a backup. */
export function callNoteFromJson(json: unknown): CallNote | undefined {
  const note = asObject(json);
  return (
    note && {
      title: asText(note.title)?.trim() || untitledNote,
      body: asText(note.body) ?? "",
      ts: asInteger(note.ts) ?? 0,
      call: asText(note.call),
      rec: asText(note.rec),
    }
  );
}
