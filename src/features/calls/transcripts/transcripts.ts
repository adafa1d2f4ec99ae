import { Family } from "#core/family.ts";
import { asText } from "#core/json.ts";
import { orNone } from "#core/or-none.ts";
import { fromUtf8, utf8 } from "#crypto/primitives/encoding.ts";
import { logError } from "#platform/log-error.ts";
import { keyLines } from "../extractive-summary.ts";
import { languageName, localeTagOf } from "./languages.ts";
import { Transcriber } from "./transcriber.ts";

/** The languages in which the system's summaries are any good. */
const summarized = /^(en|ja|ko)/i;

type Entry = Record<string, unknown>;

/**
 * What was said in recorded calls, as texts in sealed files. This version makes none: those that there are came with a backup.
 * What else their rows have is kept as it is.
 */
export class Transcripts extends Family {
  readonly speech = new Transcriber(this.app);

  /** The name of a recording's transcript. */
  transcriptForRecording(recording: string): string | undefined {
    return this.#find((entry) => entry.rec === recording && entry.from === undefined);
  }

  translationForRecording(recording: string): string | undefined {
    return this.#find((entry) => entry.rec === recording && entry.from !== undefined);
  }

  /** Nothing when the file is gone or can't be read. */
  async transcriptText(name: string): Promise<string | undefined> {
    const bytes = (await this.#open(name))?.bytes;
    return bytes && orNone(() => fromUtf8(bytes));
  }

  transcriptLabel(name: string): string | undefined {
    return asText(this.#get(name)?.label)?.trim() || undefined;
  }

  transcriptLanguageName(name: string): string | undefined {
    const tag = asText(this.#get(name)?.lang);
    return tag ? languageName(tag) : undefined;
  }

  summaryFor(name: string): string | undefined {
    const summary = asText(this.#get(name)?.summary);
    return summary?.trim() ? summary : undefined;
  }

  /** The one that is kept, or its key sentences. Nothing for a text that has none. */
  async summarizeTranscript(name: string): Promise<string | undefined> {
    const kept = this.summaryFor(name);
    if (kept !== undefined) return kept;
    const text = (await this.transcriptText(name)) ?? "";
    const words = summarized.test(asText(this.#get(name)?.lang) ?? "") && (await this.speech.summarize(text));
    const summary =
      words ||
      keyLines(text)
        .map((line) => `• ${line}`)
        .join("\n");
    if (!summary) return undefined;
    await this.#change(name, { summary, summaryKind: words ? "genai" : "keylines" });
    return summary;
  }

  updateSummary(name: string, summary: string): Promise<void> {
    return this.#change(name, { summary, summaryKind: "edited" });
  }

  /** Gives a text for the user when it can't be kept. */
  async updateTranscriptText(name: string, text: string): Promise<string | undefined> {
    const before = this.#get(name);
    if (!before) return "No such transcript.";
    const k = (await this.#open(name))?.key ?? before.k;
    const { blob, keyB64 } = await this.app.program.platform.seals.seal(utf8(text));
    try {
      // The old and the new key are on the disk while the file is replaced, so one of them opens it whatever happens then.
      await this.#change(name, { k, nextKey: keyB64 });
      await this.app.storage.writeSealedBlob("transcripts", name, blob);
    } catch (error) {
      // The file may have been replaced all the same, so its row keeps both keys.
      logError(this.app.log, "transcript_fail", error);
      return "Could not store the transcript.";
    }
    const edited = this.app.clock.now();
    await this.#change(name, { k: keyB64, nextKey: undefined, chars: text.length, edited });
    return undefined;
  }

  /** An empty label takes the user's own name off it. */
  async renameTranscript(name: string, given: string): Promise<void> {
    if (!this.#get(name)) return;
    const label = given.trim();
    await this.#change(name, label ? { label, title: label } : { label: undefined });
    this.app.log("call", "transcript_renamed");
  }

  /** Deletes a transcript with its translations. */
  async deleteTranscript(name: string): Promise<void> {
    const { rows, storage } = this.app;
    const gone = [...rows.transcripts.all].flatMap(([one, { from }]) =>
      one === name || from === name ? [one] : [],
    );
    for (const one of gone) rows.transcripts.delete(one);
    this.app.changed();
    // A full disk refuses that until the files have made room.
    await this.app.aside("transcript_row_unsaved", rows.saved());
    for (const one of gone) await storage.deleteSealed(this.#pathOf(one));
  }

  /** All that there are of a recording. */
  async deleteOf(recording: string): Promise<void> {
    const ofIt = [...this.app.rows.transcripts.all].filter(([, { rec }]) => rec === recording);
    for (const [name] of ofIt) await this.deleteTranscript(name);
  }

  get deviceLocaleTag(): string {
    return localeTagOf(this.app.program.platform.device.language);
  }

  /** The language that is spoken in calls. */
  get transcribeLocale(): string {
    return this.app.settings.transcriptLang || this.deviceLocaleTag;
  }

  #find(isMeant: (entry: Entry) => boolean): string | undefined {
    return [...this.app.rows.transcripts.all].find(([, entry]) => isMeant(entry))?.[0];
  }

  #get(name: string): Entry | undefined {
    return this.app.rows.transcripts.get(name);
  }

  /** Opens a transcript. An edit that was cut off may have left its file under the next key. */
  async #open(name: string): Promise<{ key: string; bytes: Uint8Array } | undefined> {
    const { k, nextKey } = this.#get(name) ?? {};
    for (const key of [asText(k), asText(nextKey)]) {
      const bytes = key && (await this.app.storage.readSealed(this.#pathOf(name), key));
      if (key && bytes) return { key, bytes };
    }
    return undefined;
  }

  /** The name may come from a backup. */
  #pathOf(name: string): string {
    return this.app.storage.sealedBlobPath("transcripts", name);
  }

  async #change(name: string, changes: Entry): Promise<void> {
    const { rows } = this.app;
    const entry = this.#get(name);
    if (!entry) return;
    rows.transcripts.set(name, { ...entry, ...changes });
    this.app.changed();
    await rows.saved();
  }
}
