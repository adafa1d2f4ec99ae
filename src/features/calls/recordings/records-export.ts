/*
 * Turns the recordings that match a search into a CSV table and plain copies, and hands them over
 * together. The loop tries a copy where the recording may leave, puts its address into `handed`
 * and adds a line to the table either way. The plain copies exist just for the hand-over and are
 * disposed of afterwards, whether or not it succeeded.
 */
import type { AppState } from "#core/hall.ts";
import { utf8 } from "#crypto/primitives/encoding.ts";
import { handOver } from "#features/media/saving/media-actions.ts";
import { logError } from "#platform/log-error.ts";
import type { HandedAddress } from "#platform/platform.ts";
import type { CallRecording } from "#records/calls/call-recording.ts";
import type { Place } from "#ui/over/place.ts";
import { localTime, quoted } from "../log/call-log-export.ts";
import { chatNameOf, recordingsFor } from "./recording-texts.ts";
import { typeOf } from "./recordings.ts";

/**
 * Hands the recordings that match the search to the user, with a table of them. False when there are none. One that mustn't
 * leave Velmura is only in the table.
 */
export async function exportRecords(here: Place, search: string): Promise<boolean> {
  const { app } = here;
  const { calls, clock, program, storage } = app;
  const { files } = program.platform;
  const names = recordingsFor(app, { search });
  if (names.length === 0) return false;
  const copies: string[] = [];
  const handed: HandedAddress[] = [];
  const lines = ["file,handle,recorded_at,duration_seconds,summary"];
  try {
    for (const name of names) {
      const recording = calls.recordings.get(name);
      if (!recording) continue;
      // Without a copy, which a full disk may have no room for, it still has its line.
      const copy = recording.noExport
        ? undefined
        : await calls.recordings
            .plainCopy(name, { toShare: true })
            .catch((error) => logError(app.log, "rec_copy_fail", error));
      // The last segment of the path names the file both in the table and in what is handed over,
      // so that a line can be matched to its file.
      const file = copy?.slice(copy.lastIndexOf("/") + 1);
      if (copy && file) {
        const type = typeOf(recording);
        // Noted before `addressOf` is awaited, so that the copy is disposed of even if that fails.
        copies.push(copy);
        handed.push({ name: file, type, address: await files.addressOf(copy, type) });
      }
      lines.push(lineOf(app, name, recording, file));
    }
    const table = `velmura-call-records-${localTime(clock.now()).slice(0, 10)}.csv`;
    const bytes = utf8([...lines, ""].join("\n"));
    await handOver(here, [{ name: table, type: "text/csv", bytes }, ...handed]);
    return true;
  } finally {
    // The copies may go only once `handOver` is done, since it was given the addresses of these
    // very files.
    for (const copy of copies) await storage.disposeTmp(copy);
  }
}

function lineOf(app: AppState, name: string, recording: CallRecording, file: string | undefined): string {
  const { ms, noExport, ts } = recording;
  const { transcripts } = app.calls;
  // What mustn't leave takes its summary with it: the cell stays empty even if there is a
  // transcript.
  const transcript = noExport ? undefined : transcripts.transcriptForRecording(name);
  const summary = transcript && transcripts.summaryFor(transcript);
  // The cells have to keep the order of the header in `exportRecords`. The length is cut and not
  // rounded, so 2999 ms gives 2.
  return [
    quoted(file ?? (noExport ? "record only, kept in Velmura" : "")),
    quoted(chatNameOf(app, recording) ?? ""),
    localTime(ts),
    Math.trunc(ms / 1000),
    quoted(summary ?? ""),
  ].join(",");
}
