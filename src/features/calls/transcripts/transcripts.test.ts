/*
 * Checks transcripts on test phones, from the stored rows and files up to the texts that the app
 * gives out. The app makes no transcripts itself, so `plant` puts them in place first. Full disks,
 * a restart and a failing engine then show what survives, and the tables at the end check the
 * names and states of languages without a phone.
 */
import { expect, test } from "vitest";
import { utf8 } from "#crypto/primitives/encoding.ts";
import { type Phone, phones } from "#test/phone.ts";
import { languageName, languageState } from "./languages.ts";

/** As a backup brings one. */
async function plant({ app }: Phone, name: string, text: string, more: object): Promise<void> {
  // The file comes first, since sealing it yields the key that its row needs. `more` adds the
  // other fields, and the saved rows are what a restart reads.
  const { key } = await app.storage.sealAndWrite("transcripts", name, utf8(text));
  app.rows.transcripts.set(name, { k: key, ...more });
  await app.rows.saved();
}

test("a transcript is read, edited and summarised, and goes with its recording", async () => {
  const [phone] = await phones(1, { registered: true });
  // The translation is planted before the transcript, so a lookup that took the first row of the
  // recording would be wrong. Only `from` tells them apart.
  await plant(phone, "de", "Guten Tag.", { rec: "r", from: "en", lang: "de-DE" });
  await plant(phone, "en", "Hello there.", { rec: "r", lang: "EN-us" });
  const { transcripts } = phone.app.calls;
  expect([transcripts.transcriptForRecording("r"), transcripts.translationForRecording("r")]).toEqual([
    "en",
    "de",
  ]);
  expect(transcripts.transcriptLanguageName("en")).toBe("English (US)");

  expect(await transcripts.updateTranscriptText("en", "We meet on Friday.")).toBeUndefined();
  // The bullet shows that this summary was put together from key sentences and didn't come from a
  // speech engine.
  expect(await transcripts.summarizeTranscript("en")).toBe("• We meet on Friday.");
  await transcripts.updateSummary("en", "Friday");
  // The edit fails while it is being stored. The text from before must still open after the
  // restart, though the row may by then hold two keys.
  phone.disk.fill();
  expect(await transcripts.updateTranscriptText("en", "Lost")).toBe("Could not store the transcript.");
  phone.disk.free();
  await phone.restart();
  const again = phone.app.calls.transcripts;
  expect([await again.transcriptText("en"), await again.summarizeTranscript("en")]).toEqual([
    "We meet on Friday.",
    "Friday",
  ]);
  // Rows can't be saved on a full disk until the files have made room, yet both files, the
  // translation's too, must go.
  phone.disk.fill();
  await again.deleteOf("r");
  const { files } = phone.platform;
  expect(await files.list(phone.app.storage.dirFor("transcripts"))).toEqual([]);
});

test("a transcript whose editing was killed can be read, with the old text or the new", async () => {
  const [phone] = await phones(1, { registered: true });
  await plant(phone, "t", "Old", { rec: "r" });
  const { rows, storage } = phone.app;
  const before = rows.transcripts.get("t");
  // The new key is on the disk, the new file is or isn't, and the program ends.
  const { key } = await storage.sealAndWrite("transcripts", "t", utf8("New"));
  // The file is already the new one while `k` is still the old key, so reading fails with `k` and
  // succeeds with `nextKey`.
  rows.transcripts.set("t", { ...before, nextKey: key });
  expect(await phone.app.calls.transcripts.transcriptText("t")).toBe("New");
  // The other case: the file is still the old one, so `k` opens it and `nextKey` isn't needed.
  await plant(phone, "t", "Old", { rec: "r", nextKey: key });
  expect(await phone.app.calls.transcripts.transcriptText("t")).toBe("Old");
});

test("a speech engine is asked for models and summaries, and one that fails holds nothing up", async () => {
  const fail = async () => Promise.reject(new Error("no answer"));
  const speech = { packStatus: fail, downloadPack: fail, languages: fail, summarize: async () => " Cake. " };
  const [phone] = await phones(1, { registered: true, parts: { speech } });
  const { transcripts } = phone.app.calls;
  const answers = [
    await transcripts.speech.packStatus("de-DE"),
    await transcripts.speech.downloadPack("de-DE", () => {}),
    (await transcripts.speech.languages("de-DE")).supported,
  ];
  // A failing engine gives `settings`, where a device without one would give `unsupported`.
  expect(answers).toEqual(["settings", "failed", []]);
  // English is among the languages whose summaries are left to the engine, so its answer is used,
  // trimmed, instead of key sentences.
  await plant(phone, "en", "Who brings the cake?", { rec: "r", lang: "en-US" });
  expect(await transcripts.summarizeTranscript("en")).toBe("Cake.");
});

// `en-AU` isn't listed and gets the name of the first English row; `pt-PT` gets that of `pt-BR`.
// No row shares the language of `sw`, so the tag stays.
test.each([
  ["EN-us", "English (US)"],
  ["en-AU", "English (US)"],
  ["pt-PT", "Portuguese"],
  ["sw", "sw"],
])("%s is %s", (tag, name) => {
  expect(languageName(tag)).toBe(name);
});

/**
 * The bare `fr` covers `fr-FR`, but `en-US` doesn't cover `en-GB`: only the whole tag or the
 * language alone matches.
 */
const caps = { installed: ["en-US"], supported: ["en-US", "hi-IN", "fr"], translate: [] };

test.each([
  ["en-US", "Ready", "On this computer"],
  ["hi-IN", "Downloads on first use", "On this computer"],
  ["fr-FR", "Downloads on first use", "On this computer"],
  ["en-GB", "Not on this computer", "Not on this computer"],
])("%s: %s, and as a translation: %s", (tag, spoken, translated) => {
  // The first state is for a spoken language, the second for a translation, where being installed
  // makes no difference.
  const states = [false, true].map((isTranslated) => languageState(tag, caps, isTranslated, "computer"));
  expect(states).toEqual([spoken, translated]);
});
