/*
 * Defines what can be done with a recording: the lines of its menu and the buttons below its
 * title, as two ordered lists of plain objects. The row filters them by `allows`, and passes its
 * place and the shown recording to `run`. Renaming, sharing and deleting are done here, while
 * notes and transcripts bring their own entries. Sharing works on a temporary plain copy that is
 * removed afterwards.
 */
import { handOver } from "#features/media/saving/media-actions.ts";
import type { CallRecording } from "#records/calls/call-recording.ts";
import type { IconName } from "#ui/elements/icons/icon.tsx";
import type { Words } from "#ui/language/lang.ts";
import { velmuraConfirm } from "#ui/over/dialogs/dialogs.tsx";
import { velmuraPrompt } from "#ui/over/dialogs/prompt.tsx";
import { showVelmuraSnack } from "#ui/over/notices/snacks.ts";
import type { Place } from "#ui/over/place.ts";
import { notesAction, notesVerb } from "../notes/note-verbs.ts";
import {
  deleteTranscriptVerb,
  renameTranscriptVerb,
  summaryVerb,
  transcriptActions,
  transcriptVerb,
  translationVerb,
} from "../transcripts/transcript-verbs.ts";
import { typeOf } from "./recordings.ts";

/** A recording as its row shows it. */
export interface ShownRecording {
  /**
   * The key under which the recordings know it, which stays the same when the user gives it
   * another label.
   */
  readonly name: string;
  readonly recording: CallRecording;
  readonly title: string;
  /** Silences the row's player. */
  readonly stop: () => void;
}

/** A line of a recording's menu. */
export interface RecordingVerb {
  readonly icon: IconName;
  readonly label: (here: Place, shown: ShownRecording) => Words;
  /**
   * Left out where the verb is offered for any recording.
   */
  readonly allows?: (here: Place, shown: ShownRecording) => boolean;
  readonly run: (here: Place, shown: ShownRecording) => unknown;
  readonly danger?: boolean;
}

/** In the order in which they are offered. Whatever belongs to a recording adds its line. */
export const recordingVerbs: readonly RecordingVerb[] = [
  { icon: "driveFileRenameOutline", label: () => "Rename", run: rename },
  notesVerb,
  transcriptVerb,
  translationVerb,
  renameTranscriptVerb,
  summaryVerb,
  {
    icon: "share",
    label: () => "Share",
    allows: (_, { recording }) => !recording.noExport,
    run: shareRecording,
  },
  deleteTranscriptVerb,
  { icon: "deleteOutline", label: () => "Delete", run: remove, danger: true },
];

/** A button below the title. */
export interface RecordingAction {
  readonly icon: IconName;
  readonly label: string;
  readonly allows?: (here: Place, shown: ShownRecording) => boolean;
  /** There is something to be seen. Otherwise a tap makes it. */
  readonly isActive: (here: Place, shown: ShownRecording) => boolean;
  /**
   * Called by a tap in both states, so it has to tell by itself whether to show or to make.
   */
  readonly run: (here: Place, shown: ShownRecording) => unknown;
}

export const recordingActions: readonly RecordingAction[] = [notesAction, ...transcriptActions];

async function rename(here: Place, { name, recording }: ShownRecording): Promise<void> {
  const label = await velmuraPrompt(here, {
    icon: "driveFileRenameOutline",
    title: "Rename recording",
    hint: "e.g. Call with the landlord",
    initial: recording.label ?? "",
    allowEmpty: true,
    maxLength: 60,
  });
  // Undefined means that the prompt was left without an answer. An empty text is an answer and is
  // passed on: with a blank label, the title falls back to the chat's name.
  if (label !== undefined) await here.app.calls.recordings.rename(name, label);
}

/**
 * Also called from the video player's page, past the menu's filter, and so it checks for itself
 * whether sharing is allowed.
 */
export async function shareRecording(here: Place, { name, recording }: ShownRecording): Promise<void> {
  const { calls, program, storage } = here.app;
  if (recording.noExport)
    return showVelmuraSnack(here, "They allowed this recording to be kept in Velmura only, not shared.");
  const copy = await calls.recordings.plainCopy(name, { toShare: true });
  if (!copy) return undefined;
  const type = typeOf(recording);
  try {
    const address = await program.platform.files.addressOf(copy, type);
    // The copy's file name is what follows the last slash: "/tmp/x/call.mp4" gives "call.mp4".
    // Handing over is awaited, or else the copy would be removed while it is still being read.
    await handOver(here, [{ name: copy.slice(copy.lastIndexOf("/") + 1), type, address }]);
  } finally {
    await storage.disposeTmp(copy);
  }
}

async function remove(here: Place, { name, stop }: ShownRecording): Promise<void> {
  // Looked up for the wording of the question only.
  const hasTranscript = [...here.app.rows.transcripts.all.values()].some((one) => one.rec === name);
  const sure = await velmuraConfirm(here, {
    icon: "deleteOutline",
    title: "Delete recording?",
    body: hasTranscript
      ? "This removes the sealed file and its transcript from this device. A backup made earlier may still hold them."
      : "This removes the sealed file from this device. A backup made earlier may still hold it.",
    confirmLabel: "Delete",
    danger: true,
  });
  if (!sure) return;
  // Comes after the consent, so that a cancelled dialog leaves the sound playing, and before the
  // deletion, so that the player isn't left running on a file that goes away.
  stop();
  await here.app.calls.recordings.delete(name);
}
