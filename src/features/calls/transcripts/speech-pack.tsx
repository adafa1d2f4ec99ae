/*
 * Shows a settings row with the state of the speech model for the language of calls, and starts
 * what a tap on it leads to. The tap asks for the status afresh and then explains the system's
 * settings, says that there is no engine, or offers the download. A running download and its sheet
 * share one mutable `progress` object, through which the reports reach the screen. Since the user
 * may leave during any wait, `here.gone` is looked at before a message is shown.
 */
import { useEffect, useRef, useState } from "react";
import type { PageProps } from "#core/pages.ts";
import type { SpeechPackStatus } from "#platform/platform.ts";
import { useApp } from "#ui/app-scope.tsx";
import { attempt } from "#ui/attempt.ts";
import { BrandProgressBar } from "#ui/brand/brand-progress-bar.tsx";
import type { Words } from "#ui/language/lang.ts";
import { useLang } from "#ui/language/lang-scope.tsx";
import { velmuraConfirm, velmuraNotice } from "#ui/over/dialogs/dialogs.tsx";
import { type SnackKind, showVelmuraSnack } from "#ui/over/notices/snacks.ts";
import type { Place } from "#ui/over/place.ts";
import { usePlace } from "#ui/over/place-scope.tsx";
import { showVelmuraSheet } from "#ui/over/sheets/sheets.tsx";
import { useOnScreen } from "#ui/reach.tsx";
import { PanelRow } from "#ui/settings/panel-row.tsx";
import { Text, worded } from "#ui/text/text.tsx";
import { useRead } from "#ui/use-read.ts";
import { languageName } from "./languages.ts";
import styles from "./speech-pack.module.css";

/**
 * `{0}` is the language and `{1}` the device. The row passes both for each status, in this order,
 * also where a text uses just the first.
 */
const subtitles: Readonly<Record<SpeechPackStatus, string>> = {
  installed: "{0} is on this {1} · call transcripts are switched off for now",
  download: "{0}: tap to download it once",
  downloading: "{0} is downloading…",
  settings: "{0}: added in the system's own settings · tap for where",
  unsupported: "No on-device engine for {0} here",
};

/** Whether the language that is spoken in calls can be understood here, and the way to that. */
export function SpeechPack() {
  const here = usePlace();
  const lang = useLang();
  const locale = useApp(({ calls }) => calls.transcripts.transcribeLocale);
  // Its value is never shown. Raising it changes the dependencies of the read below, which then
  // asks for the status again.
  const [taps, setTaps] = useState(0);
  const ground = useRef<HTMLDivElement>(null);
  // While the row is off screen, the read gives back its earlier result and leaves the engine
  // alone.
  const isSeen = useOnScreen(ground);
  const { speech } = here.app.calls.transcripts;
  // biome-ignore lint/correctness/useExhaustiveDependencies: asked again after each tap
  const { value: read } = useRead<{ locale: string; status: SpeechPackStatus }>(
    async (_, before) => (isSeen ? { locale, status: await speech.packStatus(locale) } : before),
    [isSeen, locale, speech, taps],
  );
  // An answer for another language doesn't count. After a change from `de-DE` to `fr-FR` the row
  // says "Checking…" until the French status is there, instead of showing the German one under the
  // name of French.
  const status = read?.locale === locale ? read.status : undefined;
  const [name, word] = wordsFor(here, locale);

  async function tap(): Promise<void> {
    if ((await ensureSpeechPack(here)) && !here.gone)
      tell(here, ["{0} is on this {1} · call transcripts are switched off for now", name, word], "info");
    // Also raised after a refusal or a failed download, since the status may have changed in the
    // meantime.
    setTaps((taps) => taps + 1);
  }

  return (
    <div ref={ground}>
      <PanelRow
        icon="downloadForOffline"
        title="Offline speech model"
        subtitle={status ? ([subtitles[status], name, word] as const) : lang.tx("Checking…")}
        onTap={() => attempt(here, tap)}
        testId="speech-pack-row"
      />
    </div>
  );
}

/** Asks the user to fetch the model that is missing, or says why there is none. Gives whether it is there. */
async function ensureSpeechPack(here: Place): Promise<boolean> {
  const { speech, transcribeLocale: locale } = here.app.calls.transcripts;
  const [name, word] = wordsFor(here, locale);
  // Asked anew, because the status in the row may date from before the model was fetched or
  // removed.
  const status = await speech.packStatus(locale);
  // Gives true for an installed model, but false once the place is gone, whatever the status, so
  // that nothing more is shown there.
  if (here.gone || status === "installed") return !here.gone;
  if (status === "settings") await showSpeechSettingsHelp(here, name, word);
  else if (status === "unsupported")
    tell(
      here,
      [
        "This {0} has no on-device speech engine for {1}. Nothing is ever sent to a server, so no transcript is made.",
        word,
        name,
      ],
      "error",
    );
  else {
    // Reached with the statuses `download` and `downloading`, the two that the branches above
    // leave over.
    const sure = await velmuraConfirm(here, {
      icon: "downloadForOffline",
      title: ["Download the {0} speech model?", name],
      body: [
        "Call transcripts are switched off for now, so nothing in Velmura uses this model yet. The browser on this {0} fetches its {1} model once from its maker, and then works offline. Transcribing never sends your recordings or transcripts off this {0}.",
        word,
        name,
      ],
      confirmLabel: "Download",
    });
    // A refusal ends here without a download. `scheduled` and `failed` both count as not there
    // yet.
    return sure && (await downloadSpeechPack(here, locale)) === "installed";
  }
  // Neither the help nor the error message brings a model, so the answer is no until a later tap
  // finds one.
  return false;
}

async function downloadSpeechPack(here: Place, locale: string): Promise<string> {
  const [name, word] = wordsFor(here, locale);
  // The engine may report before the sheet is drawn. `done` keeps the latest report for the sheet
  // to start from, and `follow` does nothing until the sheet puts its own function there.
  const progress = { done: undefined as number | undefined, follow: (_: number) => {} };
  // Not awaited yet, as the sheet has to be on the screen while this runs.
  const outcome = here.app.calls.transcripts.speech.downloadPack(locale, (done) => {
    progress.done = done;
    progress.follow(done);
  });
  await showVelmuraSheet<PackProgressProps>(
    here,
    PackProgress,
    { outcome, progress },
    { title: ["Downloading {0}", name] },
  );
  // After a sheet that was closed early, this waits for the rest of the download, and the message
  // below is then how the user learns of its end.
  const result = await outcome;
  if (here.gone) return result;
  if (result === "installed") tell(here, ["The {0} speech model is on this {1}.", name, word], "success");
  else if (result === "scheduled")
    tell(
      here,
      [
        "The {0} is fetching the {1} model in its own time (Wi-Fi). Try the transcript again in a few minutes.",
        word,
        name,
      ],
      "info",
    );
  else tell(here, ["The {0} model could not be downloaded right now.", name], "error");
  return result;
}

/**
 * Of `outcome` the sheet uses only the moment it settles, so its type is left open. `progress`
 * must be the very object that the download writes to, not a copy.
 */
interface PackProgressProps {
  outcome: Promise<unknown>;
  progress: { done: number | undefined; follow: (done: number) => void };
}

/** Closes with the download. Whoever closes it earlier doesn't stop that. */
function PackProgress({ close, outcome, progress }: PackProgressProps & PageProps) {
  const [done, setDone] = useState(progress.done);
  // Needs no handler for a rejection: `Transcriber` turns an engine's error into the answer
  // `failed`, so the sheet closes then too.
  useEffect(() => {
    progress.follow = setDone;
    void outcome.then(() => close());
    return () => {
      // Reports that come after the sheet has gone lead nowhere, while the download goes on.
      progress.follow = () => {};
    };
  }, [close, outcome, progress]);
  // Reports are fractions: 0.426 is shown as 43%, and one of 1.2 is held at 100%. Before the first
  // report this is 0, but the text says "Starting…" instead.
  const percent = Math.round(Math.min(Math.max(done ?? 0, 0), 1) * 100);
  return (
    <div className={styles.progress} data-testid="speech-pack-progress">
      <BrandProgressBar value={done} label="Speech model" />
      <Text
        {...worded(done === undefined ? "Starting…" : ["{0}% · the system is fetching the model", percent])}
      />
    </div>
  );
}

/**
 * The title names the language first and the body the device first, so `name` and `word` change
 * places between the two lists.
 */
async function showSpeechSettingsHelp(here: Place, name: string, word: string): Promise<void> {
  await velmuraNotice(here, {
    icon: "mic",
    doneLabel: "OK",
    title: ["Add {0} to this {1}", name, word],
    body: [
      "Transcripts are made on this {0} only, so its own speech model for {1} has to be here first. Add it in the system’s settings for offline speech recognition.",
      word,
      name,
    ],
  });
}

/** What the language and the device are called in a sentence. */
function wordsFor({ app }: Place, locale: string): [name: string, word: string] {
  // A language that isn't listed goes by its tag here, so `sw` stays `sw`.
  const { lang, platform } = app.program;
  return [lang.tx(languageName(locale)), lang.tx(platform.device.word)];
}

/**
 * Callers come here after waiting, and each has checked `here.gone` since its last wait.
 */
function tell(here: Place, message: Words, kind: SnackKind): void {
  showVelmuraSnack(here, message, { kind });
}
