/*
 * Runs whole phones against a test server of language packs and checks what they speak, what they
 * keep on disk and what they tell the user. `publish` changes the list and the pack behind it, and
 * `answers` lets a test alter or drop single responses. A restart shows what was really stored,
 * since the language is then restored from disk. Within a test the steps build on each other, so
 * their order matters.
 */
import { expect, test } from "vitest";
import { webHostOf } from "#build";
import { ed25519Pair } from "#crypto/primitives/ed25519.ts";
import { toBase64, toHex } from "#crypto/primitives/encoding.ts";
import { sha256 } from "#crypto/primitives/primitives.ts";
import { entryOf, languagePack, publisher, serveLanguages } from "#test/languages.ts";
import { signedPack } from "#test/pack.ts";
import { phones } from "#test/phone.ts";

async function phoneWithDownloads() {
  const { build, ...downloads } = await serveLanguages();
  const [phone] = await phones(1, { build });
  return { phone, ...downloads };
}

// One phone goes through the life of a pack: installed, used offline, updated, kept when an update
// fails, and left for English.
test("a language is installed, spoken at once and after a restart, and replaced by a newer pack", async () => {
  const { phone, answers, publish } = await phoneWithDownloads();
  publish("de", languagePack("de", { Online: "Da" }));
  expect(await phone.app.languages.chooseLanguage("de")).toBeUndefined();
  expect(phone.program.lang.tx("Online")).toBe("Da");

  // With no answers left, the words after the restart can only come from the pack on disk.
  answers.clear();
  await phone.restart();
  expect(phone.program.lang.tx("Online")).toBe("Da");
  expect(await phone.app.languages.chooseLanguage("fr")).toBe("No languages are published yet");

  publish("de", languagePack("de", { Online: "Hier" }));
  // The update is noticed by comparing with a fresh list, so the list has to be read again before
  // `langUpdates` can name "de".
  await phone.app.languages.refreshLangIndex();
  expect(phone.app.languages.langUpdates).toEqual(["de"]);
  expect(await phone.app.languages.updateLanguagePack("de")).toBeUndefined();
  expect([phone.program.lang.tx("Online"), phone.app.languages.langUpdates]).toEqual(["Hier", []]);

  // A newer pack that can't be had doesn't silence the one that is there, nor what another account has spoken meanwhile.
  publish("fr", languagePack("fr", { Online: "Là" }));
  await phone.app.languages.chooseLanguage("fr");
  // French was chosen last; only the account's own locale is set back to German here, past
  // `chooseLanguage`.
  await phone.app.secureStore.locale.save("de");
  publish("de", languagePack("de", { Online: "Neu" }));
  // The list still offers the "Neu" pack but its file is gone, so the restart has to make do with
  // the installed "Hier".
  answers.delete("de.vlmpack");
  await phone.restart();
  expect(phone.program.lang.tx("Online")).toBe("Hier");

  await phone.app.settings.set("packsAutoUpdate", false);
  // Counts the requests for packs in the phone's log. The difference across the restart must be 0
  // once automatic updates are off.
  const asked = () => phone.log.filter((line) => line.includes("/downloads/packs")).length;
  const before = asked();
  await phone.restart();
  expect([phone.program.lang.tx("Online"), asked() - before]).toEqual(["Hier", 0]);

  // English needs no pack: the store removes the file that names the active language instead of
  // writing one, so the choice holds even on a full disk. The installed packs stay.
  phone.disk.fill();
  await phone.app.languages.chooseLanguage("en");
  phone.disk.free();
  await phone.restart();
  expect(phone.program.lang.tx("Online")).toBe("Online");
  expect([...(await phone.program.langStore.installed()).keys()]).toEqual(["de", "fr"]);
});

// The build's main key is a fresh one, and the key that signed the packs is listed only among the
// former ones. The restart matters because an installed pack has its signature checked again when
// it is loaded.
test("what a relay serves that is older than this version is taken too, and spoken after a restart", async () => {
  const { build, publish } = await serveLanguages();
  const newer = { ...build, publisherKey: toBase64(ed25519Pair().pub) };
  const [phone] = await phones(1, { build: { ...newer, formerPublisherKeys: [build.publisherKey] } });
  publish("de", languagePack("de", { Online: "Da" }));
  expect(await phone.app.languages.chooseLanguage("de")).toBeUndefined();
  await phone.restart();
  expect(phone.program.lang.tx("Online")).toBe("Da");
});

test("nothing is kept of a language that didn't arrive as it was published", async () => {
  const { phone, answers, publish } = await phoneWithDownloads();
  const old = languagePack("de", { Online: "Da" });
  publish("de", old);
  await phone.app.languages.chooseLanguage("de");
  // Flips the lowest bit of one byte. `with` returns a copy, so the original pack stays usable for
  // the other cases.
  const changed = (pack: Uint8Array, at: number) => pack.with(at, (pack.at(at) as number) ^ 1);

  const pack = languagePack("de", { Online: "Hier" });
  const forged = changed(pack, 10);
  // Each row gives the pack that the list describes, the bytes that are sent, and the message. The
  // first three differ from the list in length or checksum. The forged pack agrees with its list
  // entry, so only the signature can give it away. The rest are properly signed but hold another
  // language, a malformed code, no texts or no `kind`.
  for (const [listed, sent, problem] of [
    [pack, new Uint8Array([...pack, 0]), "German is larger than the list says — not kept"],
    [pack, pack.subarray(1), "German arrived incomplete"],
    [pack, changed(pack, pack.length - 1), "German does not match its published checksum — not kept"],
    [
      forged,
      forged,
      "Signature check failed — this pack was not published by Velmura, or it was modified after it was.",
    ],
    [languagePack("nl", {}), languagePack("nl", {}), "Not a Velmura language pack"],
    [languagePack("DE", {}), languagePack("DE", {}), "Not a Velmura language pack"],
    [signedPack({ kind: "lang" }, {}, publisher), undefined, "Corrupt language pack"],
    [signedPack({}, { "strings.json": "{}" }, publisher), undefined, "Not a Velmura language pack"],
  ] as const) {
    publish("de", listed, sent);
    expect(await phone.app.languages.chooseLanguage("de")).toBe(problem);
    expect(phone.program.lang.tx("Online")).toBe("Da");
    // After each failure the first pack must still be the only one installed, byte for byte, as
    // its digest shows.
    expect(await phone.program.langStore.installed()).toEqual(new Map([["de", toHex(sha256(old))]]));
  }

  // Now the list names a pack whose file is missing, which is told with the host and the status.
  answers.delete("de.vlmpack");
  expect(await phone.app.languages.chooseLanguage("de")).toBe(
    `${webHostOf(phone.program.build)} answered 404 for German`,
  );
});

test("a list is read as far as it can be used", async () => {
  const { phone, answers } = await phoneWithDownloads();
  const { languages } = phone.app;
  const good = entryOf("pt-BR", new Uint8Array(9));
  // Each entry is valid but for one fault. The code "pt" differs from that of `good`, so an entry
  // let through by mistake would show up beside it instead of being dropped as a duplicate.
  // 4,194,305 is one byte more than the 4 MiB limit.
  const wrong = [
    { bytes: 0 },
    { bytes: 4_194_305 },
    { file: "pt.zip" },
    { file: "../pt.vlmpack" },
    { sha256: good.sha256.toUpperCase() },
    { code: "pt-br" },
    { name: "" },
  ].map((fault) => ({ ...good, code: "pt", ...fault }));
  // The 7 is no object and is skipped. Of two entries with the same code the first wins, so the
  // name "second" never appears.
  answers.set("index.json", {
    body: JSON.stringify({ v: 1, langs: [...wrong, 7, good, { ...good, name: "second" }] }),
  });
  await languages.refreshLangIndex();
  expect([languages.langIndex, languages.langIndexError]).toEqual([[good], undefined]);

  // A failed refresh sets the error but leaves the last good list in place.
  for (const [answer, problem] of [
    [{ status: 404, body: "" }, "No languages are published yet"],
    [{ status: 500, body: "" }, `${webHostOf(phone.program.build)} answered 500`],
    [{ body: JSON.stringify({ v: 2, langs: [good] }) }, "The language list could not be read"],
    [{ body: "{" }, "The language list could not be read"],
  ] as const) {
    answers.set("index.json", answer);
    await languages.refreshLangIndex();
    expect([languages.langIndex, languages.langIndexError]).toEqual([[good], problem]);
  }
});
