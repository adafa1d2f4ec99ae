/*
 * Maps the kind string saved with a place to the row that describes it to the user. The functions
 * below look a kind up and pass its settings on to the row's title, detail or setup, each with a
 * fallback, so a place whose kind has no row can still be shown. Nothing here reaches a
 * destination or changes state.
 */
import type { AppState } from "#core/hall.ts";
import type { IconName } from "#ui/elements/icons/icon.tsx";
import { cloudKind } from "./cloud-kind.ts";
import type { BackupPlace, PlaceSettings } from "./place.ts";
import type { PlaceSetup } from "./place-form.ts";
import type { KindOffer, PlaceKind } from "./place-kind.ts";
import { serverKinds } from "./server-kinds.ts";

/** A folder that another program keeps in step with a cloud. */
const syncedFolder: Omit<PlaceKind, "icon"> = {
  title: ({ label }) => label || "Synced folder",
  detail: ({ path = "" }) => path,
  setup: ({ label, path = "" }) => ({
    title: label ?? "Synced folder",
    intro: [
      "Backups go into {0}, and its own app carries them to the cloud: {1}",
      label ?? ["this folder"],
      path,
    ],
  }),
};

/**
 * The keys are what places store as `kind`, so a renamed key would leave saved places to the
 * fallbacks. A Map keeps insertion order, and `offeredKinds` passes that order on.
 */
const placeKinds = new Map<string, PlaceKind>([
  ["cloud", cloudKind],
  [
    "folder",
    {
      icon: "folder",
      // Splitting on both separators and dropping empty pieces gives "Backups" for
      // "/home/ann/Backups/" as well as "C:\Backups". For "/" no piece is left, so the path itself
      // is shown.
      title: ({ path = "" }) => `${path.split(/[\\/]/).filter(Boolean).at(-1) ?? path} · This device`,
      detail: ({ path = "" }) => path,
      setup: (_, device) => ({
        title: `A folder on this ${device}`,
        intro: "Backups are written into the folder you choose here, sealed with your 12 words.",
        choosesFolder: true,
      }),
    },
  ],
  ["icloud_folder", { icon: "cloud", ...syncedFolder }],
  ["gdrive_folder", { icon: "addToDrive", ...syncedFolder }],
  ["onedrive_folder", { icon: "cloudSync", ...syncedFolder }],
  ["dropbox_folder", { icon: "cloudSync", ...syncedFolder }],
  ...serverKinds,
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
  // An unknown kind counts as one that can be looked through, since only an explicit `unlisted`
  // rules it out.
  return !placeKinds.get(kind)?.unlisted;
}

export function placeTitle({ kind, s }: BackupPlace): string {
  return placeKinds.get(kind)?.title(s) ?? kind;
}

export function placeDetail({ kind, s }: BackupPlace): string {
  return placeKinds.get(kind)?.detail(s) ?? "";
}

export function placeSetup(kind: string, preset: PlaceSettings, { backups, program }: AppState): PlaceSetup {
  const { word } = program.platform.device;
  const setup = placeKinds.get(kind)?.setup(preset, word, backups.cloud.isHere);
  // Without a row the form has no fields, switches or sign-in, only the kind as its title.
  return setup ?? { title: kind, intro: "" };
}
