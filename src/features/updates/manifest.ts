import type { Build } from "#build";
import { asInteger, asObject, asObjects, asText, readJsonObject } from "#core/json.ts";
import { fromUtf8 } from "#crypto/primitives/encoding.ts";
import { ownName } from "#features/people/contacts/official-account.ts";

export const manifestPath = "/downloads/latest.json";

const longestText = 400;
const mostLines = 24;

export type Manifest = Record<string, unknown>;

/** The newest build for one platform. */
export interface Leg {
  build: number;
  url: string;
  /** Of the package, in lower-case hex. */
  sha256: string;
}

/** The publisher's own words about one build. */
export interface ReleaseNotes {
  build: number;
  /** May be empty. */
  title: string;
  lines: string[];
}

export function readManifest(bytes: Uint8Array): Manifest {
  const manifest = readJsonObject(fromUtf8(bytes));
  if (!manifest) throw new SyntaxError("the manifest isn't a JSON object");
  return manifest;
}

/**
 * What the manifest has for this program. Manifests and relays know it as "android" on every computer (`build.platform`), and a package
 * runs on every processor, so there is no other to choose.
 */
export function androidLegFor(manifest: Manifest, { platform }: Pick<Build, "platform">): Leg | undefined {
  const leg = asObject(manifest[platform]);
  return (
    leg && {
      build: asInteger(leg.build) ?? 0,
      url: asText(leg.url) ?? "",
      sha256: asText(leg.sha256)?.toLowerCase() ?? "",
    }
  );
}

/** Even a signed manifest can't send a device anywhere but to the downloads of its own origin. */
export function ownRailUrl(url: string, origin: string): boolean {
  return url.startsWith(`${origin}/`) && new URL(url).pathname.startsWith("/downloads/");
}

export function notesFor(manifest: Manifest, build: number): ReleaseNotes | undefined {
  const entry = asObjects(manifest.notes).find((one) => asInteger(one.build) === build);
  if (!Array.isArray(entry?.notes)) return undefined;
  const lines = entry.notes
    .map((line) => cleaned(asText(line) ?? ""))
    .filter((line) => line !== "")
    .slice(0, mostLines)
    .map((line) => (line.length > longestText ? `${line.slice(0, longestText - 1).trimEnd()}…` : line));
  if (lines.length === 0) return undefined;
  // The card's heading names the build already.
  const title = cleaned(String(entry.title ?? "")).replace(new RegExp(`^Build ${build}\\s*·\\s*`), "");
  return { build, title: title.length > longestText ? "" : title, lines };
}

function cleaned(text: string): string {
  // biome-ignore lint/suspicious/noControlCharactersInRegex: they are what is taken out
  return ownName(text.replace(/[\u0000-\u001f\u007f]/g, " ").trim());
}
