import type { Platform } from "#platform/platform.ts";
import type { IconName } from "#ui/elements/icon.tsx";
import type { Words } from "#ui/language/lang.ts";
import { BackupDestError, type BackupDestination } from "./destination.ts";
import { FolderDestination } from "./folder-destination.ts";
import type { BackupPlace, PlaceSettings } from "./place.ts";
import type { PlaceSetup } from "./place-form.ts";

/** One way of keeping backups. Whatever differs between the kinds of places stands in its row. */
export interface PlaceKind {
  readonly icon: IconName;
  title(settings: PlaceSettings): string;
  detail(settings: PlaceSettings): string;
  setup(preset: PlaceSettings, device: string): PlaceSetup;
  destination(place: BackupPlace, given: DestinationNeeds): BackupDestination;
  /** Nobody can look there for backups, as in a mailbox. */
  readonly unlisted?: boolean;
  /** Its row where the user chooses a kind. Those without one are offered in another way, or not at all. */
  readonly offer?: KindOffer;
}

/** "server" is one of the user's own. */
export interface KindOffer {
  readonly section: "server" | "mail";
  readonly title: string;
  readonly subtitle: Words;
}

/** What a destination may be built from, besides the place's settings. */
export interface DestinationNeeds {
  readonly platform: Platform;
  /** The place's own, such as a password. */
  readonly secret?: string | undefined;
  /** Makes the keys by which the account's own cloud knows it. Only a device with the words has it. */
  readonly cloudSeed?: Uint8Array | undefined;
  /** Asks the user whether they know the server that has this key. Without it no new server is trusted. */
  readonly trustHostKey?: ((fingerprint: string) => Promise<boolean>) | undefined;
}

/** A folder that another program keeps in step with a cloud. */
const syncedFolder: Omit<PlaceKind, "icon"> = {
  title: ({ label }) => label || "Synced folder",
  detail: ({ path = "" }) => path,
  setup: ({ label, path = "" }) => ({
    title: label ?? "Synced folder",
    intro: [
      "Backups go into {0}, and its own app carries them to the cloud: {1}",
      label ?? "this folder",
      path,
    ],
  }),
  destination: folderDestination,
};

const placeKinds = new Map<string, PlaceKind>([
  [
    "folder",
    {
      icon: "folder",
      title: () => "This device",
      detail: ({ path = "" }) => path,
      setup: (_, device) => ({
        title: `A folder on this ${device}`,
        intro: "Backups are written into the folder you choose here, sealed with your 12 words.",
        choosesFolder: true,
      }),
      destination: folderDestination,
    },
  ],
  ["icloud_folder", { icon: "cloud", ...syncedFolder }],
  ["gdrive_folder", { icon: "addToDrive", ...syncedFolder }],
  ["onedrive_folder", { icon: "cloudSync", ...syncedFolder }],
  ["dropbox_folder", { icon: "cloudSync", ...syncedFolder }],
]);

/** The icon of a kind that only another build knows is that of backups. */
export function placeIcon(kind: string): IconName {
  return placeKinds.get(kind)?.icon ?? "backup";
}

/** In the order of the table. */
export function offeredKinds(section: KindOffer["section"]): { kind: string; offer: KindOffer }[] {
  return Array.from(placeKinds).flatMap(([kind, { offer }]) =>
    offer?.section === section ? [{ kind, offer }] : [],
  );
}

export function showsBackups(kind: string): boolean {
  return !placeKinds.get(kind)?.unlisted;
}

export function placeTitle({ kind, s }: BackupPlace): string {
  return placeKinds.get(kind)?.title(s) ?? kind;
}

export function placeDetail({ kind, s }: BackupPlace): string {
  return placeKinds.get(kind)?.detail(s) ?? "";
}

export function placeSetup(kind: string, preset: PlaceSettings, device: string): PlaceSetup {
  return placeKinds.get(kind)?.setup(preset, device) ?? { title: kind, intro: "" };
}

export function destinationFor(place: BackupPlace, given: DestinationNeeds): BackupDestination {
  const kind = placeKinds.get(place.kind);
  if (!kind) throw new BackupDestError("config", `Unknown backup place (${place.kind}).`);
  return kind.destination(place, given);
}

function folderDestination({ kind, s }: BackupPlace, { platform }: DestinationNeeds): BackupDestination {
  return new FolderDestination(platform.backupFolders, kind, { path: s.path ?? "", pass: s.pass });
}
