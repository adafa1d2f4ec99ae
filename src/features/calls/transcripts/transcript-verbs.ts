/*
 * Defines what a user can do with the transcript of a recording: read, rename, summarise or delete
 * it, and read its translation. The verbs find the transcript through the recording, once to
 * decide whether they are offered and again when they run, because it may have gone in between.
 * Reading and summarising end in the same text popup, whose edits go back through `transcripts`.
 */
import { verbatim } from "#ui/language/lang.ts";
import { velmuraConfirm } from "#ui/over/dialogs/dialogs.tsx";
import { velmuraPrompt } from "#ui/over/dialogs/prompt.tsx";
import type { Place } from "#ui/over/place.ts";
import { showTextPopup } from "#ui/over/popups/text-popup.tsx";
import type { RecordingAction, RecordingVerb, ShownRecording } from "../recordings/recording-verbs.ts";

/**
 * A transcript has a name of its own, which the functions below need for everything else. Its row
 * points to the recording; a translation's row also has `from`, which keeps the two lookups apart.
 */
const transcriptOf = ({ app }: Place, { name }: ShownRecording) =>
  app.calls.transcripts.transcriptForRecording(name);
const translationOf = ({ app }: Place, { name }: ShownRecording) =>
  app.calls.transcripts.translationForRecording(name);
const hasTranscript = (here: Place, shown: ShownRecording) => transcriptOf(here, shown) !== undefined;
/**
 * Only looks for a summary that is kept, and never has one made.
 */
const hasSummary = (here: Place, shown: ShownRecording) =>
  here.app.calls.transcripts.summaryFor(transcriptOf(here, shown) ?? "") !== undefined;

export const transcriptVerb: RecordingVerb = {
  icon: "subtitles",
  label: () => "Transcript",
  allows: hasTranscript,
  run: (here, shown) =>
    openTranscript(here, shown, transcriptOf(here, shown), here.app.program.lang.tx("Transcript")),
};

export const translationVerb: RecordingVerb = {
  icon: "translate",
  label: translationTitle,
  allows: (here, shown) => translationOf(here, shown) !== undefined,
  run: (here, shown) =>
    openTranscript(here, shown, translationOf(here, shown), translationTitle(here, shown)),
};

export const renameTranscriptVerb: RecordingVerb = {
  icon: "driveFileRenameOutline",
  label: () => "Rename transcript",
  allows: hasTranscript,
  run: renameTranscript,
};

/**
 * Offered only once a summary is kept, unlike the summary in `transcriptActions`, for which a
 * transcript is enough.
 */
export const summaryVerb: RecordingVerb = {
  icon: "summarize",
  label: () => "Summary",
  allows: hasSummary,
  run: showSummary,
};

export const deleteTranscriptVerb: RecordingVerb = {
  icon: "deleteOutline",
  label: () => "Delete transcript",
  allows: hasTranscript,
  danger: true,
  run: deleteTranscript,
};

/**
 * The first action takes its icon, its condition and what it does from `transcriptVerb`, and puts
 * a plain text in place of the label function.
 */
export const transcriptActions: readonly RecordingAction[] = [
  { ...transcriptVerb, label: "Transcript", isActive: () => true },
  // A summary that hasn't been made yet is made of the transcript.
  { icon: "summarize", label: "Summary", allows: hasTranscript, isActive: hasSummary, run: showSummary },
];

/**
 * A translation stored with the tag `de-DE` is called "Transcript (German)", in the words of the
 * user's language. One without a tag is just "Translation".
 */
function translationTitle(here: Place, shown: ShownRecording): string {
  const { app } = here;
  const language = app.calls.transcripts.transcriptLanguageName(translationOf(here, shown) ?? "");
  const { lang } = app.program;
  return language ? lang.tx("Transcript ({0})", lang.tx(language)) : lang.tx("Translation");
}

/**
 * Serves transcripts and translations alike, as both are rows with a sealed file; only the name
 * and the usual title differ.
 */
async function openTranscript(
  here: Place,
  { recording, title: who }: ShownRecording,
  name: string | undefined,
  usualTitle: string,
): Promise<void> {
  if (name === undefined) return;
  const { transcripts } = here.app.calls;
  // The user's own label comes first. Either title is ready to show, since callers pass the usual
  // one already translated, hence `verbatim` below.
  const title = transcripts.transcriptLabel(name) ?? usualTitle;
  await showTextPopup(here, {
    icon: "subtitles",
    title: verbatim(title),
    subtitle: verbatim(who),
    body: (await transcripts.transcriptText(name)) ?? "",
    shareSubject: `${title} · ${who}`,
    allowExport: !recording.noExport,
    // Hands on the answer of `updateTranscriptText`: nothing once the text is stored, or a message
    // for the user.
    onSaveText: (text) => transcripts.updateTranscriptText(name, text),
  });
}

async function showSummary(here: Place, shown: ShownRecording): Promise<void> {
  const name = transcriptOf(here, shown);
  if (name === undefined) return;
  const { transcripts } = here.app.calls;
  const { recording, title: who } = shown;
  // Gives the kept summary, or makes one and stores it. Where the text yields none, this is
  // undefined and the popup shows the transcript itself, under a title that says so.
  const summary = await transcripts.summarizeTranscript(name);
  await showTextPopup(here, {
    icon: "summarize",
    title: summary === undefined ? "Transcript (too short to summarise)" : "Summary",
    subtitle: verbatim(who),
    body: summary ?? (await transcripts.transcriptText(name)) ?? "",
    shareSubject: `${here.app.program.lang.tx("Summary")} · ${who}`,
    allowExport: !recording.noExport,
    // What is stored follows what was shown: an edit of the transcript must not be kept as its
    // summary, nor the other way round.
    onSaveText: async (text) => {
      if (summary === undefined) return transcripts.updateTranscriptText(name, text);
      await transcripts.updateSummary(name, text);
      return undefined;
    },
  });
}

async function renameTranscript(here: Place, shown: ShownRecording): Promise<void> {
  const name = transcriptOf(here, shown);
  if (name === undefined) return;
  const { transcripts } = here.app.calls;
  const label = await velmuraPrompt(here, {
    icon: "driveFileRenameOutline",
    title: "Rename transcript",
    initial: transcripts.transcriptLabel(name) ?? "",
    allowEmpty: true,
    maxLength: 60,
  });
  // An emptied field is an answer too, and takes the label off. Only `undefined` leaves everything
  // as it was.
  if (label !== undefined) await transcripts.renameTranscript(name, label);
}

async function deleteTranscript(here: Place, shown: ShownRecording): Promise<void> {
  const sure = await velmuraConfirm(here, {
    icon: "deleteOutline",
    title: "Delete transcript?",
    body: "The recording stays. The transcript, its summary and any translation are removed from this device.",
    confirmLabel: "Delete",
    danger: true,
  });
  // Looked up after the question, as the transcript may have gone while the dialog was open.
  const name = transcriptOf(here, shown);
  if (sure && name !== undefined) await here.app.calls.transcripts.deleteTranscript(name);
}
