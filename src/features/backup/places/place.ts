import { asMap, asObjects, asText, readJsonList } from "#core/json.ts";

/** Where the user's backups go. What opens it, such as a password, is kept apart from it. */
export interface BackupPlace {
  readonly id: string;
  /** Its row in `place-kinds.ts`. */
  readonly kind: string;
  readonly on: boolean;
  readonly s: PlaceSettings;
}

export type PlaceSettings = Readonly<Partial<Record<string, string>>>;

/** Which settings say where it is. The others are how to get in. */
const address = ["host", "port", "user", "dir", "url", "endpoint", "bucket", "prefix", "to"];

/** Whether backups to either one end up in the same place. There is only one cloud of Velmura's own. */
export function leadToSame(a: Pick<BackupPlace, "kind" | "s">, b: Pick<BackupPlace, "kind" | "s">): boolean {
  if (a.s.path || b.s.path) return a.s.path === b.s.path;
  return a.kind === b.kind && address.every((name) => plain(a.s[name]) === plain(b.s[name]));
}

/** Without what makes no difference. */
function plain(setting = ""): string {
  const text = setting.trim().replace(/\/+$/, "");
  return URL.canParse(text) ? new URL(text).href : text;
}

/** What can't be read is left out. */
export function readPlaces(stored: string | undefined): BackupPlace[] {
  return asObjects(readJsonList(stored ?? "")).flatMap(({ id, kind, on, s }) => {
    if (asText(id) === undefined || asText(kind) === undefined) return [];
    const settings = Object.fromEntries(asMap(s, String));
    return [{ id: id as string, kind: kind as string, on: on !== false, s: settings }];
  });
}

export function writePlaces(places: readonly BackupPlace[]): string {
  return JSON.stringify(places.map(({ id, kind, on, s }) => ({ id, kind, on, s })));
}
