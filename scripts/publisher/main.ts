/*
 * The command line for publishing: reads the options, loads the publisher's key and hands one
 * source file or folder to the function for its kind. The key is checked against the build before
 * anything is written. Then the packs that came with the build are signed and laid out, and the
 * chosen thing is published last. Each command returns a text, which is printed as the result.
 */
import { join, resolve } from "node:path";
import { parseArgs } from "node:util";
import { build, webOriginOf } from "#build";
import { loadSodium } from "#crypto/primitives/sodium.ts";
import { dataHome } from "#platform/node/files/data-home.ts";
import { programFolder } from "#platform/node/threads/thread.ts";
import { shippedFolder } from "#relay/downloads/published-files.ts";
import { newKey, readKey } from "./key.ts";
import { publishLanguage, publishPack, publishShipped, signShipped } from "./packs.ts";
import { PublishedFolder } from "./published-folder.ts";
import { publishRelease } from "./release.ts";
import { publishVideos } from "./videos.ts";

/**
 * Printed for --help, and also thrown as the error when the command is unknown or its source is
 * missing.
 */
const usage = `npm run publish -- WHAT [options]

  release NOTES     this build, with the notes in that text file: a title, then one line for each
  language FILE     a language pack, from its texts in JSON
  pack FOLDER       reactions, stickers or a safety model, from its manifest.json and the files beside it
  videos FOLDER     the learning videos, from their catalog.json and the files that it names
  shipped           nothing, but sign the packs in the sources of Velmura anew

  --to DIR          the "published" folder; without it, that of this computer's relay
  --origin URL      where devices reach that folder; without it, where this build looks
  --new-key         make the publisher's key, and publish nothing

VELMURA_PUBLISHER_KEY names the file of the private key. docs/publishing.md has the whole story.`;

// Errors are shown by their message without a stack, and the exit code 1 tells a calling script
// that publishing failed.
try {
  console.log(await main());
} catch (error) {
  console.error(error instanceof Error ? error.message : error);
  process.exit(1);
}

/** Gives what to tell the publisher. */
async function main(): Promise<string> {
  // An option that isn't listed makes parseArgs throw, so a mistyped --to can't silently publish
  // to the default folder.
  const { values, positionals } = parseArgs({
    allowPositionals: true,
    options: {
      to: { type: "string", default: join(dataHome(), "velmura-relay/published") },
      origin: { type: "string", default: webOriginOf(build) },
      "new-key": { type: "boolean", default: false },
      help: { type: "boolean", default: false },
    },
  });
  // Comes before the key is asked for, so help works without one.
  if (values.help) return usage;
  await loadSodium();
  const keyFile = process.env.VELMURA_PUBLISHER_KEY;
  if (!keyFile) throw new Error("VELMURA_PUBLISHER_KEY must name the file of the private key.");
  // Must come before readKey, because the file doesn't exist yet.
  if (values["new-key"]) {
    const publicHalf = await newKey(keyFile);
    return `The key is in ${keyFile}. Set "publisherKey" in src/own-settings.json to\n${publicHalf}`;
  }

  // Only scheme, host and port of --origin are kept, since paths are appended to it later. Text
  // that is no URL throws here.
  const release = { build, origin: new URL(values.origin).origin, program: programFolder };
  const commands = new Map<string | undefined, (to: PublishedFolder, source: string) => Promise<string>>([
    ["release", (to, notes) => publishRelease(to, notes, release)],
    ["language", publishLanguage],
    ["pack", publishPack],
    ["videos", publishVideos],
  ]);
  const [what, source] = positionals;
  const publish = commands.get(what);
  // "shipped" is not in the map, as it takes no source. "language" without a file ends here with
  // the usage.
  if (what !== "shipped" && !(publish && source)) throw new Error(usage);
  const key = await readKey(keyFile, build.publisherKey);
  // Only "shipped" gets here. It signs the packs in the checkout and leaves the published folder
  // alone.
  if (!publish || !source) {
    const checkout = new PublishedFolder(join(programFolder, "assets/published"), key);
    return `Signed ${(await signShipped(checkout)).join(", ")} in ${checkout.folder}`;
  }
  // Devices take no packs but those with the key of their build, also from a relay that comes with it.
  const shipped = new PublishedFolder(shippedFolder, key);
  // publishShipped copies packs byte for byte, so they must carry this key's signature before.
  await signShipped(shipped);
  const to = new PublishedFolder(resolve(values.to), key);
  // The build's packs go first. If the owner then publishes German, that entry replaces the
  // shipped one and loses its "shipped" mark, so the next run leaves it in place.
  await publishShipped(to, shipped);
  return `Published ${await publish(to, source)} in ${to.folder}`;
}
